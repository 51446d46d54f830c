// The sign-in screen. It explains how to sign in. If the phone already has an identity, it asks the user to wait for
// the service. It can be closed while a company is being added.
#pragma once

#include "Widgets.h"

namespace plom {

class SignInMenuController : public Component {
 public:
  Event<> CloseSignInRequested;
  Ref<Button> CloseButton;
  Ref<TextGraphic> Title, Help;

  void InitData(bool allowToClose);
  void UpdateHelpText(bool hasIdentity);
  void OnCreated() override;
};

void BuildSignInMenu(SceneObject& root);

}  // namespace plom

// The sign-in screen explains how to sign in. If the phone already has an identity, the screen asks the user to wait
// for the service. The user can close the screen only while adding a company.
#pragma once

#include "Widgets.h"

namespace plom {

class SignInMenuController : public Component {
 public:
  Event<> CloseSignInRequested;
  Ref<Button> CloseButton;
  Ref<TextGraphic> Title, Help;

  void InitData(bool allowToClose);  // shows or hides CloseButton
  void UpdateInstructions(bool hasIdentity);
  void OnCreated() override;
};

void BuildSignInMenu(SceneObject& root);

}  // namespace plom

// The sign-in screen: tells how to get in, or that a known user only has to wait. It can be closed when there is
// something to go back to.
#pragma once

#include "Widgets.h"

namespace plom {

class SignInMenuController : public Component {
 public:
  Event<> CloseSignInRequested;
  Ref<Button> CloseButton;
  Ref<TextGraphic> Title, Help;

  void InitData(bool allowToClose);
  void UpdateHelpText(bool isKnown);
  void OnCreated() override;
};

void BuildSignInMenu(SceneObject& root);

}  // namespace plom

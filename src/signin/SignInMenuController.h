// The sign-in screen: tells how to get in, and can be closed when there is something to go back to.
#pragma once

#include "Widgets.h"

namespace plom {

class SignInMenuController : public Component {
 public:
  Event<> CloseSignInRequested;
  Ref<Button> CloseButton;

  void InitData(bool allowToClose);
  void OnCreated() override;
};

void BuildSignInMenu(SceneObject& root);

}  // namespace plom

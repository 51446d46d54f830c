// Explains how to grant missing permissions in the phone's settings. There is one view for portrait and one for
// landscape.
#pragma once

#include "DisplayOrientation.h"
#include "Widgets.h"

namespace plom {

class PermissionScreenController : public Component {
 public:
  Event<> OnPermissionScreenClose;

  // Parts of the screen. BuildPermissionScreen() sets these members.
  Ref<SceneObject> PortraitView, LandscapeView;
  Ref<Button> PortraitCloseButton, LandscapeCloseButton;  // hidden until ShowCloseButton() is called
  Ref<TextGraphic> LandscapeInstructions;

  void ShowCloseButton();
  void HidePermissionScreen();  // destroys the screen

  void OnFirstFrame() override;

 private:
  void ShowViewForOrientation(ScreenOrientation orientation);
};

void BuildPermissionScreen(SceneObject& root);

}  // namespace plom

// Tells the user how to grant missing permissions in the phone's settings, upright and lying.
#pragma once

#include "DisplayOrientation.h"
#include "Widgets.h"

namespace plom {

class PermissionScreenController : public Component {
 public:
  Event<> OnPermissionScreenClose;

  // What the template is made of.
  Ref<SceneObject> PortraitView, LandscapeView;
  Ref<Button> PortraitCloseButton, LandscapeCloseButton;  // hidden at first
  Ref<TextGraphic> LandscapePermissionsEnableText;

  void ShowCloseButton();
  void HidePermissionScreen();  // for good

  void OnFirstFrame() override;

 private:
  void LayOut(ScreenOrientation orientation);
};

void BuildPermissionScreen(SceneObject& root);

}  // namespace plom

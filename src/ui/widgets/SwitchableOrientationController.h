// Shows the portrait or the landscape variant of a screen. The caller creates both variants.
#pragma once

#include "DisplayOrientation.h"
#include "IOrientationController.h"

namespace plom {

class SwitchableOrientationController : public Component, public IOrientationController {
 public:
  SwitchableOrientationController(Ref<SceneObject> portraitScreen, Ref<SceneObject> landscapeScreen)
      : _portraitScreen(std::move(portraitScreen)), _landscapeScreen(std::move(landscapeScreen)) {}

  SceneObject* PreviousMenu() const override { return _hiddenScreen.Get(); }
  SceneObject* CurrentMenu() const override { return _currentScreen.Get(); }

  void OnCreated() override;

 private:
  void ChangeScreenOrientation(ScreenOrientation orientation);

  Ref<SceneObject> _portraitScreen, _landscapeScreen, _currentScreen, _hiddenScreen;
  Ref<DisplayOrientation> _displayOrientation;
};

}  // namespace plom

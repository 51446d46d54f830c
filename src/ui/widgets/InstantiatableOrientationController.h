// Creates the portrait and the landscape variant of a screen from templates, and shows the variant for the current
// orientation. Add this component before the object's other components, because they subscribe to its event in
// OnCreated.
#pragma once

#include <functional>

#include "DisplayOrientation.h"
#include "IOrientationController.h"

namespace plom {

class InstantiatableOrientationController : public Component, public IOrientationController {
 public:
  using Builder = std::function<void(SceneObject&)>;
  InstantiatableOrientationController(Builder portraitTemplate, Builder landscapeTemplate)
      : _portraitTemplate(std::move(portraitTemplate)), _landscapeTemplate(std::move(landscapeTemplate)) {}

  void ShowMenu();
  void Hide();
  bool IsMenuShown() const { return _isMenuShown; }

  SceneObject* PreviousMenu() const override { return _previousMenu.Get(); }
  SceneObject* CurrentMenu() const override { return _currentMenu.Get(); }

  void OnCreated() override;
  void OnEnabled() override;
  void OnDisabled() override;
  void OnDestroyed() override;

 private:
  void ScreenOrientationChanged(ScreenOrientation orientation);
  void SwitchMenu(bool portrait);

  Builder _portraitTemplate, _landscapeTemplate;
  Ref<SceneObject> _currentMenu, _previousMenu, _portraitObject, _landscapeObject;
  Ref<DisplayOrientation> _displayOrientation;
  bool _isMenuShown = false;
};

}  // namespace plom

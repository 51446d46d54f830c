/*
 * Builds both variants once and keeps them inactive until ShowMenu. ShowMenu, Hide, enabling and
 * rotation all go through SwitchMenu, which turns off the current variant, picks the one for the
 * orientation, and activates it only while _isMenuShown is true. OnCreated must run first, because
 * the other methods use the display and the two objects that it stores.
 */
#include "InstantiatableOrientationController.h"

#include "SceneExtensions.h"

namespace plom {

void InstantiatableOrientationController::OnCreated() {
  _displayOrientation = &DisplayOrientation::Instance();
  const auto createVariant = [](const Builder& build, const char* name) {
    const auto variant = InstantiateWith(build, name);
    AddToRoot(*variant).SetActive(false);
    return variant;
  };
  _portraitObject = createVariant(_portraitTemplate, "Portrait");
  _landscapeObject = createVariant(_landscapeTemplate, "Landscape");
  _currentMenu = _displayOrientation->IsPortrait() ? _portraitObject : _landscapeObject;
}

void InstantiatableOrientationController::OnEnabled() {
  _displayOrientation->OrientationChanged.AddListener(this,
                                                      &InstantiatableOrientationController::ScreenOrientationChanged);
  SwitchMenu(_displayOrientation->IsPortrait());
}

void InstantiatableOrientationController::OnDisabled() {
  if (_displayOrientation)
    _displayOrientation->OrientationChanged.RemoveListener(
        this, &InstantiatableOrientationController::ScreenOrientationChanged);
}

void InstantiatableOrientationController::OnDestroyed() {
  Destroy(_portraitObject);
  Destroy(_landscapeObject);
}

void InstantiatableOrientationController::ShowMenu() {
  _isMenuShown = true;
  SwitchMenu(_displayOrientation->IsPortrait());
}

void InstantiatableOrientationController::Hide() {
  _isMenuShown = false;
  SwitchMenu(_displayOrientation->IsPortrait());
}

void InstantiatableOrientationController::SwitchMenu(bool portrait) {
  if (_currentMenu) _currentMenu->SetActive(false);
  // After a call without a rotation, such as ShowMenu following Hide, PreviousMenu and CurrentMenu
  // are the same object.
  _previousMenu = _currentMenu;
  _currentMenu = portrait ? _portraitObject : _landscapeObject;
  if (_currentMenu) _currentMenu->SetActive(_isMenuShown);
}

void InstantiatableOrientationController::ScreenOrientationChanged(ScreenOrientation) {
  // A rotation can be ignored while the menu is hidden, because ShowMenu reads the orientation
  // again.
  if (!_isMenuShown) return;
  SwitchMenu(_displayOrientation->IsPortrait());
  // Raised after the switch, so that listeners already find the new variant in CurrentMenu and the
  // old one in PreviousMenu.
  if (_currentMenu) OrientationChanged.Invoke(*_currentMenu);
}

}  // namespace plom

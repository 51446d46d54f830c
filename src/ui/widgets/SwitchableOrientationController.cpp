#include "SwitchableOrientationController.h"

#include "Phone.h"

namespace plom {

void SwitchableOrientationController::OnCreated() {
  _displayOrientation = &DisplayOrientation::Instance();
  ChangeScreenOrientation(CurrentPhone().Screen->Orientation());
  _displayOrientation->OrientationChanged.AddListener(this, &SwitchableOrientationController::ChangeScreenOrientation);
}

void SwitchableOrientationController::ChangeScreenOrientation(ScreenOrientation) {
  const bool isPortrait = _displayOrientation->IsPortrait();
  _currentScreen = isPortrait ? _portraitScreen : _landscapeScreen;
  _hiddenScreen = isPortrait ? _landscapeScreen : _portraitScreen;
  if (_hiddenScreen) _hiddenScreen->SetActive(false);
  if (!_currentScreen) return;
  _currentScreen->SetActive(true);
  OrientationChanged.Invoke(*_currentScreen);
}

}  // namespace plom

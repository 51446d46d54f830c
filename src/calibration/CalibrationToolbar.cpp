#include "CalibrationToolbar.h"

namespace plom {

SceneObject& BreadcrumbFinder::GetButton(const std::string& buttonName) const {
  if (SceneObject* button = ButtonsContainer->FindByPath(buttonName)) return *button;
  throw std::invalid_argument("Button with name " + buttonName + " doesn`t exists");
}

void PortraitPlomCalibrationButtonController::UseDefaultPosition(bool isDefault) {
  CurrentButton().SetActive(false);
  _isInDefaultPosition = isDefault;
  CurrentButton().SetActive(true);
}

void ToolbarOrientationAdapter::ShowButtons(bool hasDone, bool hasNext, bool hasPositionButtons,
                                            bool hasDirectionButtons) {
  DoneButton->SetActive(hasDone);
  NextButton->SetActive(hasNext);
  PositionButtons->Object().SetActive(hasPositionButtons);
  DirectionButtons->Object().SetActive(hasDirectionButtons);
}

void ToolbarOrientationAdapter::ToPositionCalibration() { ShowButtons(false, true, true, false); }

void ToolbarOrientationAdapter::ToPlomDirectionCalibration(GnssMode currentMode) {
  const bool canWalk = currentMode == GnssMode::ExternalOnly;
  ShowButtons(true, false, false, canWalk);
  if (canWalk) SetDirectionButtonsState(DirectionCalibration::Plom);
}

void ToolbarOrientationAdapter::ToWalkDirectionCalibration() {
  ShowButtons(false, false, false, true);
  SetDirectionButtonsState(DirectionCalibration::Walk);
}

IPlomCalibrationButtonController& ToolbarOrientationAdapter::TurnMapButton() const {
  return DirectionButtons->GetComponentFromButton<IPlomCalibrationButtonController>("PlomCalibrationButtonController");
}

void ToolbarOrientationAdapter::SetDirectionButtonsState(DirectionCalibration method) {
  TurnMapButton().SetActive(method == DirectionCalibration::Walk);
  DirectionButtons->GetButton("WalkCalibrationButton").SetActive(method == DirectionCalibration::Plom);
}

void ToolbarOrientationAdapter::SetPlomCalibrationPosition(bool isDefaultPosition) {
  _isDefaultPosition = isDefaultPosition;
  TurnMapButton().UseDefaultPosition(isDefaultPosition);
}

void ToolbarVisualAdapter::SwitchOrientation(bool isPortrait) {
  const auto& newToolbar = isPortrait ? PortraitToolbar : LandscapeToolbar;
  if (_currentActiveMenu && _currentActiveMenu != newToolbar) {
    newToolbar->ShowBackToLocationCalibrationButton(_currentActiveMenu->IsBackToPositionButtonActive());
    if (_currentState == CalibrationState::Walk)
      newToolbar->SetPlomCalibrationPosition(_currentActiveMenu->IsTurnMapButtonAtDefault());
    _currentActiveMenu->Hide();
  }
  _currentActiveMenu = newToolbar;
  newToolbar->Show();
  switch (_currentState) {
    case CalibrationState::Position: return newToolbar->ToPositionCalibration();
    case CalibrationState::Direction: return newToolbar->ToPlomDirectionCalibration(CurrentGnssMode);
    case CalibrationState::Walk: return newToolbar->ToWalkDirectionCalibration();
  }
}

void ToolbarVisualAdapter::AdaptToCalibrationState(CalibrationState state, bool isPortrait) {
  _currentState = state;
  SwitchOrientation(isPortrait);
}

void ToolbarVisualAdapter::ShowBackToLocationCalibrationButton(bool isVisible) {
  if (_currentActiveMenu) _currentActiveMenu->ShowBackToLocationCalibrationButton(isVisible);
}

void ToolbarVisualAdapter::SetDirectionDetectorState(bool isDetecting) {
  if (_currentActiveMenu && _currentState == CalibrationState::Walk)
    _currentActiveMenu->SetPlomCalibrationPosition(isDetecting);
}

}  // namespace plom

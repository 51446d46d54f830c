#include "CalibrationToolbar.h"

namespace plom {

SceneObject& BreadcrumbFinder::GetButton(const std::string& buttonName) const {
  if (SceneObject* button = ButtonsContainer->FindByPath(buttonName)) return *button;
  throw std::invalid_argument("Button with name " + buttonName + " doesn`t exists");
}

void PortraitPlomCalibrationButtonController::UseDefaultPosition(bool isDefault) {
  ButtonInCurrentPosition().SetActive(false);
  _isButtonInDefaultPosition = isDefault;
  ButtonInCurrentPosition().SetActive(true);
}

void ToolbarOrientationAdapter::ShowButtons(bool hasDone, bool hasNext, bool hasPositionButtons,
                                            bool hasDirectionButtons) {
  DoneButton->SetActive(hasDone);
  NextButton->SetActive(hasNext);
  PositionStepButtons->Object().SetActive(hasPositionButtons);
  DirectionStepButtons->Object().SetActive(hasDirectionButtons);
}

void ToolbarOrientationAdapter::ToPositionCalibration() { ShowButtons(false, true, true, false); }

void ToolbarOrientationAdapter::ToPlomDirectionCalibration(GnssMode currentMode) {
  const bool isWalkCalibrationPossible = currentMode == GnssMode::ExternalOnly;
  ShowButtons(true, false, false, isWalkCalibrationPossible);
  if (isWalkCalibrationPossible) SetDirectionButtonsState(DirectionCalibration::Plom);
}

void ToolbarOrientationAdapter::ToWalkDirectionCalibration() {
  ShowButtons(false, false, false, true);
  SetDirectionButtonsState(DirectionCalibration::Walk);
}

IPlomCalibrationButtonController& ToolbarOrientationAdapter::TurnMapButton() const {
  return DirectionStepButtons->GetComponentFromButton<IPlomCalibrationButtonController>(
      "PlomCalibrationButtonController");
}

void ToolbarOrientationAdapter::SetDirectionButtonsState(DirectionCalibration method) {
  TurnMapButton().SetActive(method == DirectionCalibration::Walk);
  DirectionStepButtons->GetButton("WalkCalibrationButton").SetActive(method == DirectionCalibration::Plom);
}

void ToolbarOrientationAdapter::SetPlomCalibrationPosition(bool isDefaultPosition) {
  _isDefaultPosition = isDefaultPosition;
  TurnMapButton().UseDefaultPosition(isDefaultPosition);
}

void ToolbarVisualAdapter::SwitchOrientation(bool isPortrait) {
  const auto& toolbarToShow = isPortrait ? PortraitToolbar : LandscapeToolbar;
  if (_currentActiveMenu && _currentActiveMenu != toolbarToShow) {
    toolbarToShow->ShowBackToLocationCalibrationButton(_currentActiveMenu->IsBackToPositionButtonActive());
    if (_currentState == CalibrationState::Walk)
      toolbarToShow->SetPlomCalibrationPosition(_currentActiveMenu->IsTurnMapButtonAtDefaultPosition());
    _currentActiveMenu->Hide();
  }
  _currentActiveMenu = toolbarToShow;
  toolbarToShow->Show();
  switch (_currentState) {
    case CalibrationState::Position: return toolbarToShow->ToPositionCalibration();
    case CalibrationState::Direction: return toolbarToShow->ToPlomDirectionCalibration(CurrentGnssMode);
    case CalibrationState::Walk: return toolbarToShow->ToWalkDirectionCalibration();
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

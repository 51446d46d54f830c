#include "AdjustmentCalibrationMenuController.h"

#include "CheckTracking.h"
#include "Culture.h"
#include "ISceneManager.h"
#include "IUserLocationManager.h"
#include "MeasurementUnits.h"
#include "NotifyUser.h"
#include "Scene.h"
#include "SceneExtensions.h"

namespace plom {
namespace {

// Returns the vertical drift as text, with its sign, in metres or inches. Rounds halves to even.
std::string DriftText(float metres, MeasurementSystem system) {
  return system == MeasurementSystem::Metric
             ? FormatNumberForUser(std::nearbyint(metres * 10) / 10, "+0.0; -0.0; 0") + "M"
             : Format("{0:+0; -0; 0}\"", std::nearbyint(metres * 100 / CENTIMETRES_PER_INCH));
}

}  // namespace

void AdjustmentCalibrationMenuController::OnCreated() {
  CloseTimer->OnTimerEnd.AddListener(this, [this] { OnAdjusmentCalibrationMenuCloseReuested.Invoke(); });
  PositionAdjuster->OnPositionAdjusted.AddListener(this, &AdjustmentCalibrationMenuController::PositionAdjusted);
  HeightSliderController->OnSliderValueChanged.AddListener(
      this, &AdjustmentCalibrationMenuController::HeightSliderValueChanged);
  DirectionSliderController->OnSliderValueChanged.AddListener(
      this, &AdjustmentCalibrationMenuController::DirectionSliderValueChanged);
}

void AdjustmentCalibrationMenuController::Initialize(const Start& start) {
  constexpr double DRIFT_UPDATE_SECONDS = 0.1;
  _startValues = start;
  _currentRotation = start.SceneRotationDegrees;
  HeightSliderController->Initialize(start.CameraHeightCentimetres);
  DirectionSliderController->Initialize(start.SceneRotationDegrees);
  auto& sceneManager = SingletonOf<ISceneManager>();
  _surfaceGridMode = sceneManager.GetCurrentSurfaceGridMode();
  sceneManager.GetLandscape().ChangeSurfaceGridMode(SurfaceGridMode::RadiusWithoutGlobalTransparency);
  UpdateHeightValue(start.CameraHeightCentimetres);
  ShowRotation(start.SceneRotationDegrees);
  DriftScaleController->Object().SetActive(!start.IsAutomaticVerticalDriftAdjustmentEnabled);
  DriftScaleController->ResetControlsPosition();
  DriftScaleController->ValidateDriftValue(0);
  if (!start.IsAutomaticVerticalDriftAdjustmentEnabled && start.VerticalDriftResolver)
    StartTimer("UpdateVerticalDrift", 0, DRIFT_UPDATE_SECONDS, [this] { UpdateVerticalDrift(); });
}

void AdjustmentCalibrationMenuController::OnDisabled() {
  CancelTimer("UpdateVerticalDrift");
  if (auto* sceneManager = _surfaceGridMode ? FindComponent<ISceneManager>() : nullptr)
    sceneManager->GetLandscape().ChangeSurfaceGridMode(*_surfaceGridMode);
}

void AdjustmentCalibrationMenuController::CloseButtonClicked() {
  if (!_wasLastMoveRefused && !_wasLastTurnRefused) OnConfirmed.Invoke();
  OnAdjusmentCalibrationMenuCloseReuested.Invoke();
}

void AdjustmentCalibrationMenuController::EnableHeightAdjustment(bool state) {
  AutoHeightAdjustButtonObject->SetInteractable(state);
  HeightSliderController->SliderControl->Gesture->SetEnabled(state);
}

void AdjustmentCalibrationMenuController::HeightSliderValueChanged(float newHeight) {
  CloseTimer->ResetTimer();
  if (!CheckTracking()) return HeightSliderController->Initialize(_currentHeight);
  const float heightChange = newHeight - _currentHeight;
  UpdateHeightValue(newHeight);
  OnHeightAdjustmentDone.Invoke(heightChange);
}

void AdjustmentCalibrationMenuController::DirectionSliderValueChanged(float newRotation) {
  CloseTimer->ResetTimer();
  _wasLastTurnRefused = !CheckTracking();
  if (_wasLastTurnRefused) return DirectionSliderController->Initialize(_currentRotation);
  const float rotationChange = newRotation - std::exchange(_currentRotation, newRotation);
  ShowRotation(newRotation);
  OnRotationAdjustmentDone.Invoke(rotationChange);
}

void AdjustmentCalibrationMenuController::PositionAdjusted(const Vector3& delta) {
  CloseTimer->ResetTimer();
  _wasLastMoveRefused = !CheckTracking();
  if (!_wasLastMoveRefused) OnPositionAdjustmentDone.Invoke(delta);
}

void AdjustmentCalibrationMenuController::ShowRotation(float degrees) {
  RotationLabel->SetText(FormatNumberForUser(degrees, "F1") + "°");
}

void AdjustmentCalibrationMenuController::UpdateHeightValue(float userHeight) {
  HeightLabel->SetText(CentimetresOrInchesText(userHeight, _startValues.MeasurementSystem));
  _currentHeight = userHeight;
}

void AdjustmentCalibrationMenuController::AutoHeightAdjustment(float userHeight) {
  constexpr float MIN_USER_HEIGHT = 0.05f;  // metres above or below the ground; smaller values are ignored
  if (std::abs(userHeight) > MIN_USER_HEIGHT) UpdateHeightValue(userHeight * 100);
}

void AdjustmentCalibrationMenuController::OnAutoHeightAdjustButtonClicked() {
  CloseTimer->ResetTimer();
  if (!CheckTracking()) return;
  const auto measuredHeight = _startValues.MeasurePhoneHeight ? _startValues.MeasurePhoneHeight() : std::nullopt;
  NotifyUser(measuredHeight ? NotificationType::Success : NotificationType::Error,
             measuredHeight ? "SystemMessages/autodetect_height_success" : "SystemMessages/autodetect_height_failed");
  const float cameraHeight = measuredHeight.value_or(SingletonOf<IUserLocationManager>().GetUserHeight());
  HeightSliderController->Initialize(cameraHeight * 100);
  UpdateHeightValue(cameraHeight * 100);
  OnAutoHeightButtonDoneEvent.Invoke(cameraHeight);
}

void AdjustmentCalibrationMenuController::OnFixVerticalDriftButtonClicked() {
  if (_startValues.IsFixedHeightEnabled) return;
  CloseTimer->ResetTimer();
  if (!CheckTracking()) return;
  OnFixVerticalDriftRequested.Invoke();
  DriftScaleController->ResetControlsPosition();
}

void AdjustmentCalibrationMenuController::UpdateVerticalDrift() {
  const float drift = _startValues.VerticalDriftResolver();
  VerticalDriftValueLabel->SetText(DriftText(drift, _startValues.MeasurementSystem));
  DriftScaleController->UpdateLinePosition(DriftScaleController->ValidateDriftValue(drift * 100));
}

}  // namespace plom

#include "Calibrations.h"

#include "ArSession.h"
#include "DebugTools.h"
#include "ExecutionContext.h"
#include "IUserLocationManager.h"
#include "LocationCorrections.h"
#include "MobileCalibrationManager.h"
#include "MobileMainSceneManager.h"
#include "NotifyUser.h"
#include "Phone.h"
#include "Positions.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "SceneLoading.h"
#include "SceneMarkers.h"
#include "Screens.h"
#include "UnattendedCalibration.h"

namespace plom {

void Calibrations::Start(MainSceneEvent cancelationEvent) {
  _log->LogInfo("FSM ACTION Calibration action in main scene.");
  Destroy(_calibrationObject);
  SetSceneVisible(false);
  _cancelationEvent = cancelationEvent;
  _isHeightReported = false;
  if (!_isUnattended) return ShowScreen();
  _calibrationObject = SceneObject::Create("Calibration");
  AddToRoot(*_calibrationObject);
  _calibrationObject->Add<UnattendedCalibration>().OnCalibrationFinished.AddListener(
      this, &Calibrations::CalibrationFinished);
}

void Calibrations::ShowScreen() {
  CurrentPhone().Ar->SetPlaneDetection(true);
  _previousUserHeight = SingletonOf<IUserLocationManager>().GetUserHeight();
  MeasureUserHeight();
  auto& calibration = OpenScreen<MobileCalibrationManager>(BuildCalibrationScreen, "Calibration");
  _calibrationObject = &calibration.Object();
  const Positions& positions = SingletonOf<Positions>();
  const LocationCorrections& corrections = SingletonOf<LocationCorrections>();
  calibration.Init({.TimeMachine = positions.GetTimeMachine(),
                    .AntennaOffsetDetector = positions.Antenna(),
                    .ApplicationOptionsManager = Main().Options(),
                    .DebugState = SingletonOf<DebugTools>().CorrectorsDebugState(),
                    .LocationCorrectors = &corrections.CorrectionEvents(),
                    .GnssBubbleStateController = corrections.BubbleState()});
  calibration.OnCalibrationFinished.AddListener(this, &Calibrations::CalibrationFinished);
  TriggerOn(calibration.OnCalibrationCanceled, _cancelationEvent);
  calibration.StartCalibration(!IsFirstCalibrationWasDone());
}

void Calibrations::MeasureUserHeight() {
  const auto height = SingletonOf<LocationCorrections>().MeasureHeight();
  if (!height) return;
  SingletonOf<IUserLocationManager>().SetUserHeight(*height);
  if (!std::exchange(_isHeightReported, true))
    NotifyUser(NotificationType::Success, "SystemMessages/autodetect_height_success");
}

void Calibrations::CalibrationFinished(const CalibrationResult& result) {
  _previousUserHeight.reset();
  MeasureUserHeight();  // measures again: at the start, the ground may have been unknown, or the phone held low
  ExecutionContext::Instance().SetProperty("FirstCalibrationMade", true);
  _result = result;
  SingletonOf<SceneLoading>().SetStartLocation(result);
  TriggerEvent(MainSceneEvent::Calibrated);
}

void Calibrations::TrustCalibration() {
  SingletonOf<LocationCorrections>().Calibrated();
  auto& accuracy = SingletonOf<Positions>().Accuracy();
  accuracy.MarkSceneUncertain();
  if (_result.IsPositionKnown) accuracy.MarkPositionReliable();
  if (_result.IsHeadingKnown) accuracy.MarkHeadingReliable();
}

void Calibrations::DestroyCalibrationSystem() {
  _log->LogInfo("FSM ACTION DestroyCalibrationSystem action in main scene.");
  Destroy(_calibrationObject);
  if (_previousUserHeight)
    SingletonOf<IUserLocationManager>().SetUserHeight(*std::exchange(_previousUserHeight, std::nullopt));
  SetSceneVisible(true);
}

// The scene is hidden during the calibration, as its pipes may be in the wrong place: the user might align the map with
// them. It stays loaded.
void Calibrations::SetSceneVisible(bool isVisible) const {
  SingletonOf<ISceneReferenceFrame>().GetSceneRootContainer().SetActive(isVisible);
  auto& markers = SingletonOf<SceneMarkers>();
  const bool areMarkersVisible = isVisible && IsFirstCalibrationWasDone();
  areMarkersVisible ? markers.ShowMarkers() : markers.HideMarkers();
}

bool Calibrations::IsFirstCalibrationWasDone() const {
  bool isDone = false;
  return ExecutionContext::Instance().TryGetProperty("FirstCalibrationMade", isDone) && isDone;
}

void Calibrations::CheckCalibration() {
  TriggerEvent(IsFirstCalibrationWasDone() ? MainSceneEvent::SceneRequested : MainSceneEvent::RecalibrationRequested);
}

}  // namespace plom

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
  _isHeightMessageShown = false;
  if (!_isUnattended) return OpenCalibrationScreen();
  _calibrationObject = SceneObject::Create("Calibration");
  AddToRoot(*_calibrationObject);
  _calibrationObject->Add<UnattendedCalibration>().OnCalibrationFinished.AddListener(
      this, &Calibrations::CalibrationFinished);
}

void Calibrations::OpenCalibrationScreen() {
  CurrentPhone().Ar->SetPlaneDetectionEnabled(true);
  _previousUserHeight = SingletonOf<IUserLocationManager>().GetUserHeight();
  StoreMeasuredUserHeight();
  auto& calibrationManager = OpenScreen<MobileCalibrationManager>(BuildCalibrationScreen, "Calibration");
  _calibrationObject = &calibrationManager.Object();
  const Positions& positionsPart = SingletonOf<Positions>();
  const LocationCorrections& locationCorrections = SingletonOf<LocationCorrections>();
  calibrationManager.Init({.TimeMachine = positionsPart.GetTimeMachine(),
                           .AntennaOffsetDetector = positionsPart.GetAntennaOffsetDetector(),
                           .ApplicationOptionsManager = Main().Options(),
                           .DebugState = SingletonOf<DebugTools>().CorrectorsDebugState(),
                           .LocationCorrectors = &locationCorrections.CorrectionEvents(),
                           .GnssBubbleStateController = locationCorrections.BubbleState()});
  calibrationManager.OnCalibrationFinished.AddListener(this, &Calibrations::CalibrationFinished);
  TriggerEventWhen(calibrationManager.OnCalibrationCanceled, _cancelationEvent);
  calibrationManager.StartCalibration(!IsFirstCalibrationWasDone());
}

void Calibrations::StoreMeasuredUserHeight() {
  const auto userHeight = SingletonOf<LocationCorrections>().MeasurePhoneHeight();
  if (!userHeight) return;
  SingletonOf<IUserLocationManager>().SetUserHeight(*userHeight);
  if (!std::exchange(_isHeightMessageShown, true))
    NotifyUser(NotificationType::Success, "SystemMessages/autodetect_height_success");
}

void Calibrations::CalibrationFinished(const CalibrationResult& result) {
  _previousUserHeight.reset();
  StoreMeasuredUserHeight();  // measures again: at the start, the ground may have been unknown, or the phone held low
  ExecutionContext::Instance().SetProperty("FirstCalibrationMade", true);
  _calibrationResult = result;
  SingletonOf<SceneLoading>().SetStartLocation(result);
  TriggerEvent(MainSceneEvent::Calibrated);
}

void Calibrations::SetSceneReliability() {
  SingletonOf<LocationCorrections>().OnCalibrated();
  auto& accuracyManager = SingletonOf<Positions>().Accuracy();
  accuracyManager.MarkSceneUncertain();
  if (_calibrationResult.IsPositionReliable) accuracyManager.MarkPositionReliable();
  if (_calibrationResult.IsHeadingReliable) accuracyManager.MarkHeadingReliable();
}

void Calibrations::DestroyCalibrationSystem() {
  _log->LogInfo("FSM ACTION DestroyCalibrationSystem action in main scene.");
  Destroy(_calibrationObject);
  if (_previousUserHeight)
    SingletonOf<IUserLocationManager>().SetUserHeight(*std::exchange(_previousUserHeight, std::nullopt));
  SetSceneVisible(true);
}

// Shows or hides the scene and its markers. They are hidden during the calibration, because the user might align the
// map with pipes that are in the wrong place. The scene stays loaded.
void Calibrations::SetSceneVisible(bool isVisible) const {
  SingletonOf<ISceneReferenceFrame>().GetSceneRootContainer().SetActive(isVisible);
  auto& sceneMarkers = SingletonOf<SceneMarkers>();
  const bool areMarkersVisible = isVisible && IsFirstCalibrationWasDone();
  areMarkersVisible ? sceneMarkers.ShowMarkers() : sceneMarkers.HideMarkers();
}

bool Calibrations::IsFirstCalibrationWasDone() const {
  bool isFirstCalibrationMade = false;
  return ExecutionContext::Instance().TryGetProperty("FirstCalibrationMade", isFirstCalibrationMade) &&
         isFirstCalibrationMade;
}

void Calibrations::CheckCalibration() {
  TriggerEvent(IsFirstCalibrationWasDone() ? MainSceneEvent::SceneRequested : MainSceneEvent::RecalibrationRequested);
}

}  // namespace plom

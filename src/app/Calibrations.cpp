#include "Calibrations.h"

#include "ArSession.h"
#include "Corrections.h"
#include "DebugTools.h"
#include "ExecutionContext.h"
#include "IArPlaneDetector.h"
#include "IUserLocationManager.h"
#include "MobileCalibrationManager.h"
#include "MobileMainSceneManager.h"
#include "Phone.h"
#include "Positions.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "SceneLoads.h"
#include "Screens.h"
#include "TellUser.h"
#include "UnattendedCalibration.h"

namespace plom {

void Calibrations::Start(MainSceneEvent cancelationEvent) {
  _log->LogInfo("FSM ACTION Calibration action in main scene.");
  Destroy(_screen);
  if (!_isUnattended) return ShowScreen(cancelationEvent);
  _screen = SceneObject::Create("Calibration");
  AddToRoot(*_screen);
  _screen->Add<UnattendedCalibration>().OnCalibrationFinished.AddListener(this, &Calibrations::Finished);
  _isHeightMeasured = false;
}

void Calibrations::ShowScreen(MainSceneEvent cancelationEvent) {
  CurrentPhone().Ar->SetPlaneDetection(true);
  const float heightBefore = SingletonOf<IUserLocationManager>().GetUserHeight();
  _isHeightMeasured = MeasureUserHeight();
  auto& calibration = OpenScreen<MobileCalibrationManager>(BuildCalibrationScreen, "Calibration");
  _screen = &calibration.Object();
  const Positions& positions = SingletonOf<Positions>();
  const Corrections& corrections = SingletonOf<Corrections>();
  calibration.Init({.TimeMachine = positions.Machine(),
                    .AntennaOffsetDetector = positions.Antenna(),
                    .ApplicationOptionsManager = Main().Options(),
                    .DebugState = SingletonOf<DebugTools>().CorrectorsDebugState(),
                    .LocationCorrectors = &corrections.Wrapper(),
                    .GnssBubbleStateController = corrections.BubbleState()});
  calibration.OnCalibrationFinished.AddListener(this, &Calibrations::Finished);
  calibration.OnCalibrationCanceled.AddListener(this, [this, cancelationEvent, heightBefore] {
    SingletonOf<IUserLocationManager>().SetUserHeight(heightBefore);
    TriggerEvent(cancelationEvent);
  });
  calibration.StartCalibration(!IsFirstCalibrationWasDone());
}

bool Calibrations::MeasureUserHeight() {
  const float height = SingletonOf<Corrections>().MeasureHeight().value_or(0);
  if (!IArPlaneDetector::IsSpatialHeightAcceptable(height)) return false;
  SingletonOf<IUserLocationManager>().SetUserHeight(height);
  TellUser(NotificationType::Success, "SystemMessages/autodetect_height_success");
  return true;
}

void Calibrations::Finished(const CalibrationResult& result) {
  if (!_isHeightMeasured) MeasureUserHeight();  // there was no floor yet when the screen opened
  ExecutionContext::Instance().SetProperty("FirstCalibrationMade", true);
  auto& accuracy = SingletonOf<Positions>().Accuracy();
  accuracy.ResetAccuracy();
  result.IsMeasured ? accuracy.TrustScene() : accuracy.DoubtScene();
  SingletonOf<SceneLoads>().BeginAt(result);
  TriggerEvent(MainSceneEvent::Calibrated);
}

void Calibrations::DestroyCalibrationSystem() {
  _log->LogInfo("FSM ACTION DestroyCalibrationSystem action in main scene.");
  Destroy(_screen);
}

bool Calibrations::IsFirstCalibrationWasDone() const {
  bool isDone = false;
  return ExecutionContext::Instance().TryGetProperty("FirstCalibrationMade", isDone) && isDone;
}

void Calibrations::CheckCalibration() {
  TriggerEvent(IsFirstCalibrationWasDone() ? MainSceneEvent::SceneRequested : MainSceneEvent::RecalibrationRequested);
}

}  // namespace plom

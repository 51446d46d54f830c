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
  Destroy(_screen);
  SetSceneShown(false);
  _cancelationEvent = cancelationEvent;
  _isHeightTold = false;
  if (!_isUnattended) return ShowScreen();
  _screen = SceneObject::Create("Calibration");
  AddToRoot(*_screen);
  _screen->Add<UnattendedCalibration>().OnCalibrationFinished.AddListener(this, &Calibrations::Finished);
}

void Calibrations::ShowScreen() {
  CurrentPhone().Ar->SetPlaneDetection(true);
  _heightBefore = SingletonOf<IUserLocationManager>().GetUserHeight();
  MeasureUserHeight();
  auto& calibration = OpenScreen<MobileCalibrationManager>(BuildCalibrationScreen, "Calibration");
  _screen = &calibration.Object();
  const Positions& positions = SingletonOf<Positions>();
  const LocationCorrections& corrections = SingletonOf<LocationCorrections>();
  calibration.Init({.TimeMachine = positions.Machine(),
                    .AntennaOffsetDetector = positions.Antenna(),
                    .ApplicationOptionsManager = Main().Options(),
                    .DebugState = SingletonOf<DebugTools>().CorrectorsDebugState(),
                    .LocationCorrectors = &corrections.CorrectionEvents(),
                    .GnssBubbleStateController = corrections.BubbleState()});
  calibration.OnCalibrationFinished.AddListener(this, &Calibrations::Finished);
  TriggerOn(calibration.OnCalibrationCanceled, _cancelationEvent);
  calibration.StartCalibration(!IsFirstCalibrationWasDone());
}

void Calibrations::MeasureUserHeight() {
  const auto height = SingletonOf<LocationCorrections>().MeasureHeight();
  if (!height) return;
  SingletonOf<IUserLocationManager>().SetUserHeight(*height);
  if (!std::exchange(_isHeightTold, true))
    NotifyUser(NotificationType::Success, "SystemMessages/autodetect_height_success");
}

void Calibrations::Finished(const CalibrationResult& result) {
  _heightBefore.reset();
  MeasureUserHeight();  // when the screen opened there may have been no floor yet, or the phone hung from his hand
  ExecutionContext::Instance().SetProperty("FirstCalibrationMade", true);
  _result = result;
  SingletonOf<SceneLoading>().BeginAt(result);
  TriggerEvent(MainSceneEvent::Calibrated);
}

void Calibrations::TrustCalibration() {
  SingletonOf<LocationCorrections>().Calibrated();
  auto& accuracy = SingletonOf<Positions>().Accuracy();
  accuracy.MarkSceneUncertain();
  if (_result.IsPlaceKnown) accuracy.TrustPlace();
  if (_result.IsHeadingKnown) accuracy.TrustHeading();
}

void Calibrations::DestroyCalibrationSystem() {
  _log->LogInfo("FSM ACTION DestroyCalibrationSystem action in main scene.");
  Destroy(_screen);
  if (_heightBefore) SingletonOf<IUserLocationManager>().SetUserHeight(*std::exchange(_heightBefore, std::nullopt));
  SetSceneShown(true);
}

// Who calibrates sees the street alone: he would lay the map along the pipes of the place that he has left. Nothing is
// asked for again when they are back.
void Calibrations::SetSceneShown(bool isShown) const {
  SingletonOf<ISceneReferenceFrame>().GetSceneRootContainer().SetActive(isShown);
  auto& markers = SingletonOf<SceneMarkers>();
  const bool areShown = isShown && IsFirstCalibrationWasDone();
  areShown ? markers.ShowMarkers() : markers.HideMarkers();
}

bool Calibrations::IsFirstCalibrationWasDone() const {
  bool isDone = false;
  return ExecutionContext::Instance().TryGetProperty("FirstCalibrationMade", isDone) && isDone;
}

void Calibrations::CheckCalibration() {
  TriggerEvent(IsFirstCalibrationWasDone() ? MainSceneEvent::SceneRequested : MainSceneEvent::RecalibrationRequested);
}

}  // namespace plom

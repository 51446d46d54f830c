/*
 * Runs the step in which the user walks so that the heading can be found. It waits for a connected
 * external receiver with a valid fix and starts the azimuth detector, until a direction is found,
 * the path ends or the step is stopped. Init() has to come before a start, since it supplies the
 * receiver and the detector. Of the two sets of controls, one is current, and its buttons and
 * warning move along when the screen is turned.
 */
#include "WorldDirectionCalibrationController.h"

#include "Constants.h"
#include "Culture.h"
#include "DisplayOrientation.h"
#include "Localisation.h"
#include "SceneExtensions.h"
#include "Task.h"
#include "Telemetry.h"
#include "ThrowIfEmpty.h"

namespace plom {

// Checks the required services before storing anything, so a failed check leaves the object
// unchanged.
void WorldDirectionCalibrationController::Init(const WalkServices& services) {
  ThrowIfEmpty(services.TimeMachine, "timeMachine");
  ThrowIfEmpty(services.GnssManager, "gnssManager");
  ThrowIfEmpty(services.NotificationManager, "notificationManager");
  _gnssManager = services.GnssManager;
  _notificationManager = services.NotificationManager;
  const auto walkDetector = std::make_shared<WalkDirectionDetector>(services.GnssManager, &MainCamera(), this);
  const auto directionCorrector = std::make_shared<DirectionCorrector>(
      services.NtpProvider, services.TimeMachine, services.SceneManager, services.AntennaOffsetDetector);
  _azimuthDetector = std::make_unique<AzimuthDetector>(directionCorrector, walkDetector, *this, *services.GnssManager,
                                                       services.DebugState);
  _azimuthDetector->OnDetected.AddListener(this, &WorldDirectionCalibrationController::FinishDetection);
}

void WorldDirectionCalibrationController::OnCreated() {
  CalibrationVisualizator->Init(LENGTH);
  CalibrationVisualizator->EndPathEvent.AddListener(this, &WorldDirectionCalibrationController::OfferRetry);
  for (const auto& controls : {PortraitControls, LandscapeControls}) {
    controls->BadAccuracyHint->SetHintMessage(
        Localise("WalkDirectionDetector/walk_direction_detector_insufficient_accuracy"));
    controls->Object().SetActive(false);
  }
  // With no current set, SwitchOrientation() neither returns early nor copies the state of a
  // previous set.
  _currentOrientationUi = nullptr;
  SwitchOrientation(DisplayOrientation::Instance().IsPortrait());
}

bool WorldDirectionCalibrationController::IsStartDetection() const {
  return _gnssManager->GetGnssMode() == GnssMode::ExternalOnly &&
         _gnssManager->GetStatus() != GnssStatus::Disconnected && _gnssManager->ReadGnss().IsValid();
}

void WorldDirectionCalibrationController::StartDetection() {
  // Tells listeners at once that detection has to wait; the routine reports true when it begins.
  if (!_isDetectionWasTried && !IsStartDetection()) DetectionDirectionStateEvent.Invoke(false);
  _gnssConnectionRoutine = StartRoutine(StartWhenReceiverReady());
}

Routine WorldDirectionCalibrationController::StartWhenReceiverReady() {
  while (!_isDetectionWasTried && !IsStartDetection()) co_yield NextFrame{};
  // Stays set after StopDetection(), so a later start, such as the one in Reset(), skips the wait
  // for the receiver.
  _isDetectionWasTried = true;
  DetectionDirectionStateEvent.Invoke(true);
  _currentOrientationUi->SetResetButtonState(true);
  _currentOrientationUi->SetTryAgainButtonState(false);
  CalibrationVisualizator->ShowPath();
  _azimuthDetector->Start();
  _isEndPath = false;
  StartTimer("OnDebugInfo", 1, 1, [this] { OnDebugInfo(); });
  _accuracyCheckRoutine = StartRoutine(WarnIfFixIsInaccurate());
}

Routine WorldDirectionCalibrationController::WarnIfFixIsInaccurate() {
  constexpr int TIMEOUT_SECONDS = 10;
  const auto fixTask = AsTask(_gnssManager->ReadGnssWithTimeout(TIMEOUT_SECONDS));
  co_yield fixTask.Run();
  const GnssData fix = fixTask.Result();
  // Only one fix is read for each start, so accuracy that gets worse later causes no warning here.
  // An invalid fix causes none either.
  if (fix.IsValid() && fix.MetaInfo.HorizontalAccuracyOrStub() > double(NORMAL_ACCURACY)) WarnOfPoorAccuracy();
}

void WorldDirectionCalibrationController::FinishDetection(double azimuth, const GnssData& gnssData) {
  const GnssData fix = gnssData;  // a copy, because stopping the detection may destroy gnssData
  _notificationManager->ShowNotification(NotificationType::Success, Localise("WalkDirectionDetector/azimut_detected"));
  // Shows the final values before Stop(), because stopping the walk detector deletes its samples.
  OnDebugInfo();
  _azimuthDetector->Stop();
  CancelTimer("OnDebugInfo");
  CalibrationVisualizator->Reset();
  // Raised last, so listeners find the detector and the timer already stopped.
  DetectedDirectionEvent.Invoke(azimuth, fix);
}

void WorldDirectionCalibrationController::OnDebugInfo() {
  DebugInfo->SetText(_azimuthDetector->GetWalkDirectionStateForDebug());
  CalibrationVisualizator->SetAccuracy(static_cast<float>(_azimuthDetector->GetWalkDirectionBearingAccuracy()));
}

void WorldDirectionCalibrationController::StopDetection() {
  // The detector may not exist yet if Init() has not run. It is stopped before the check below, so
  // that it also ends when the visualizator is already gone.
  if (_azimuthDetector) _azimuthDetector->Stop();
  if (!CalibrationVisualizator) return;  // this step is being destroyed
  DebugInfo->SetText("");
  CalibrationVisualizator->Reset();
  CancelTimer("OnDebugInfo");
  // Without this, a start that is still waiting for the receiver would begin detection after the
  // stop.
  _gnssConnectionRoutine.Stop();
  _accuracyCheckRoutine.Stop();
  if (_currentOrientationUi) _currentOrientationUi->BadAccuracyHint->Hide();
}

void WorldDirectionCalibrationController::Reset() {
  StopDetection();
  StartDetection();
  if (_azimuthDetector && !_isEndPath)
    Telemetry::Instance().Send(Constants::TelemetryEvents::WALK_DIRECTION_DETECTOR_RESET,
                               _azimuthDetector->GetWalkDirectionShortStateInfo());
}

void WorldDirectionCalibrationController::OfferRetry() {
  // Has to come before the warning, because StopDetection() hides BadAccuracyHint.
  StopDetection();
  WarnOfPoorAccuracy();
  _currentOrientationUi->SetResetButtonState(false);
  _currentOrientationUi->SetTryAgainButtonState(true);
  DetectionDirectionStateEvent.Invoke(true);
  _isEndPath = true;
}

void WorldDirectionCalibrationController::SwitchOrientation(bool isPortrait) {
  const auto& controlsToShow = isPortrait ? PortraitControls : LandscapeControls;
  if (controlsToShow == _currentOrientationUi) return;
  if (_currentOrientationUi) {
    _currentOrientationUi->Object().SetActive(false);
    controlsToShow->SetResetButtonState(_currentOrientationUi->IsResetButtonActive());
    controlsToShow->SetTryAgainButtonState(_currentOrientationUi->IsTryAgainButtonActive());
    // Has to be read before Hide(), which deactivates the warning. A warning with 6 of its 10
    // seconds left goes on for 6 seconds in the new set.
    const bool isWarningShown = _currentOrientationUi->IsWarningHintActive();
    const float warningSecondsLeft = _currentOrientationUi->BadAccuracyHint->Hide();
    isWarningShown ? controlsToShow->BadAccuracyHint->Show(warningSecondsLeft)
                   : static_cast<void>(controlsToShow->BadAccuracyHint->Hide());
  }
  _currentOrientationUi = controlsToShow;
  controlsToShow->Object().SetActive(true);
}

// Needs the detector that Init() creates. WalkDirectionDetector keeps its limit in a static field,
// so the value outlasts a single detector.
void WorldDirectionCalibrationController::SetCurrentBearingAccuracyLimitDegrees(double limit) {
  BearingErrorLimitText->SetText(FormatNumberForUser(limit, 0, 2));
  _azimuthDetector->SetWalkDirectionBearingErrorLimitDegrees(limit);
}

}  // namespace plom

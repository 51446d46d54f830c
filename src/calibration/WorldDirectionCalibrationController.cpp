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
  _azimuthDetector->OnDetected.AddListener(this, &WorldDirectionCalibrationController::AzimuthDetected);
}

void WorldDirectionCalibrationController::OnCreated() {
  CalibrationVisualizator->Init(LENGTH);
  CalibrationVisualizator->EndPathEvent.AddListener(this, &WorldDirectionCalibrationController::PathEnded);
  for (const auto& controls : {PortraitControls, LandscapeControls}) {
    controls->BadAccuracyHint->SetHintMessage(
        Localise("WalkDirectionDetector/walk_direction_detector_insufficient_accuracy"));
    controls->Object().SetActive(false);
  }
  _currentOrientationUi = nullptr;
  SwitchOrientation(DisplayOrientation::Instance().IsPortrait());
}

bool WorldDirectionCalibrationController::IsStartDetection() const {
  return _gnssManager->GetGnssMode() == GnssMode::ExternalOnly &&
         _gnssManager->GetStatus() != GnssStatus::Disconnected && _gnssManager->ReadGnss().IsValid();
}

void WorldDirectionCalibrationController::StartDetection() {
  if (!_isDetectionWasTried && !IsStartDetection()) DetectionDirectionStateEvent.Invoke(false);
  _gnssConnectionRoutine = StartRoutine(WaitForReceiver());
}

Routine WorldDirectionCalibrationController::WaitForReceiver() {
  while (!_isDetectionWasTried && !IsStartDetection()) co_yield NextFrame{};
  _isDetectionWasTried = true;
  DetectionDirectionStateEvent.Invoke(true);
  _currentOrientationUi->SetResetButtonState(true);
  _currentOrientationUi->SetTryAgainButtonState(false);
  CalibrationVisualizator->ShowPath();
  _azimuthDetector->Start();
  _isEndPath = false;
  StartTimer("OnDebugInfo", 1, 1, [this] { OnDebugInfo(); });
  _accuracyCheckRoutine = StartRoutine(CheckFixAccuracy());
}

Routine WorldDirectionCalibrationController::CheckFixAccuracy() {
  constexpr int TIMEOUT_SECONDS = 10;
  const auto fixReading = AsTask(_gnssManager->ReadGnssWithTimeout(TIMEOUT_SECONDS));
  co_yield fixReading.Run();
  const GnssData fix = fixReading.Result();
  if (fix.IsValid() && fix.MetaInfo.HorizontalAccuracyOrStub() > double(NORMAL_ACCURACY)) WarnOfPoorAccuracy();
}

void WorldDirectionCalibrationController::AzimuthDetected(double azimuth, const GnssData& gnssData) {
  const GnssData fix = gnssData;  // a copy: stopping the detection may destroy the original
  _notificationManager->ShowNotification(NotificationType::Success, Localise("WalkDirectionDetector/azimut_detected"));
  OnDebugInfo();
  _azimuthDetector->Stop();
  CancelTimer("OnDebugInfo");
  CalibrationVisualizator->Reset();
  DetectedDirectionEvent.Invoke(azimuth, fix);
}

void WorldDirectionCalibrationController::OnDebugInfo() {
  DebugInfo->SetText(_azimuthDetector->GetWalkDirectionStateForDebug());
  CalibrationVisualizator->SetAccuracy(static_cast<float>(_azimuthDetector->GetWalkDirectionBearingAccuracy()));
}

void WorldDirectionCalibrationController::StopDetection() {
  if (_azimuthDetector) _azimuthDetector->Stop();
  if (!CalibrationVisualizator) return;  // this step is being destroyed
  DebugInfo->SetText("");
  CalibrationVisualizator->Reset();
  CancelTimer("OnDebugInfo");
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

void WorldDirectionCalibrationController::PathEnded() {
  StopDetection();
  WarnOfPoorAccuracy();
  _currentOrientationUi->SetResetButtonState(false);
  _currentOrientationUi->SetTryAgainButtonState(true);
  DetectionDirectionStateEvent.Invoke(true);
  _isEndPath = true;
}

void WorldDirectionCalibrationController::SwitchOrientation(bool isPortrait) {
  const auto& nextControls = isPortrait ? PortraitControls : LandscapeControls;
  if (nextControls == _currentOrientationUi) return;
  if (_currentOrientationUi) {
    _currentOrientationUi->Object().SetActive(false);
    nextControls->SetResetButtonState(_currentOrientationUi->IsResetButtonActive());
    nextControls->SetTryAgainButtonState(_currentOrientationUi->IsTryAgainButtonActive());
    const bool isWarningShown = _currentOrientationUi->IsWarningHintActive();
    const float secondsLeft = _currentOrientationUi->BadAccuracyHint->Hide();
    isWarningShown ? nextControls->BadAccuracyHint->Show(secondsLeft)
                   : static_cast<void>(nextControls->BadAccuracyHint->Hide());
  }
  _currentOrientationUi = nextControls;
  nextControls->Object().SetActive(true);
}

void WorldDirectionCalibrationController::SetCurrentBearingAccuracyLimitDegrees(double limit) {
  BearingErrorLimitText->SetText(FormatNumberForUser(limit, 0, 2));
  _azimuthDetector->SetWalkDirectionBearingErrorLimitDegrees(limit);
}

}  // namespace plom

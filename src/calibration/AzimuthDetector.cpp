#include "AzimuthDetector.h"

namespace plom {
namespace {

constexpr double TIMER_INTERVAL = 0.025;            // seconds between two calls of DirectionCorrectorDetect()
constexpr float HORIZONTAL_ACCURACY_LIMIT = 0.04f;  // metres; for more exact fixes, only DirectionCorrector is used

}  // namespace

AzimuthDetector::AzimuthDetector(std::shared_ptr<DirectionCorrector> directionCorrector,
                                 std::shared_ptr<IWalkDirectionDetector> directionDetector, Component& routineHost,
                                 IGnssManager& gnssManager, std::shared_ptr<const DebugState> debugState)
    : _directionCorrector(std::move(directionCorrector)),
      _walkDirectionDetector(std::move(directionDetector)),
      _routineHost(&routineHost),
      _gnssManager(&gnssManager),
      _log(LogManager::GetLogger<AzimuthDetector>()),
      _debugState(std::move(debugState)) {
  _walkDirectionDetector->OnDetected.AddListener(this, &AzimuthDetector::OnWalkDirectionDetectorDetectedAzimuth);
  _directionCorrector->DirectionCorrected.AddListener(this, &AzimuthDetector::OnDirectorCorrectorDetectedAzimuth);
}

void AzimuthDetector::Start() {
  _directionCorrectorRoutine.Stop();
  _directionCorrectorRoutine = _routineHost->StartRoutine(RunDirectionCorrector(this));
  _walkDirectionDetector->Start();
}

void AzimuthDetector::Stop() {
  StopDirectionCorrector();
  _walkDirectionDetector->Stop();
}

Routine AzimuthDetector::RunDirectionCorrector(AzimuthDetector* detector) {
  while (true) {
    try {
      detector->DirectionCorrectorDetect();
    } catch (const std::exception& error) {
      detector->_log->LogErrorFormat("Direction corrector failed, error {0}", error.what());
      co_return;
    }
    co_yield Seconds{TIMER_INTERVAL};
  }
}

// True if the position differs from that of the last fix. DirectionCorrector must not get a position twice in a row,
// because it would look as if the user had stopped.
bool AzimuthDetector::IsNewPosition(const GnssData& fix) {
  const std::pair position(fix.Latitude, fix.Longitude);
  return std::exchange(_lastFixPosition, position) != position;
}

void AzimuthDetector::DirectionCorrectorDetect() {
  const GnssData fix = _gnssManager->ReadGnss();
  if (!fix.IsValid() || !IsNewPosition(fix)) return;
  const auto debugState = _debugState;  // keeps the state alive if a listener replaces it
  _directionCorrector->Update(fix);
  _directionCorrector->Correct(fix, debugState->DirectionCorrectionTimingSeconds,
                               debugState->DirectionCorrectionSuccessTimingSeconds,
                               debugState->IsDirectionCorrectionDistanceThresholdEnabled,
                               debugState->DirectionCorrectionMode, debugState->DirectionCorrectionSeverity);
}

void AzimuthDetector::OnWalkDirectionDetectorDetectedAzimuth(double azimuth, const GnssData& gnssData) {
  if (gnssData.IsValid() && gnssData.MetaInfo.HorizontalAccuracy > double(HORIZONTAL_ACCURACY_LIMIT))
    OnDetected.Invoke(azimuth, gnssData);
}

void AzimuthDetector::OnDirectorCorrectorDetectedAzimuth(double azimuth, const GnssData& gnssData) {
  _log->LogInfoFormat("Direction corrector detected azimuth, azimuth is {0}", azimuth);
  OnDetected.Invoke(azimuth, gnssData);
}

}  // namespace plom

#include "LocationCorrectorsOrchestrator.h"

#include "Clock.h"
#include "ExpectGiven.h"
#include "SceneExtensions.h"

namespace plom {
namespace {

class CorrectorsHost : public Component {};

constexpr std::string_view LEAVE_CAMERA_TIMER = "LeaveCamera", AWAIT_FIX_TIMER = "AwaitFixAfterLoss";

}  // namespace

LocationCorrectorsOrchestrator::LocationCorrectorsOrchestrator(IGnssManager* gnssManager,
                                                               std::unique_ptr<PositionCorrector> positionCorrector,
                                                               std::unique_ptr<DirectionCorrector> directionCorrector,
                                                               std::unique_ptr<ArHeightCorrector> arHeightCorrector,
                                                               std::unique_ptr<GnssHeightCorrector> gnssHeightCorrector)
    : _gnssManager(gnssManager),
      _positionCorrector(std::move(positionCorrector)),
      _directionCorrector(std::move(directionCorrector)),
      _arHeightCorrector(std::move(arHeightCorrector)),
      _gnssHeightCorrector(std::move(gnssHeightCorrector)) {
  ExpectGiven(_gnssManager, "gnssManager");
  ExpectGiven(_positionCorrector, "positionCorrector");
  ExpectGiven(_directionCorrector, "directionCorrector");
  ExpectGiven(_arHeightCorrector, "arHeightCorrector");
  ExpectGiven(_gnssHeightCorrector, "gnssHeightCorrector");
  const auto passOn = [this](auto& from, const auto& to) {
    _subscriptions.push_back(from.Subscribe([&to](const auto&... news) { to.Invoke(news...); }));
  };
  passOn(_positionCorrector->PositionCorrected, OnPositionCorrected);
  passOn(_positionCorrector->ReloadSceneRequested, OnReloadSceneRequested);
  passOn(_directionCorrector->DirectionCorrected, OnDirectionCorrected);
  passOn(_arHeightCorrector->HeightCorrected, OnArHeightCorrected);
  passOn(_gnssHeightCorrector->HeightCorrected, OnGnssHeightCorrected);
  _host = &AddToRoot(*SceneObject::Create("LocationCorrectorsSynchronizerHost")).Add<CorrectorsHost>();
}

void LocationCorrectorsOrchestrator::Start() {
  constexpr double UPDATE_RATE_SECONDS = 0.02;
  _host->StartTimer("UpdateLocation", UPDATE_RATE_SECONDS, UPDATE_RATE_SECONDS, [this] { UpdateLocation(); });
}

void LocationCorrectorsOrchestrator::Stop() {
  if (!_host) return;
  _host->CancelAllTimers();
  Destroy(Ref<SceneObject>(&_host->Object()));
}

void LocationCorrectorsOrchestrator::ChangeState(std::shared_ptr<const DebugState> state) {
  ExpectGiven(state, "state");
  _debugState = std::move(state);
}

void LocationCorrectorsOrchestrator::InitHeightCorrectionState(bool isAutoVerticalDriftAdjustmentEnabled,
                                                               bool isGnssElevationEnabled) {
  _isAutoVerticalDriftAdjustmentEnabled = isAutoVerticalDriftAdjustmentEnabled;
  _isGnssElevationEnabled = isGnssElevationEnabled;
}

void LocationCorrectorsOrchestrator::UpdateLocation() {
  constexpr double GEOCOORDINATE_TOLERANCE = 1e-8;  // degrees
  if (_isPaused || _host->IsTimerRunning(AWAIT_FIX_TIMER)) return;
  if (!HasExternalReceiver()) {
    if (IsSecondOver()) CorrectArHeight();
    return;
  }
  const GnssData fix = _gnssManager->ReadGnss();
  if (!fix.IsValid() || fix.CreationTimeUtc == _outdatedFix) return;
  if (std::abs(_previousLatitude - fix.Latitude) >= GEOCOORDINATE_TOLERANCE ||
      std::abs(_previousLongitude - fix.Longitude) >= GEOCOORDINATE_TOLERANCE) {
    _previousLatitude = fix.Latitude;
    _previousLongitude = fix.Longitude;
    _isFixWaiting = true;
    _directionCorrector->Update(fix);
    CorrectWithGnssData(fix, true);
  }
  if (!_isFixWaiting || !IsSecondOver()) return;
  _isFixWaiting = false;
  CorrectWithGnssData(fix, false);
}

void LocationCorrectorsOrchestrator::FollowTracking(ArTrackingState state) {
  constexpr double OLDEST_FIX = 1;  // seconds; nobody knows the way since a fix from before
  const bool wasTracking = std::exchange(_isTracking, state == ArTrackingState::SessionTracking);
  _host->CancelTimer(LEAVE_CAMERA_TIMER);
  _host->CancelTimer(AWAIT_FIX_TIMER);
  if (wasTracking && state == ArTrackingState::Limited) _positionCorrector->LeadCamera();
  if (!_isTracking) return;
  _host->StartTimer(std::string(LEAVE_CAMERA_TIMER), 0, [this, lastPlace = MainCamera().Position()] {
    _positionCorrector->LeaveCamera(lastPlace);  // once the camera is where tracking has it now
  });
  _host->StartTimer(std::string(AWAIT_FIX_TIMER), OLDEST_FIX, [this] { AwaitNextFix(); });
}

void LocationCorrectorsOrchestrator::AwaitNextFix() {
  _outdatedFix = _gnssManager->ReadGnss().CreationTimeUtc;
  _previousLatitude = _previousLongitude = 0;
  _isFixWaiting = false;
}

void LocationCorrectorsOrchestrator::BeginAnew() {
  AwaitNextFix();
  _arHeightCorrector->BeginAnew();
}

bool LocationCorrectorsOrchestrator::HasExternalReceiver() const {
  return _gnssManager->GetGnssMode() == GnssMode::ExternalOnly && _gnssManager->GetStatus() != GnssStatus::Disconnected;
}

// While the position is not corrected, the others may be asked at any time.
bool LocationCorrectorsOrchestrator::IsSecondOver() {
  constexpr double CORRECTION_RATE_SECONDS = 1;
  const double now = CurrentClock().MonotonicSeconds();
  if (_debugState->IsPositionCorrectionEnabled && _lastPeriod + CORRECTION_RATE_SECONDS >= now) return false;
  _lastPeriod = now;
  return true;
}

void LocationCorrectorsOrchestrator::CorrectWithGnssData(const GnssData& fix, bool isRealTime) {
  const std::shared_ptr<const DebugState> state = _debugState;  // a listener may bring another
  const bool isCameraLed = _positionCorrector->IsCameraLed();
  if (!isCameraLed && state->IsDirectionCorrectionEnabled &&
      (state->DirectionCorrectionTimingSeconds == 0) == isRealTime)
    _directionCorrector->Correct(fix, state->DirectionCorrectionTimingSeconds,
                                 state->DirectionCorrectionSuccessTimingSeconds,
                                 state->IsDirectionCorrectionDistanceThresholdEnabled, state->DirectionCorrectionMode,
                                 state->DirectionCorrectionSeverity);
  if (state->IsPositionCorrectionEnabled && (state->PositionCorrectionTimingSeconds == 0) == isRealTime)
    _positionCorrector->Correct(fix, state->PositionCorrectionTimingSeconds,
                                state->IsPositionCorrectionDistanceThresholdEnabled, state->PositionCorrectionMode);
  if (isCameraLed) return;
  if (!isRealTime) CorrectArHeight();
  if (_isGnssElevationEnabled && state->IsHeightCorrectionEnabled &&
      (state->HeightCorrectionTimingSeconds == 0) == isRealTime)
    _gnssHeightCorrector->Correct(fix, state->HeightCorrectionTimingSeconds,
                                  state->IsHeightCorrectionDistanceThresholdEnabled, state->HeightCorrectionMode);
}

void LocationCorrectorsOrchestrator::CorrectArHeight() {
  if (_isAutoVerticalDriftAdjustmentEnabled)
    _arHeightCorrector->Correct();
  else
    _arHeightCorrector->MeasureHeight();
}

std::shared_ptr<LocationCorrectorsOrchestrator> CorrectorsOrchestratorFactory::Create(
    IGnssManager* gnssManager, const std::shared_ptr<ITimeMachine>& timeMachine,
    const std::shared_ptr<IAntennaOffsetDetector>& antennaOffsetDetector, IUserLocationManager* userLocationManager,
    ISceneManager* sceneManager, INtpProvider* ntpProvider, ISpatialIntersectionDetector* spatialIntersectionDetector) {
  return std::make_shared<LocationCorrectorsOrchestrator>(
      gnssManager, std::make_unique<PositionCorrector>(timeMachine, userLocationManager, sceneManager, ntpProvider),
      std::make_unique<DirectionCorrector>(ntpProvider, timeMachine, sceneManager, antennaOffsetDetector),
      std::make_unique<ArHeightCorrector>(spatialIntersectionDetector, userLocationManager, sceneManager),
      std::make_unique<GnssHeightCorrector>(timeMachine, userLocationManager, sceneManager, ntpProvider));
}

}  // namespace plom

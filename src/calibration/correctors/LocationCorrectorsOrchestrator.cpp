/*
 * Polls the receiver on a timer and decides which corrector gets which fix, and when. Each tick
 * first handles the height measured by tracking, then filters the fix, and offers a newly used one
 * to the correctors that run with each fix. The other correctors get it through a pending flag, at
 * most once a second while position correction is enabled. Their events are forwarded to the
 * events of this object, so that a listener needs no corrector. Ticks do nothing until both
 * Start() and Resume() have been called, because the object begins paused.
 */
#include "LocationCorrectorsOrchestrator.h"

#include "Clock.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

// Has no behaviour of its own: it is the component on which Start() runs the timer and Stop()
// cancels it.
class CorrectorsHost : public Component {};

// An interval rather than a frequency. Fixes and tracked heights both use it, but each with its
// own time of the last run.
constexpr double CORRECTION_RATE_SECONDS = 1;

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
      _gnssHeightCorrector(std::move(gnssHeightCorrector)),
      _trackingWatch(&SingletonOf<TrackingWatch>()),
      _phoneLocator(&SingletonOf<PhoneLocator>()) {
  // The checks read the members, because the arguments have been moved from. They must come before
  // the subscriptions, which dereference the correctors.
  ThrowIfEmpty(_gnssManager, "gnssManager");
  ThrowIfEmpty(_positionCorrector, "positionCorrector");
  ThrowIfEmpty(_directionCorrector, "directionCorrector");
  ThrowIfEmpty(_arHeightCorrector, "arHeightCorrector");
  ThrowIfEmpty(_gnssHeightCorrector, "gnssHeightCorrector");
  // The lambda keeps a reference to the target event, which is a member of this object. The
  // subscriptions are declared after the correctors, so they are destroyed before them.
  const auto forwardEvent = [this](auto& from, const auto& to) {
    _subscriptions.push_back(from.Subscribe([&to](const auto&... arguments) { to.Invoke(arguments...); }));
  };
  forwardEvent(_positionCorrector->PositionMeasured, OnPositionMeasured);
  forwardEvent(_positionCorrector->PositionCorrected, OnPositionCorrected);
  forwardEvent(_positionCorrector->ReloadSceneRequested, OnReloadSceneRequested);
  forwardEvent(_directionCorrector->DirectionCorrected, OnDirectionCorrected);
  forwardEvent(_arHeightCorrector->HeightCorrected, OnArHeightCorrected);
  forwardEvent(_gnssHeightCorrector->HeightCorrected, OnGnssHeightCorrected);
  // The two events need different resets. After a new origin, the floor found next may count as
  // the ground, while a failed relocalisation keeps the ground known from the calibration.
  _subscriptions.push_back(_trackingWatch->OriginChanged.Subscribe([this] { _arHeightCorrector->Reset(); }));
  _subscriptions.push_back(
      _trackingWatch->RelocalisationFailed.Subscribe([this] { _arHeightCorrector->ResetGround(); }));
  // The height corrector is told the size of the jump, but the direction corrector has to drop its
  // path: a path with a jump in it would suggest a wrong direction.
  _subscriptions.push_back(_trackingWatch->CameraJumped.Subscribe([this](const Vector3& jump) {
    _arHeightCorrector->OnTrackingJumped(jump);
    _directionCorrector->ResetGnssPath();
  }));
  // Created last, so that a constructor that throws at one of the checks above leaves no object in
  // the scene.
  _host = &AddToRoot(*SceneObject::Create("LocationCorrectorsSynchronizerHost")).Add<CorrectorsHost>();
}

// Stop() destroys the host that runs this timer, so a stopped object cannot be started again.
void LocationCorrectorsOrchestrator::Start() {
  constexpr double UPDATE_RATE_SECONDS = 0.02;
  _host->StartTimer("UpdateLocation", UPDATE_RATE_SECONDS, UPDATE_RATE_SECONDS, [this] { UpdateLocation(); });
}

void LocationCorrectorsOrchestrator::Stop() {
  // The destructor calls this method too, so it may run a second time, when the host is already
  // gone.
  if (!_host) return;
  _host->CancelAllTimers();
  Destroy(Ref<SceneObject>(&_host->Object()));
}

void LocationCorrectorsOrchestrator::ChangeState(std::shared_ptr<const DebugState> state) {
  ThrowIfEmpty(state, "state");
  // The state is shared and not copied. A caller that keeps a mutable pointer can change an option
  // later, and the next tick uses it.
  _debugState = std::move(state);
}

// Sets both switches silently. Unlike the handlers of their changes, it neither forces a height
// correction nor accepts a repeated position.
void LocationCorrectorsOrchestrator::InitHeightCorrectionState(bool isAutoVerticalDriftAdjustmentEnabled,
                                                               bool isGnssElevationEnabled) {
  _isAutoVerticalDriftAdjustmentEnabled = isAutoVerticalDriftAdjustmentEnabled;
  _isGnssElevationEnabled = isGnssElevationEnabled;
}

void LocationCorrectorsOrchestrator::UpdateLocation() {
  constexpr double GEOCOORDINATE_TOLERANCE = 1e-8;  // degrees
  constexpr double SAME_FIX_TOLERANCE = 0.02;       // seconds
  if (_isPaused) return;
  // Comes before the checks of the receiver, so that the height is also measured without an
  // external receiver.
  CorrectArHeight();
  const GnssData fix = _gnssManager->ReadGnss();
  const double stableTrackingSince = _trackingWatch->StableTrackingSince();
  // The later of the two times counts: if tracking is stable since 100 s and the phone's path is
  // known since 102 s, a fix measured at 101 s is dropped.
  if (!HasExternalReceiver() || !fix.IsValid() ||
      fix.MeasuredAt < std::max(stableTrackingSince, _phoneLocator->PhonePathKnownSince()))
    return;
  // Ignores a fix at the last position, because a source may repeat an old fix for a long time. But after a jump or a
  // loss of tracking, uses the first later fix, even at the same position.
  const bool isNewerFix = fix.MeasuredAt > _lastFixMeasuredAt + SAME_FIX_TOLERANCE;
  // A shift of 1e-8 degrees of latitude is about 1 mm, so a fix 2 mm farther north passes whatever
  // its time. A fix at the old position must be more than 0.02 s newer, and also needs a reason: a
  // request, or tracking that became stable after the last used fix.
  if (std::abs(_lastFixLatitude - fix.Latitude) >= GEOCOORDINATE_TOLERANCE ||
      std::abs(_lastFixLongitude - fix.Longitude) >= GEOCOORDINATE_TOLERANCE ||
      (isNewerFix && (_acceptsRepeatedPosition || _lastFixMeasuredAt < stableTrackingSince))) {
    _acceptsRepeatedPosition = false;
    _lastFixLatitude = fix.Latitude;
    _lastFixLongitude = fix.Longitude;
    _lastFixMeasuredAt = fix.MeasuredAt;
    _isFixPending = true;
    // Runs before the correctors are called, so that the direction corrector already knows this
    // fix when it has to correct.
    _phoneLocator->IsReceiverLeftBehind() ? _directionCorrector->ResetGnssPath() : _directionCorrector->Update(fix);
    CorrectWithGnssData(fix, true);
  }
  // If the interval is not over, the flag stays set and a later tick uses the fix, so a position
  // reported only once is not lost. The flag is tested first because RestartIntervalIfOver()
  // starts a new interval as a side effect.
  if (!_isFixPending || !RestartIntervalIfOver()) return;
  _isFixPending = false;
  CorrectWithGnssData(fix, false);
}

bool LocationCorrectorsOrchestrator::HasExternalReceiver() const {
  return _gnssManager->GetGnssMode() == GnssMode::ExternalOnly && _gnssManager->GetStatus() != GnssStatus::Disconnected;
}

// Returns true at most once a second. If the correction of positions is disabled, always returns true.
bool LocationCorrectorsOrchestrator::RestartIntervalIfOver() {
  const double now = CurrentClock().MonotonicSeconds();
  // After a correction at 10 s, a call at exactly 11 s still returns false, and the next tick
  // returns true. The initial value of minus infinity lets the first call pass.
  if (_debugState->IsPositionCorrectionEnabled && _lastCorrectionAt + CORRECTION_RATE_SECONDS >= now) return false;
  _lastCorrectionAt = now;
  return true;
}

void LocationCorrectorsOrchestrator::CorrectWithGnssData(const GnssData& fix, bool isRealTime) {
  const std::shared_ptr<const DebugState> debugState = _debugState;  // keeps the state alive if a listener replaces it
  const bool isTrackingLost = _trackingWatch->IsTrackingLost();
  // With a timing of 0, the comparison holds only if isRealTime is true; with a timing of 1, only
  // if it is false. So one state never lets a corrector run in both passes.
  if (!isTrackingLost && debugState->IsDirectionCorrectionEnabled &&
      (debugState->DirectionCorrectionTimingSeconds == 0) == isRealTime)
    _directionCorrector->Correct(fix, debugState->DirectionCorrectionTimingSeconds,
                                 debugState->DirectionCorrectionSuccessTimingSeconds,
                                 debugState->IsDirectionCorrectionDistanceThresholdEnabled,
                                 debugState->DirectionCorrectionMode, debugState->DirectionCorrectionSeverity);
  // Has no check for lost tracking, because the position corrector then moves the camera instead
  // of the scene.
  if (debugState->IsPositionCorrectionEnabled && (debugState->PositionCorrectionTimingSeconds == 0) == isRealTime)
    _positionCorrector->Correct(fix, debugState->PositionCorrectionTimingSeconds,
                                debugState->IsPositionCorrectionDistanceThresholdEnabled,
                                debugState->PositionCorrectionMode);
  if (!isTrackingLost && _isGnssElevationEnabled && debugState->IsHeightCorrectionEnabled &&
      (debugState->HeightCorrectionTimingSeconds == 0) == isRealTime)
    _gnssHeightCorrector->Correct(fix, debugState->HeightCorrectionTimingSeconds,
                                  debugState->IsHeightCorrectionDistanceThresholdEnabled,
                                  debugState->HeightCorrectionMode);
}

// Runs once a second, even without new fixes: the receiver may report the same position while the user climbs into a
// trench.
void LocationCorrectorsOrchestrator::CorrectArHeight() {
  const double now = CurrentClock().MonotonicSeconds();
  // While tracking is lost, the time is not updated. So the first tick after the loss measures at
  // once if a second has passed since the last measurement.
  if (_trackingWatch->IsTrackingLost() || now < _lastHeightCorrectionAt + CORRECTION_RATE_SECONDS) return;
  _lastHeightCorrectionAt = now;
  if (_isAutoVerticalDriftAdjustmentEnabled)
    _arHeightCorrector->Correct();
  else
    _arHeightCorrector->MeasurePhoneHeight();
}

std::shared_ptr<LocationCorrectorsOrchestrator> CorrectorsOrchestratorFactory::Create(
    IGnssManager* gnssManager, const std::shared_ptr<ITimeMachine>& timeMachine,
    const std::shared_ptr<IAntennaOffsetDetector>& antennaOffsetDetector, IUserLocationManager* userLocationManager,
    ISceneManager* sceneManager, INtpProvider* ntpProvider, ISpatialIntersectionDetector* spatialIntersectionDetector) {
  // Three correctors share one time machine, so they look up past poses in the same history. The
  // raw pointers stay owned by the caller.
  return std::make_shared<LocationCorrectorsOrchestrator>(
      gnssManager, std::make_unique<PositionCorrector>(timeMachine, userLocationManager, sceneManager, ntpProvider),
      std::make_unique<DirectionCorrector>(ntpProvider, timeMachine, sceneManager, antennaOffsetDetector),
      std::make_unique<ArHeightCorrector>(spatialIntersectionDetector, userLocationManager, sceneManager),
      std::make_unique<GnssHeightCorrector>(timeMachine, userLocationManager, sceneManager, ntpProvider));
}

}  // namespace plom

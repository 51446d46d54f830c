#include "GnssCorrector.h"

#include "Clock.h"
#include "MovementDetector.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "ThrowIfEmpty.h"
#include "TimeOfDay.h"

namespace plom {

GnssCorrector::GnssCorrector(std::shared_ptr<ITimeMachine> timeMachine, IUserLocationManager* userLocationManager,
                             ISceneManager* sceneManager, INtpProvider* ntpProvider, LogPtr log)
    : _userLocationManager(userLocationManager),
      _sceneManager(sceneManager),
      _camera(&MainCamera()),
      _tracking(&SingletonOf<TrackingWatch>()),
      _log(std::move(log)),
      _timeMachine(std::move(timeMachine)),
      _phoneLocator(&SingletonOf<PhoneLocator>()),
      _ntpProvider(ntpProvider) {
  ThrowIfEmpty(_timeMachine, "timeMachine");
  ThrowIfEmpty(_userLocationManager, "userLocationManager");
  ThrowIfEmpty(_sceneManager, "sceneManager");
  ThrowIfEmpty(_ntpProvider, "ntpProvider");
}

bool GnssCorrector::IsDue(const GnssData& fix, float seconds, bool isDistanceThresholdEnabled,
                          PositionCorrectionMode mode) const {
  constexpr float DISTANCE_THRESHOLD_METERS = 2;
  const bool hasWaited = CurrentClock().MonotonicSeconds() > _lastSeconds + seconds;
  if (mode == PositionCorrectionMode::Hybrid) return hasWaited || IsUserStay(fix);
  const bool isDue = hasWaited || (isDistanceThresholdEnabled &&
                                   glm::distance(_camera->Position(), _lastPosition) > DISTANCE_THRESHOLD_METERS);
  return isDue && (mode == PositionCorrectionMode::Always || IsUserStay(fix));
}

bool GnssCorrector::IsUserStay(const GnssData& fix) const {
  return !_tracking->IsLost() &&
         MovementDetector::IsUserStay(fix, _tracking->PositionWithoutJumps(), *_log, *_ntpProvider, *_timeMachine);
}

bool GnssCorrector::AcceptFix(const GnssData& fix, const GeoCoordinate& user, std::optional<double> accuracy,
                              const Vector3& axes) {
  constexpr double EXACT = 0.1;          // metres: such a fix always counts
  constexpr double SHARE_OF_WAY = 0.05;  // by which tracking errs, or a scene that is turned by 3 degrees
  constexpr double SURE = 4;             // times its accuracy
  const Vector3 camera = _camera->Position();
  const double steadySince = _tracking->SteadySince();
  const auto errorAt = [&](const GeoCoordinate& place, const Vector3& point) {
    return glm::length((_sceneManager->PointOf(place) - point) * axes);
  };
  if (fix.MetaInfo.IsEstimatedAccuracy) accuracy.reset();  // an exact receiver may not say so
  if (accuracy && _taken && _taken->SteadySince == steadySince && !_tracking->IsLost() &&
      !_phoneLocator->IsReceiverLeftBehind()) {
    const double moved = errorAt(_taken->User, _taken->Camera);  // the scene, by others
    const double known = _taken->Accuracy + moved + SHARE_OF_WAY * glm::distance(camera, _taken->Camera);
    if (*accuracy > std::max(EXACT, known) && errorAt(user, camera) < SURE * *accuracy) return false;
  }
  _taken.reset();
  if (accuracy) _taken = {*accuracy, user, camera, steadySince};
  return true;
}

// Who relies on his receiver alone sees the scene where that is.
GeoCoordinate GnssCorrector::FindUser(const GnssData& fix) const {
  return _phoneLocator->LocatePhoneAtReceiver(fix, _userLocationManager->GetUserRotation());
}

GeoCoordinate GnssCorrector::FindAntenna(const GnssData& fix) const {
  return _phoneLocator->LocateAntenna(fix, _userLocationManager->GetUserRotation());
}

void GnssCorrector::LogStart(std::string_view what, const GnssData& fix) const {
  const auto& fixTime = fix.MetaInfo.Gga.FixTime;
  _log->LogInfoFormat(
      "{0} update called at {1:MM/dd/yyyy HH:mm:ss.ff}, data received {2:MM/dd/yyyy HH:mm:ss.ff}, fix time {3}", what,
      CurrentClock().UtcNow(), fix.CreationTimeUtc, fixTime ? DurationText(*fixTime) : "");
}

void GnssCorrector::SetLastCorrection() {
  _lastPosition = _camera->Position();
  _lastSeconds = CurrentClock().MonotonicSeconds();
}

}  // namespace plom

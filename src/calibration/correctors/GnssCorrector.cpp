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
      _trackingWatch(&SingletonOf<TrackingWatch>()),
      _log(std::move(log)),
      _timeMachine(std::move(timeMachine)),
      _phoneLocator(&SingletonOf<PhoneLocator>()),
      _ntpProvider(ntpProvider) {
  ThrowIfEmpty(_timeMachine, "timeMachine");
  ThrowIfEmpty(_userLocationManager, "userLocationManager");
  ThrowIfEmpty(_sceneManager, "sceneManager");
  ThrowIfEmpty(_ntpProvider, "ntpProvider");
}

bool GnssCorrector::IsCorrectionDue(const GnssData& fix, float seconds, bool isDistanceThresholdEnabled,
                                    PositionCorrectionMode mode) const {
  constexpr float DISTANCE_THRESHOLD_METERS = 2;
  const bool isIntervalOver = CurrentClock().MonotonicSeconds() > _lastCorrectionAt + seconds;
  if (mode == PositionCorrectionMode::Hybrid) return isIntervalOver || IsUserStay(fix);
  const bool isDue = isIntervalOver || (isDistanceThresholdEnabled &&
                                        glm::distance(_camera->Position(), _lastPosition) > DISTANCE_THRESHOLD_METERS);
  return isDue && (mode == PositionCorrectionMode::Always || IsUserStay(fix));
}

bool GnssCorrector::IsUserStay(const GnssData& fix) const {
  return !_trackingWatch->IsTrackingLost() &&
         MovementDetector::IsUserStay(fix, _trackingWatch->PositionWithoutJumps(), *_log, *_ntpProvider, *_timeMachine);
}

bool GnssCorrector::TryAcceptFix(const GnssData& fix, const GeoCoordinate& userLocation, std::optional<double> accuracy,
                                 const Vector3& axes) {
  constexpr double ALWAYS_ACCEPTED_ACCURACY = 0.1;  // metres; fixes with a better accuracy are always accepted
  constexpr double DRIFT_PER_METRE = 0.05;          // error per walked metre, as if the heading were wrong by 3 degrees
  constexpr double CONTRADICTION_FACTOR = 4;        // a fix that is this many accuracies away contradicts the scene
  const Vector3 cameraPosition = _camera->Position();
  const double stableTrackingSince = _trackingWatch->StableTrackingSince();
  const auto sceneErrorAt = [&](const GeoCoordinate& location, const Vector3& point) {
    return glm::length((_sceneManager->GeoCoordinateToWorld(location) - point) * axes);
  };
  if (fix.MetaInfo.IsEstimatedAccuracy) accuracy.reset();  // ignores the estimate, as the receiver may be more accurate
  if (accuracy && _lastAcceptedFix && _lastAcceptedFix->StableTrackingSince == stableTrackingSince &&
      !_trackingWatch->IsTrackingLost() && !_phoneLocator->IsReceiverLeftBehind()) {
    // How far the scene has been moved since the last accepted fix.
    const double sceneShift = sceneErrorAt(_lastAcceptedFix->UserLocation, _lastAcceptedFix->CameraPosition);
    const double sceneAccuracy = _lastAcceptedFix->Accuracy + sceneShift +
                                 DRIFT_PER_METRE * glm::distance(cameraPosition, _lastAcceptedFix->CameraPosition);
    if (*accuracy > std::max(ALWAYS_ACCEPTED_ACCURACY, sceneAccuracy) &&
        sceneErrorAt(userLocation, cameraPosition) < CONTRADICTION_FACTOR * *accuracy)
      return false;
  }
  _lastAcceptedFix.reset();
  if (accuracy) _lastAcceptedFix = {*accuracy, userLocation, cameraPosition, stableTrackingSince};
  return true;
}

// Does not check if the receiver was left behind, because the scene always follows the receiver in the mode
// ExternalOnly.
GeoCoordinate GnssCorrector::FindUserLocation(const GnssData& fix) const {
  return _phoneLocator->LocatePhoneAtReceiver(fix, _userLocationManager->GetUserRotation());
}

GeoCoordinate GnssCorrector::FindAntennaLocation(const GnssData& fix) const {
  return _phoneLocator->LocateAntenna(fix, _userLocationManager->GetUserRotation());
}

void GnssCorrector::LogCorrectionStart(std::string_view correctionName, const GnssData& fix) const {
  const auto& fixTime = fix.MetaInfo.Gga.FixTime;
  _log->LogInfoFormat(
      "{0} update called at {1:MM/dd/yyyy HH:mm:ss.ff}, data received {2:MM/dd/yyyy HH:mm:ss.ff}, fix time {3}",
      correctionName, CurrentClock().UtcNow(), fix.CreationTimeUtc, fixTime ? DurationText(*fixTime) : "");
}

void GnssCorrector::StoreLastCorrection() {
  _lastPosition = _camera->Position();
  _lastCorrectionAt = CurrentClock().MonotonicSeconds();
}

}  // namespace plom

#include "GnssCorrector.h"

#include "Clock.h"
#include "ExpectGiven.h"
#include "MovementDetector.h"
#include "Scene.h"
#include "SceneExtensions.h"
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
  ExpectGiven(_timeMachine, "timeMachine");
  ExpectGiven(_userLocationManager, "userLocationManager");
  ExpectGiven(_sceneManager, "sceneManager");
  ExpectGiven(_ntpProvider, "ntpProvider");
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
         MovementDetector::IsUserStay(fix, _camera->Position(), *_log, *_ntpProvider, *_timeMachine);
}

bool GnssCorrector::IsSceneSurer(double accuracy, double error) {
  constexpr double EXACT = 0.1;          // metres: such a fix always counts
  constexpr double SHARE_OF_WAY = 0.02;  // by which tracking errs
  constexpr double SURE = 4;             // times its accuracy
  const Vector3 camera = _camera->Position();
  const double steadySince = _tracking->SteadySince();
  const GeoCoordinate origin = _userLocationManager->GetOriginLocation();
  const bool isWayKnown = !_tracking->IsLost() && !_phoneLocator->IsReceiverLeft() &&
                          _surest.SteadySince == steadySince && _surest.Origin == origin;
  const double known = _surest.Accuracy + SHARE_OF_WAY * glm::distance(camera, _surest.Camera);
  if (isWayKnown && accuracy > std::max(EXACT, known) && error < SURE * accuracy) return true;
  _surest = {accuracy, camera, steadySince, origin};
  return false;
}

// Who relies on his receiver alone sees the scene where that is.
GeoCoordinate GnssCorrector::FindUser(const GnssData& fix) const {
  return _phoneLocator->PhoneBesideReceiver(fix, _userLocationManager->GetUserRotation());
}

GeoCoordinate GnssCorrector::FindAntenna(const GnssData& fix) const {
  return _phoneLocator->AntennaNow(fix, _userLocationManager->GetUserRotation());
}

void GnssCorrector::LogStart(std::string_view what, const GnssData& fix) const {
  const auto& fixTime = fix.MetaInfo.Gga.FixTime;
  _log->LogInfoFormat(
      "{0} update called at {1:MM/dd/yyyy HH:mm:ss.ff}, data received {2:MM/dd/yyyy HH:mm:ss.ff}, fix time {3}", what,
      CurrentClock().UtcNow(), fix.CreationTimeUtc, fixTime ? DurationText(*fixTime) : "");
}

void GnssCorrector::NoteCorrection() {
  _lastPosition = _camera->Position();
  _lastSeconds = CurrentClock().MonotonicSeconds();
}

}  // namespace plom

// What the corrections by a receiver's fixes share: when the next one is due, and where the fix has the user.
#pragma once

#include <limits>
#include <optional>

#include "DebugState.h"
#include "GnssData.h"
#include "ILog.h"
#include "INtpProvider.h"
#include "ISceneManager.h"
#include "ITimeMachine.h"
#include "IUserLocationManager.h"
#include "PhoneLocator.h"
#include "TrackingWatch.h"

namespace plom {

class GnssCorrector {
 public:
  GnssCorrector(const GnssCorrector&) = delete;

 protected:
  // Keeps the main camera of this moment. Each argument but the log is an std::invalid_argument when missing.
  GnssCorrector(std::shared_ptr<ITimeMachine> timeMachine, IUserLocationManager* userLocationManager,
                ISceneManager* sceneManager, INtpProvider* ntpProvider, LogPtr log);
  ~GnssCorrector() = default;

  // Seconds since the last correction make it due, and so do 2 m of way where they count. In the hybrid mode only the
  // seconds do, or that the user stands still.
  bool IsDue(const GnssData& fix, float seconds, bool isDistanceThresholdEnabled, PositionCorrectionMode mode) const;
  bool IsUserStay(const GnssData& fix) const;
  // Whether a fix that is due counts, by where it has the user; the next ones are then measured by it. Not under trees
  // or between high houses: the scene still stands where a more exact one has put it, tracking knows the way since, and
  // this one does not clearly contradict the two. The accuracy is in metres, the axes are those that are corrected.
  bool AcceptFix(const GnssData& fix, const GeoCoordinate& user, std::optional<double> accuracy, const Vector3& axes);
  // The phone's place now, as the antenna and the way since the fix tell it.
  GeoCoordinate FindUser(const GnssData& fix) const;
  GeoCoordinate FindAntenna(const GnssData& fix) const;  // its place now
  void LogStart(std::string_view what, const GnssData& fix) const;
  void SetLastCorrection();

  const Ref<IUserLocationManager> _userLocationManager;
  const Ref<ISceneManager> _sceneManager;
  const Ref<SceneObject> _camera;
  const Ref<TrackingWatch> _tracking;
  const LogPtr _log;

 private:
  const std::shared_ptr<ITimeMachine> _timeMachine;
  const Ref<PhoneLocator> _phoneLocator;
  const Ref<INtpProvider> _ntpProvider;
  struct TakenFix {
    double Accuracy;  // metres
    GeoCoordinate User;
    Vector3 Camera;      // there
    double SteadySince;  // tracking, then: monotonic seconds
  };
  std::optional<TakenFix> _taken;                                  // the last one, if it has said how exact it is
  Vector3 _lastPosition{std::numeric_limits<float>::infinity()};   // of the camera
  double _lastSeconds = -std::numeric_limits<double>::infinity();  // monotonic
};

}  // namespace plom

// Base class of the corrections by a receiver's fixes. Decides when the next one is due and which fixes are accurate
// enough.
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
  // Uses the current main camera from now on. Throws std::invalid_argument if an argument other than the log is null.
  GnssCorrector(std::shared_ptr<ITimeMachine> timeMachine, IUserLocationManager* userLocationManager,
                ISceneManager* sceneManager, INtpProvider* ntpProvider, LogPtr log);
  ~GnssCorrector() = default;

  // True if the next correction is due:
  // - Hybrid: after these seconds, or if the user stands still
  // - Always: after these seconds, or after 2 m if isDistanceThresholdEnabled
  // - Stay: the same, but only if the user stands still
  bool IsDue(const GnssData& fix, float seconds, bool isDistanceThresholdEnabled, PositionCorrectionMode mode) const;
  bool IsUserStay(const GnssData& fix) const;
  // Returns false if this fix would make the scene less accurate: the last accepted fix and the path since then are
  // more accurate, this fix is less accurate than 10 cm, and it does not clearly contradict the scene. user: the user's
  // position by this fix. accuracy: in metres, or empty. axes: those that are corrected.
  bool AcceptFix(const GnssData& fix, const GeoCoordinate& user, std::optional<double> accuracy, const Vector3& axes);
  // The phone's current position by this fix, as if the receiver was with the user.
  GeoCoordinate FindUser(const GnssData& fix) const;
  GeoCoordinate FindAntenna(const GnssData& fix) const;  // the antenna's current position by this fix
  void LogStart(std::string_view what, const GnssData& fix) const;
  void SetLastCorrection();

  const Ref<IUserLocationManager> _userLocationManager;
  const Ref<ISceneManager> _sceneManager;
  const Ref<SceneObject> _camera;
  const Ref<TrackingWatch> _trackingWatch;
  const LogPtr _log;

 private:
  const std::shared_ptr<ITimeMachine> _timeMachine;
  const Ref<PhoneLocator> _phoneLocator;
  const Ref<INtpProvider> _ntpProvider;
  struct AcceptedFix {
    double Accuracy;  // metres
    GeoCoordinate User;
    Vector3 Camera;      // position when the fix was accepted
    double SteadySince;  // TrackingWatch::SteadySince() when the fix was accepted
  };
  std::optional<AcceptedFix> _lastAcceptedFix;                    // empty if the last accepted fix had no accuracy
  Vector3 _lastPosition{std::numeric_limits<float>::infinity()};  // of the camera at the last correction
  double _lastCorrectionAt = -std::numeric_limits<double>::infinity();  // monotonic seconds
};

}  // namespace plom

// Base class of the corrections by a receiver's fixes. Decides when the next correction is due, and which fixes are
// accurate enough.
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

  // True if the next correction is due. This depends on the mode:
  // - Hybrid: `seconds` after the last correction, or at once if the user stands still
  // - Always: `seconds` after the last correction, or after 2 m if isDistanceThresholdEnabled
  // - Stay: like Always, but only if the user stands still
  bool IsCorrectionDue(const GnssData& fix, float seconds, bool isDistanceThresholdEnabled,
                       PositionCorrectionMode mode) const;
  bool IsUserStay(const GnssData& fix) const;
  // Returns false if the scene is more accurate than this fix. The scene's error is that of the last accepted fix, plus
  // the drift since then. Always accepts a fix if its accuracy is unknown or better than 10 cm, if it clearly
  // contradicts the scene, or if tracking was interrupted or has jumped since the last accepted fix.
  // userLocation: the user's position by this fix. accuracy: in metres, or empty. axes: the corrected axes.
  bool TryAcceptFix(const GnssData& fix, const GeoCoordinate& userLocation, std::optional<double> accuracy,
                    const Vector3& axes);
  // Returns the phone's current position by this fix. Assumes that the receiver is with the user.
  GeoCoordinate FindUserLocation(const GnssData& fix) const;
  GeoCoordinate FindAntennaLocation(const GnssData& fix) const;  // the antenna's current position by this fix
  void LogCorrectionStart(std::string_view correctionName, const GnssData& fix) const;
  void StoreLastCorrection();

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
    GeoCoordinate UserLocation;
    Vector3 CameraPosition;      // when the fix was accepted
    double StableTrackingSince;  // TrackingWatch::StableTrackingSince() when the fix was accepted
  };
  std::optional<AcceptedFix> _lastAcceptedFix;                    // empty if the last accepted fix had no accuracy
  Vector3 _lastPosition{std::numeric_limits<float>::infinity()};  // of the camera at the last correction
  double _lastCorrectionAt = -std::numeric_limits<double>::infinity();  // monotonic seconds
};

}  // namespace plom

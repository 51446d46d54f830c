// Corrects the scene's heading while the user walks: compares the path of the fixes with the path measured by tracking.
#pragma once

#include <deque>
#include <limits>

#include "DirectionUpdatePath.h"
#include "Event.h"
#include "GnssData.h"
#include "IAntennaOffsetDetector.h"
#include "ILog.h"
#include "INtpProvider.h"
#include "ISceneReferenceFrame.h"
#include "ITimeMachine.h"

namespace plom {

// Call Update() with each fix, then Correct().
class DirectionCorrector {
 public:
  // Uses the current main camera from now on. Throws std::invalid_argument if an argument is null.
  DirectionCorrector(INtpProvider* ntpProvider, std::shared_ptr<ITimeMachine> timeMachine,
                     ISceneReferenceFrame* sceneManager, std::shared_ptr<IAntennaOffsetDetector> antennaOffsetDetector);

  // Raised after the scene was rotated, with the user's new heading in (-360, 360) and the fix passed to Correct().
  Event<double /*azimuthDegrees*/, const GnssData& /*fix*/> DirectionCorrected;

  void Update(const GnssData& gnssData);
  void ResetGnssPath();  // ignores fixes measured before now. Call this if they no longer fit the phone's path
  // Tries to correct the heading if it is time for the next attempt:
  // - `timing` seconds after an attempt that failed
  // - `successTiming` seconds after an attempt that rotated the scene
  // - with isDistanceThresholdEnabled, also when the camera has moved by a metre since the last attempt
  void Correct(const GnssData& gnssData, float timing, float successTiming, bool isDistanceThresholdEnabled,
               DirectionCorrectionMode mode, DirectionCorrectionSeverity severity);

 private:
  struct CorrectionAttempt {
    Vector3 CameraPosition{std::numeric_limits<float>::infinity()};
    double AttemptedAt = -std::numeric_limits<double>::infinity();  // monotonic seconds
    UtcTime Time{std::chrono::sys_days(std::chrono::year(1) / 1 / 1)};
    bool HasRotatedScene = false;
  };

  bool IsAttemptDue(float timing, float successTiming, bool isDistanceThresholdEnabled) const;
  float RotateScene(float angle);  // returns by how many degrees the scene was rotated

  const Ref<INtpProvider> _ntpProvider;
  const std::shared_ptr<ITimeMachine> _timeMachine;
  const Ref<ISceneReferenceFrame> _sceneManager;
  const std::shared_ptr<IAntennaOffsetDetector> _antennaOffsetDetector;
  const Ref<SceneObject> _camera;
  const LogPtr _log;
  std::deque<GnssPathNode> _gnssPath;  // fixes of the last 15 s, oldest first; their Position is not set
  Vector2d _antennaOffset;             // from the phone at heading 0, in metres. If it changes, the path starts again
  UtcTime _pathStartTime{};            // network time; older fixes are ignored
  CorrectionAttempt _lastCorrectionAttempt;
  double _lastTelemetryAt = -std::numeric_limits<double>::infinity();  // monotonic seconds
};

}  // namespace plom

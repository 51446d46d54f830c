// Finds from the user's walk how far the scene is turned against the world, and turns it back.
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

// Hand it every fix with Update, then ask for a correction.
class DirectionCorrector {
 public:
  // Keeps the main camera of this moment. Each argument is an std::invalid_argument when missing.
  DirectionCorrector(INtpProvider* ntpProvider, std::shared_ptr<ITimeMachine> timeMachine,
                     ISceneReferenceFrame* sceneManager, std::shared_ptr<IAntennaOffsetDetector> antennaOffsetDetector);

  // After the scene was turned: the user's bearing, in (-360, 360), and the fix given to Correct.
  Event<double /*azimuthDegrees*/, const GnssData& /*fix*/> DirectionCorrected;

  void Update(const GnssData& gnssData);
  void ForgetPath();  // what was measured until now tells nothing of the phone's
  // Makes an attempt when so many seconds have passed since the last one, or since the last one if that turned the
  // scene; or once the camera has moved by a metre.
  void Correct(const GnssData& gnssData, float timing, float successTiming, bool isDistanceThresholdEnabled,
               DirectionCorrectionMode mode, DirectionCorrectionSeverity severity);

 private:
  // Which attempt was the last, and whether it turned the scene.
  struct Attempt {
    Vector3 CameraPosition{std::numeric_limits<float>::infinity()};
    double Seconds = -std::numeric_limits<double>::infinity();  // monotonic
    UtcTime Time{std::chrono::sys_days(std::chrono::year(1) / 1 / 1)};
    bool HasTurnedScene = false;
  };

  bool IsDue(float timing, float successTiming, bool isDistanceThresholdEnabled) const;
  float TurnScene(float angle);  // degrees by which it has turned

  const Ref<INtpProvider> _ntpProvider;
  const std::shared_ptr<ITimeMachine> _timeMachine;
  const Ref<ISceneReferenceFrame> _sceneManager;
  const std::shared_ptr<IAntennaOffsetDetector> _antennaOffsetDetector;
  const Ref<SceneObject> _camera;
  const LogPtr _log;
  std::deque<GnssPathNode> _gnssPath;  // of the last 15 s, oldest first; without positions
  Vector2d _antenna;                   // where the user wears it
  UtcTime _wayBegins{};                // fixes from before tell nothing
  Attempt _last;
  double _lastReport = -std::numeric_limits<double>::infinity();  // monotonic seconds
};

}  // namespace plom

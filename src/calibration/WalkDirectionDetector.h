// Finds out which way the camera looks while its user walks straight ahead with a receiver: the way on the Earth and
// the way in the scene differ by the angle that is sought.
#pragma once

#include "Component.h"
#include "IGnssManager.h"
#include "LogManager.h"
#include "SceneObject.h"
#include "WalkDirectionState.h"

namespace plom {

using DetectedDirectionEvent = Event<double /*azimuthDegrees*/, const GnssData& /*fix*/>;

class IWalkDirectionDetector {
 public:
  virtual ~IWalkDirectionDetector() = default;
  DetectedDirectionEvent OnDetected;  // again and again while the walk is good enough

  virtual void Start() = 0;
  virtual void Stop() = 0;                                     // and forgets the walk
  virtual double GetBearingAccuracy() const = 0;               // degrees
  virtual void SetBearingErrorLimitDegrees(double limit) = 0;  // for all detectors
  virtual std::string GetStateForDebug() const = 0;
  virtual JsonMap<std::string> GetShortStateInfo() const = 0;
};

class WalkDirectionDetector : public IWalkDirectionDetector {
 public:
  // Its routines run on the host. Each argument is an std::invalid_argument when missing.
  WalkDirectionDetector(IGnssManager* gnssManager, SceneObject* camera, Component* routineHost);
  ~WalkDirectionDetector() override { Stop(); }

  void Start() override;
  void Stop() override;
  double GetBearingAccuracy() const override { return _state.WorstAccuracy(); }
  void SetBearingErrorLimitDegrees(double limit) override { SetSharedBearingErrorLimit(limit); }
  static void SetSharedBearingErrorLimit(double degrees) { _bearingErrorLimit = degrees; }
  static double SharedBearingErrorLimit() { return _bearingErrorLimit; }
  std::string GetStateForDebug() const override;
  JsonMap<std::string> GetShortStateInfo() const override;
  const WalkDirectionState& State() const { return _state; }

 private:
  static Routine Repeat(WalkDirectionDetector* detector, void (WalkDirectionDetector::*action)(), double seconds);
  void Detect();
  bool TakeSamples(const GnssData& fix);
  void LogStateInfo();

  const Ref<IGnssManager> _gnssManager;
  const Ref<SceneObject> _camera;
  const Ref<Component> _routineHost;
  const LogPtr _log;
  inline static double _bearingErrorLimit = WalkDirectionState::BEARING_ERROR_LIMIT;
  WalkDirectionState _state;
  std::vector<RoutineHandle> _running;
};

}  // namespace plom

// Finds the camera's heading while the user walks straight ahead with a receiver. Compares the direction of the
// receiver's path with the direction of the camera's path.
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
  DetectedDirectionEvent OnDetected;  // raised repeatedly while the result is valid

  virtual void Start() = 0;
  virtual void Stop() = 0;                                     // also deletes all samples
  virtual double GetBearingAccuracy() const = 0;               // degrees
  virtual void SetBearingErrorLimitDegrees(double limit) = 0;  // sets the limit for all detectors
  virtual std::string GetStateForDebug() const = 0;
  virtual JsonMap<std::string> GetShortStateInfo() const = 0;
};

class WalkDirectionDetector : public IWalkDirectionDetector {
 public:
  // Runs its routines on routineHost. Throws std::invalid_argument if an argument is null.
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
  static Routine CallRepeatedly(WalkDirectionDetector* detector, void (WalkDirectionDetector::*action)(),
                                double seconds);
  void Detect();
  bool AddSamples(const GnssData& fix);
  void LogStateInfo();

  const Ref<IGnssManager> _gnssManager;
  const Ref<SceneObject> _camera;
  const Ref<Component> _routineHost;
  const LogPtr _log;
  inline static double _bearingErrorLimit = WalkDirectionState::BEARING_ERROR_LIMIT;
  WalkDirectionState _state;
  std::vector<RoutineHandle> _detectionRoutines;
};

}  // namespace plom

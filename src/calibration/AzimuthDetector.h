// One stream of headings from two sources: the straight walk, and the comparison of the last seconds' way with the
// camera's.
#pragma once

#include "DebugState.h"
#include "DirectionCorrector.h"
#include "WalkDirectionDetector.h"

namespace plom {

class AzimuthDetector : public Subscriber {
 public:
  AzimuthDetector(std::shared_ptr<DirectionCorrector> directionCorrector,
                  std::shared_ptr<IWalkDirectionDetector> directionDetector, Component& routineHost,
                  IGnssManager& gnssManager, std::shared_ptr<const DebugState> debugState);
  ~AzimuthDetector() { _correcting.Stop(); }

  DetectedDirectionEvent OnDetected;

  void Start();
  void Stop();
  void StopDirectionCorrector() { _correcting.Stop(); }  // the walk goes on
  void UpdateDebugState(std::shared_ptr<const DebugState> debugState) { _debugState = std::move(debugState); }

  JsonMap<std::string> GetWalkDirectionShortStateInfo() const { return _walkDirectionDetector->GetShortStateInfo(); }
  std::string GetWalkDirectionStateForDebug() const { return _walkDirectionDetector->GetStateForDebug(); }
  double GetWalkDirectionBearingAccuracy() const { return _walkDirectionDetector->GetBearingAccuracy(); }
  void SetWalkDirectionBearingErrorLimitDegrees(double limit) {
    _walkDirectionDetector->SetBearingErrorLimitDegrees(limit);
  }

 private:
  static Routine CorrectDirection(AzimuthDetector* detector);
  void DirectionCorrectorDetect();
  bool IsNew(const GnssData& fix);
  void OnWalkDirectionDetectorDetectedAzimuth(double azimuth, const GnssData& gnssData);
  void OnDirectorCorrectorDetectedAzimuth(double azimuth, const GnssData& gnssData);

  const std::shared_ptr<DirectionCorrector> _directionCorrector;
  const std::shared_ptr<IWalkDirectionDetector> _walkDirectionDetector;
  const Ref<Component> _routineHost;
  const Ref<IGnssManager> _gnssManager;
  const LogPtr _log;
  std::shared_ptr<const DebugState> _debugState;
  RoutineHandle _correcting;
  std::pair<double, double> _lastPlace;  // that the direction corrector was given
};

}  // namespace plom

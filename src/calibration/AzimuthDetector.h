// Reports the camera's heading from two detectors. WalkDirectionDetector needs a straight walk. DirectionCorrector
// compares the last seconds of the receiver's path with those of the camera's path.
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
  ~AzimuthDetector() { _directionCorrectorRoutine.Stop(); }

  DetectedDirectionEvent OnDetected;

  void Start();
  void Stop();
  void StopDirectionCorrector() { _directionCorrectorRoutine.Stop(); }  // the detection by a straight walk continues
  void UpdateDebugState(std::shared_ptr<const DebugState> debugState) { _debugState = std::move(debugState); }

  JsonMap<std::string> GetWalkDirectionShortStateInfo() const { return _walkDirectionDetector->GetShortStateInfo(); }
  std::string GetWalkDirectionStateForDebug() const { return _walkDirectionDetector->GetStateForDebug(); }
  double GetWalkDirectionBearingAccuracy() const { return _walkDirectionDetector->GetBearingAccuracy(); }
  void SetWalkDirectionBearingErrorLimitDegrees(double limit) {
    _walkDirectionDetector->SetBearingErrorLimitDegrees(limit);
  }

 private:
  static Routine RunDirectionCorrector(AzimuthDetector* detector);
  void DirectionCorrectorDetect();
  bool IsNewPosition(const GnssData& fix);
  void OnWalkDirectionDetectorDetectedAzimuth(double azimuth, const GnssData& gnssData);
  void OnDirectorCorrectorDetectedAzimuth(double azimuth, const GnssData& gnssData);

  const std::shared_ptr<DirectionCorrector> _directionCorrector;
  const std::shared_ptr<IWalkDirectionDetector> _walkDirectionDetector;
  const Ref<Component> _routineHost;
  const Ref<IGnssManager> _gnssManager;
  const LogPtr _log;
  std::shared_ptr<const DebugState> _debugState;
  RoutineHandle _directionCorrectorRoutine;
  // latitude and longitude of the fix that DirectionCorrector received last
  std::pair<double, double> _lastFixPosition;
};

}  // namespace plom

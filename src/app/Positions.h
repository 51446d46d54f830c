// Creates the objects that measure the user's position, correct it and rate its accuracy.
#pragma once

#include "AntennaOffsetDetector.h"
#include "IGeoidUndulationDetector.h"
#include "MainScenePart.h"
#include "PositionAccuracyManager.h"
#include "TimeMachine.h"

namespace plom {

class Positions : public MainScenePart {
 public:
  void OnCreated() override;
  void OnFirstFrame() override;

  const std::shared_ptr<AntennaOffsetDetector>& GetAntennaOffsetDetector() const { return _antennaOffsetDetector; }
  const std::shared_ptr<TimeMachine>& GetTimeMachine() const { return _timeMachine; }  // stores the last phone poses
  const std::shared_ptr<IGeoidUndulationDetector>& GetUndulationDetector() const { return _undulationDetector; }

  // These functions apply the user's options for the source of positions, and for the antenna's offset from the phone.
  void GnssModeChanged();
  void UpdateAntennaOffsetDetectorSettings();

  PositionAccuracyManager& Accuracy() const { return *_positionAccuracyManager; }
  void ResumeAccuracyDetection();
  void PauseAccuracyDetection();
  void StopGnssPositionUpdateInStreetViewMode();   // stops rating the accuracy
  void StartGnssPositionUpdateInStreetViewMode();  // resumes rating the accuracy

 private:
  bool IsAccuracyRatingNeeded() const;

  Ref<class NtpProvider> _ntpProvider;
  Ref<GnssManager> _gnssManager;
  Ref<PositionAccuracyManager> _positionAccuracyManager;
  std::shared_ptr<AntennaOffsetDetector> _antennaOffsetDetector;
  std::shared_ptr<UserPositionAndRotationBuffer> _userPositionAndRotationBuffer;
  std::shared_ptr<TimeMachine> _timeMachine;
  std::shared_ptr<IGeoidUndulationDetector> _undulationDetector;
};

}  // namespace plom

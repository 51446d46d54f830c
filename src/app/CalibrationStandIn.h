// Ties the phone's frame to the Earth without asking the user: by the first valid fix and the compass. Stands in for
// the calibration screens.
#pragma once

#include "CalibrationResult.h"
#include "Component.h"
#include "IAntennaOffsetDetector.h"
#include "ITimeMachine.h"

namespace plom {

class CalibrationStandIn : public Component {
 public:
  static constexpr int FIX_TIMEOUT_SECONDS = 7;     // then the company's default place counts
  static constexpr int GROUND_TIMEOUT_SECONDS = 5;  // then the user's height stays what it was

  CalibrationStandIn(std::shared_ptr<const ITimeMachine> timeMachine,
                     std::shared_ptr<const IAntennaOffsetDetector> antennaOffsetDetector);

  Event<const CalibrationResult&> OnCalibrationFinished;

  void OnFirstFrame() override;

 private:
  Routine Calibrate();
  static Routine FindUserHeight();

  const std::shared_ptr<const ITimeMachine> _timeMachine;
  const std::shared_ptr<const IAntennaOffsetDetector> _antennaOffsetDetector;
};

}  // namespace plom

// Ties the phone's frame to the Earth without asking the user: by the first valid fix and the compass. Stands in for the
// calibration screens.
#pragma once

#include "CalibrationResult.h"
#include "Component.h"

namespace plom {

class CalibrationStandIn : public Component {
 public:
  static constexpr int FIX_TIMEOUT_SECONDS = 7;  // then the company's default place counts

  Event<const CalibrationResult&> OnCalibrationFinished;

  void OnFirstFrame() override;

 private:
  Routine Calibrate();
};

}  // namespace plom

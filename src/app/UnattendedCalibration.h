// Calibrates by the first valid fix and the compass, without the user. For scripts and benchmarks that start in the
// scene. Users calibrate on the screens of MobileCalibrationManager.
#pragma once

#include "CalibrationResult.h"
#include "Component.h"

namespace plom {

class UnattendedCalibration : public Component {
 public:
  static constexpr int FIX_TIMEOUT_SECONDS = 7;       // without a valid fix, LocateUser() is used
  static constexpr int GROUND_TIMEOUT_SECONDS = 5;    // if no ground is found, the user's height may be wrong
  static constexpr int COMPASS_TIMEOUT_SECONDS = 5;   // if the compass does not work, the heading may be wrong
  static constexpr int NEXT_FIX_TIMEOUT_SECONDS = 2;  // without a newer fix, one from before TrackedSince() is used

  Event<const CalibrationResult&> OnCalibrationFinished;

  void OnFirstFrame() override;

  // Switches the compass on, waits until it works, and yields its heading in degrees.
  static RoutineOf<float> ReadHeading();

 private:
  Routine Calibrate();
  static Routine WaitForGround();
};

}  // namespace plom

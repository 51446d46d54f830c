// Places the scene by the first valid fix and the compass, and asks nobody: for scripts and benchmarks that begin in
// the scene. Users get the screens of MobileCalibrationManager.
#pragma once

#include "CalibrationResult.h"
#include "Component.h"

namespace plom {

class UnattendedCalibration : public Component {
 public:
  static constexpr int FIX_TIMEOUT_SECONDS = 7;       // then the scene's place counts, or where the company works
  static constexpr int GROUND_TIMEOUT_SECONDS = 5;    // then the user's height stays what it was
  static constexpr int COMPASS_TIMEOUT_SECONDS = 5;   // then the heading is that of a compass that tells nothing
  static constexpr int NEXT_FIX_TIMEOUT_SECONDS = 2;  // then one counts from before he may have turned unseen

  Event<const CalibrationResult&> OnCalibrationFinished;

  void OnFirstFrame() override;

  // Of the compass, once it is awake.
  static RoutineOf<float> ReadHeading();

 private:
  Routine Calibrate();
  static Routine WaitForGround();
};

}  // namespace plom

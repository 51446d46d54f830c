// Builds the whole application into the running scene. The phone, the settings and the localisation table must be
// there.
#pragma once

namespace plom {

struct ApplicationSetup {
  // By the first position and the compass, for scripts and benchmarks; users calibrate on screens of their own.
  bool IsCalibrationUnattended = false;
};

void BuildApplication(const ApplicationSetup& setup = {});

}  // namespace plom

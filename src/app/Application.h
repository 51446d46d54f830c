// Builds the whole application into the running scene. The phone, the settings and the localisation table must be
// there.
#pragma once

#include "Placement.h"

namespace plom {

struct ApplicationSetup {
  // By the first position and the compass, for scripts and benchmarks; users calibrate on screens of their own.
  bool IsCalibrationUnattended = false;
};

void BuildApplication(const ApplicationSetup& setup = {});

// Where the user says that the antenna is, in metres from the phone: x right, y up, z ahead. Receivers on the desk are
// there.
Vector3 AntennaOffset();

}  // namespace plom

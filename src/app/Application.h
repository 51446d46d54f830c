// Creates all objects of the application. Needs CurrentPhone(), the settings and the localised texts.
#pragma once

#include "Placement.h"

namespace plom {

struct ApplicationSetup {
  // Calibrates by the first fix and the compass, without the calibration screens. For scripts and benchmarks.
  bool IsCalibrationUnattended = false;
};

void BuildApplication(const ApplicationSetup& setup = {});

// Returns the antenna's position relative to the phone, as set in the options, in metres: x right, y up, z ahead. The
// simulated receivers put their antenna at this position.
Vector3 AntennaOffset();

}  // namespace plom

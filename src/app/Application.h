// Builds the whole application into the running scene. The phone, the settings and the localisation table must be
// there.
#pragma once

namespace plom {

struct ApplicationSetup {
  bool CalibratesItself = true;  // else the user does it, on the calibration's screens
};

void BuildApplication(const ApplicationSetup& setup = {});

}  // namespace plom

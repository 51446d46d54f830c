// Builds the whole application into the running scene. The phone, the settings and the localisation table must be
// there.
#pragma once

namespace plom {

void BuildApplication();

}  // namespace plom

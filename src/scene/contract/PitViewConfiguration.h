// Where the pit is that the user looks into. Its room writes it; what is drawn on the ground is cut there.
#pragma once

#include "Placement.h"

namespace plom {

struct PitViewConfiguration {
  Vector3 Position{0};  // world; the middle of its rim
  float Diameter = 0;   // metres, as the next
  float Height = 0;     // how deep it is
};

}  // namespace plom

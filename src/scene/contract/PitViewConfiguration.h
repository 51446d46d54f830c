// Where the pit is that the user looks into. Its room writes it; what is drawn on the ground is cut there.
#pragma once

#include "Component.h"
#include "Placement.h"

namespace plom {

struct PitViewConfiguration {
  Vector3 Position{0};  // world; the middle of its rim
  float Diameter = 0;   // metres, as the next; 0: there is no pit
  float Height = 0;     // how deep it is

  bool operator==(const PitViewConfiguration&) const = default;
};

// Holds the one of the scene, for SingletonOf.
class ScenePit : public Component {
 public:
  PitViewConfiguration Configuration;
};

}  // namespace plom

// Position and size of the virtual pit through which the user looks into the ground. Marks on the ground have a gap
// above the pit, except in portal mode, where the pit is visible through the marks.
#pragma once

#include "Component.h"
#include "Placement.h"

namespace plom {

struct PitViewConfiguration {
  Vector3 Position{0};  // centre of the rim, in the world
  float Diameter = 0;   // metres; 0 if there is no pit
  float Height = 0;     // depth in metres

  bool operator==(const PitViewConfiguration&) const = default;
};

// Stores the configuration of the scene's pit. Use SingletonOf<ScenePit>().
class ScenePit : public Component {
 public:
  PitViewConfiguration Configuration;
};

}  // namespace plom

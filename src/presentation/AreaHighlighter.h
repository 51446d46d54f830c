// Draws a thin line along the outline of an area.
#pragma once

#include <vector>

#include "Colour.h"
#include "Component.h"
#include "Placement.h"

namespace plom {

class AreaHighlighter : public Component {
 public:
  // Adds the line to the object. The ring is in the object's local space. If isMap is true, the line keeps the ring's
  // heights, otherwise it follows the terrain.
  void Init(std::vector<Vector3> ring, Colour colour, bool isMap);

 private:
  void MoveLineToGround();

  std::vector<Vector3> _ring;
};

}  // namespace plom

// A thin line round an area, on the ground.
#pragma once

#include <vector>

#include "Colour.h"
#include "Component.h"
#include "Placement.h"

namespace plom {

class AreaHighlighter : public Component {
 public:
  // The ring is local. On the map it stays as it is, in the scene it follows the terrain.
  void Init(std::vector<Vector3> ring, Colour colour, bool isMap);

 private:
  void LayOnGround();

  std::vector<Vector3> _ring;
};

}  // namespace plom

// Arrows on the mark of a line. They show the direction of the line.
#pragma once

#include <functional>

#include "Renderer.h"

namespace plom {

struct DirectionArrowStyle {
  bool ArrowsPointForward = true;  // along the line; false: against it
  Vector3 Scale{1};
  MaterialPtr ArrowMaterial;  // shared by all arrows
  bool IsOnMap = false;       // the arrows are clipped at the edges of the map's window
  float DashLength = 0;       // length of the line's dashes and gaps; 0: solid. Arrows are in the middle of a dash
};

// Replaces the object's arrows by new ones, which are a single child object. There is an arrow every stepMetres along
// the line, or one near the middle of a shorter line. No arrow is placed where isLeftOut returns true.
void PlaceDirectionArrows(SceneObject& object, const std::vector<Vector3>& line, float stepMetres,
                          const DirectionArrowStyle& style,
                          const std::function<bool(const Vector3& position)>& isLeftOut = {});

}  // namespace plom

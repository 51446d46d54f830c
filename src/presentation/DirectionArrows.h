// Arrows on a band that tell which way its line runs.
#pragma once

#include "Renderer.h"

namespace plom {

struct DirectionArrowStyle {
  bool IsForward = true;  // they point along the line
  Vector3 Scale{1};
  MaterialPtr Look;      // shared by all of them
  bool IsOnMap = false;  // see ClippableObject
};

inline constexpr const char* DIRECTION_ARROW = "Arrow";  // their name

// In place of those that the object has: one every so many metres of the line, a shorter one has one in its middle.
void PlaceDirectionArrows(SceneObject& object, const std::vector<Vector3>& line, float stepMetres,
                          const DirectionArrowStyle& style);

}  // namespace plom

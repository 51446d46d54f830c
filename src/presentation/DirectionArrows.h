// Arrows on a band that tell which way its line runs.
#pragma once

#include <functional>

#include "Renderer.h"

namespace plom {

struct DirectionArrowStyle {
  bool IsForward = true;  // they point along the line
  Vector3 Scale{1};
  MaterialPtr Look;      // shared by all of them
  bool IsOnMap = false;  // see ClippableObject
  float DashMetres = 0;  // of a dashed band, whose gaps are as long; its arrows lie in the middle of a dash
};

// In place of those that the object has: one every so many metres of the line, a shorter one has one about its middle.
// All of them are one child. Places that are left out have none.
void PlaceDirectionArrows(SceneObject& object, const std::vector<Vector3>& line, float stepMetres,
                          const DirectionArrowStyle& style,
                          const std::function<bool(const Vector3& place)>& isLeftOut = {});

}  // namespace plom

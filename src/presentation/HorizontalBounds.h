// How far away things stand, seen from above.
#pragma once

#include "SceneObject.h"

namespace plom {

// Around the corners of a line or an area, or at the place of anything else, in the root's space.
Bounds HorizontalBounds(const SceneObject& object, const SceneObject& root);
// 0 above and below the box.
float HorizontalDistance(const Vector3& point, const Bounds& box);

}  // namespace plom

// Calculates horizontal distances, which ignore the height.
#pragma once

#include "SceneObject.h"

namespace plom {

// Returns the box round the vertices of a line or an area, in the root's local space. For any other object the box is
// only its position.
Bounds HorizontalBounds(const SceneObject& object, const SceneObject& root);
// Returns the horizontal distance in metres; 0 for points inside, above and below the box.
float HorizontalDistance(const Vector3& point, const Bounds& box);

}  // namespace plom

/*
 * Finds the box round an object's vertices in another object's space, and measures how far a point
 * is from such a box in the horizontal plane.
 */
#include "HorizontalBounds.h"

#include "VertexRenderer.h"

namespace plom {

Bounds HorizontalBounds(const SceneObject& object, const SceneObject& root) {
  const Matrix4 objectToRoot = glm::inverse(root.LocalToWorld()) * object.LocalToWorld();
  const auto* renderer = object.Get<VertexRenderer>();
  if (!renderer || renderer->Vertices().empty()) return {Vector3(objectToRoot[3]), Vector3(objectToRoot[3])};
  Bounds box{renderer->Vertices().front(), renderer->Vertices().front()};
  for (const Vector3& vertex : renderer->Vertices()) box.Include(vertex);
  return box.Transformed(objectToRoot);
}

float HorizontalDistance(const Vector3& point, const Bounds& box) {
  // The clamped point is the nearest one in the box. With x and z from 0 to 2, the point (5, 9, 6)
  // has offsets 3 and 4, so the distance is 5.
  const Vector3 offset = point - glm::clamp(point, box.Minimum, box.Maximum);
  return std::hypot(offset.x, offset.z);
}

}  // namespace plom

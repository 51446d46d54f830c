#include "HorizontalBounds.h"

#include "VertexRenderer.h"

namespace plom {

Bounds HorizontalBounds(const SceneObject& object, const SceneObject& root) {
  const Matrix4 toRoot = glm::inverse(root.LocalToWorld()) * object.LocalToWorld();
  const auto* shape = object.Get<VertexRenderer>();
  if (!shape || shape->Vertices().empty()) return {Vector3(toRoot[3]), Vector3(toRoot[3])};
  Bounds box{shape->Vertices().front(), shape->Vertices().front()};
  for (const Vector3& vertex : shape->Vertices()) box.Include(vertex);
  return box.Transformed(toRoot);
}

float HorizontalDistance(const Vector3& point, const Bounds& box) {
  const Vector3 away = point - glm::clamp(point, box.Minimum, box.Maximum);
  return std::hypot(away.x, away.z);
}

}  // namespace plom

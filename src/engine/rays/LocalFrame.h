// Transforms world points to the local space of a scene object. It is exact even far from the origin.
#pragma once

#include "SceneObject.h"

namespace plom {

class LocalFrame {
 public:
  explicit LocalFrame(const SceneObject& object);

  // If true, a scale of 0 makes the transform impossible, and the functions below must not be used.
  bool HasZeroScale() const { return _hasZeroScale; }
  Vector3 Point(const Vector3& world) const { return Vector3(_worldToLocal * (glm::dvec3(world) - _position)); }
  Vector3 Direction(const Vector3& world) const { return Vector3(_worldToLocal * glm::dvec3(world)); }
  // Transforms a normal to the world. It has length 1 and stays perpendicular to the surface, whatever the scale.
  Vector3 NormalToWorld(const Vector3& local) const {
    return Vector3(glm::normalize(glm::transpose(_worldToLocal) * glm::dvec3(local)));
  }

 private:
  glm::dvec3 _position;
  glm::dmat3 _worldToLocal{1};
  bool _hasZeroScale;
};

}  // namespace plom

// Leads world points into the space of a scene object, exact also far from the origin.
#pragma once

#include "SceneObject.h"

namespace plom {

class LocalFrame {
 public:
  explicit LocalFrame(const SceneObject& object);

  // A scale of 0 leaves no way back into the object's space.
  bool HasZeroScale() const { return _isFlat; }
  Vector3 Point(const Vector3& world) const { return Vector3(_toLocal * (glm::dvec3(world) - _position)); }
  Vector3 Direction(const Vector3& world) const { return Vector3(_toLocal * glm::dvec3(world)); }
  // Back to the world, at a right angle to the surface whatever the scale; length 1.
  Vector3 NormalToWorld(const Vector3& local) const {
    return Vector3(glm::normalize(glm::transpose(_toLocal) * glm::dvec3(local)));
  }

 private:
  glm::dvec3 _position;
  glm::dmat3 _toLocal{1};
  bool _isFlat;
};

}  // namespace plom

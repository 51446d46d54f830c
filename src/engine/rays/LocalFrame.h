// Transforms world points to the local space of a scene object. The results are exact even far from the origin.
#pragma once

#include "SceneObject.h"

namespace plom {

class LocalFrame {
 public:
  explicit LocalFrame(const SceneObject& object);

  // True if a scale of 0 makes the transform impossible. In this case, the functions below must not be used.
  bool HasZeroScale() const { return _hasZeroScale; }
  Vector3 PointToLocal(const Vector3& worldPoint) const {
    return Vector3(_worldToLocal * (glm::dvec3(worldPoint) - _objectPosition));
  }
  Vector3 DirectionToLocal(const Vector3& worldDirection) const {
    return Vector3(_worldToLocal * glm::dvec3(worldDirection));
  }
  // Transforms a normal to the world. The result has length 1 and is perpendicular to the surface, whatever the scale.
  Vector3 NormalToWorld(const Vector3& localNormal) const {
    return Vector3(glm::normalize(glm::transpose(_worldToLocal) * glm::dvec3(localNormal)));
  }

 private:
  glm::dvec3 _objectPosition;
  glm::dmat3 _worldToLocal{1};
  bool _hasZeroScale;
};

}  // namespace plom

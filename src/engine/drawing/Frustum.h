// The space that a camera sees, bounded by six planes.
#pragma once

#include <array>

#include "Placement.h"

namespace plom {

class Frustum {
 public:
  explicit Frustum(const Matrix4& viewProjection);
  // Returns true if the box is at least partly inside the frustum, and also for a few boxes just outside.
  bool Touches(const Bounds& bounds) const {
    const Vector3 centre = bounds.Centre(), halfSize = bounds.Size() / 2.0f;
    for (const Vector4& plane : _planes) {
      const Vector3 normal(plane);
      if (glm::dot(normal, centre) + plane.w + glm::dot(glm::abs(normal), halfSize) < 0) return false;
    }
    return true;
  }

 private:
  std::array<Vector4, 6> _planes;  // their normals point inwards
};

}  // namespace plom

// The space that a camera sees.
#pragma once

#include <array>

#include "Placement.h"

namespace plom {

class Frustum {
 public:
  explicit Frustum(const Matrix4& viewProjection);
  // True for every box that reaches into it, and for a few that only come close.
  bool Touches(const Bounds& bounds) const {
    const Vector3 centre = bounds.Centre(), half = bounds.Size() / 2.0f;
    for (const Vector4& side : _sides) {
      const Vector3 normal(side);
      if (glm::dot(normal, centre) + side.w + glm::dot(glm::abs(normal), half) < 0) return false;
    }
    return true;
  }

 private:
  std::array<Vector4, 6> _sides;  // pointing inwards
};

}  // namespace plom

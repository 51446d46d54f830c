// The space that a camera sees.
#pragma once

#include <array>

#include "Placement.h"

namespace plom {

class Frustum {
 public:
  explicit Frustum(const Matrix4& viewProjection);
  // True for every box that reaches into it, and for a few that only come close.
  bool Touches(const Bounds& bounds) const;

 private:
  std::array<Vector4, 6> _sides;  // pointing inwards
};

}  // namespace plom

#include "Frustum.h"

namespace plom {

Frustum::Frustum(const Matrix4& viewProjection) {
  const Matrix4 rows = glm::transpose(viewProjection);
  for (int axis = 0; axis < 3; ++axis) {
    _sides[static_cast<std::size_t>(axis) * 2] = rows[3] + rows[axis];
    _sides[static_cast<std::size_t>(axis) * 2 + 1] = rows[3] - rows[axis];
  }
}

bool Frustum::Touches(const Bounds& bounds) const {
  const Vector3 centre = bounds.Centre(), half = bounds.Size() / 2.0f;
  for (const Vector4& side : _sides) {
    const Vector3 normal(side);
    if (glm::dot(normal, centre) + side.w + glm::dot(glm::abs(normal), half) < 0) return false;
  }
  return true;
}

}  // namespace plom

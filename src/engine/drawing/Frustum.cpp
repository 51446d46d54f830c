#include "Frustum.h"

namespace plom {

Frustum::Frustum(const Matrix4& viewProjection) {
  const Matrix4 rows = glm::transpose(viewProjection);
  for (int axis = 0; axis < 3; ++axis) {
    _planes[static_cast<std::size_t>(axis) * 2] = rows[3] + rows[axis];
    _planes[static_cast<std::size_t>(axis) * 2 + 1] = rows[3] - rows[axis];
  }
}

}  // namespace plom

/*
 * Takes the planes from the clip-space limits -w <= x, y, z <= w, after transposing GLM's
 * column-major matrix to get its rows.
 */
#include "Frustum.h"

namespace plom {

Frustum::Frustum(const Matrix4& viewProjection) {
  const Matrix4 matrixRows = glm::transpose(viewProjection);
  for (int axis = 0; axis < 3; ++axis) {
    _planes[static_cast<std::size_t>(axis) * 2] = matrixRows[3] + matrixRows[axis];
    _planes[static_cast<std::size_t>(axis) * 2 + 1] = matrixRows[3] - matrixRows[axis];
  }
}

}  // namespace plom

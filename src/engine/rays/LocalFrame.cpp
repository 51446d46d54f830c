#include "LocalFrame.h"

namespace plom {

LocalFrame::LocalFrame(const SceneObject& object) : _position(Vector3(object.LocalToWorld()[3])) {
  constexpr double FLATTEST = 1e-7;  // what rounding leaves of a flattened volume
  const glm::dmat3 toWorld(object.LocalToWorld());
  const double upright = glm::length(toWorld[0]) * glm::length(toWorld[1]) * glm::length(toWorld[2]);
  _isFlat = !(std::abs(glm::determinant(toWorld)) > FLATTEST * upright);
  if (!_isFlat) _toLocal = glm::inverse(toWorld);
}

}  // namespace plom

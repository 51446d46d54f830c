#include "LocalFrame.h"

namespace plom {

LocalFrame::LocalFrame(const SceneObject& object) : _position(Vector3(object.LocalToWorld()[3])) {
  constexpr double MIN_VOLUME_RATIO = 1e-7;  // rounding errors can give a flat object this part of its box's volume
  const glm::dmat3 toWorld(object.LocalToWorld());
  const double boxVolume = glm::length(toWorld[0]) * glm::length(toWorld[1]) * glm::length(toWorld[2]);
  _hasZeroScale = !(std::abs(glm::determinant(toWorld)) > MIN_VOLUME_RATIO * boxVolume);
  if (!_hasZeroScale) _worldToLocal = glm::inverse(toWorld);
}

}  // namespace plom

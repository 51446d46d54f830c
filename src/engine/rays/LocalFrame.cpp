#include "LocalFrame.h"

namespace plom {

LocalFrame::LocalFrame(const SceneObject& object) : _position(Vector3(object.LocalToWorld()[3])) {
  constexpr double MIN_VOLUME_RATIO = 1e-7;  // flat objects may have up to this ratio because of rounding errors
  const glm::dmat3 localToWorld(object.LocalToWorld());
  const double boxVolume = glm::length(localToWorld[0]) * glm::length(localToWorld[1]) * glm::length(localToWorld[2]);
  _hasZeroScale = !(std::abs(glm::determinant(localToWorld)) > MIN_VOLUME_RATIO * boxVolume);
  if (!_hasZeroScale) _worldToLocal = glm::inverse(localToWorld);
}

}  // namespace plom

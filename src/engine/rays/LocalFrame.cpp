#include "LocalFrame.h"

namespace plom {

LocalFrame::LocalFrame(const SceneObject& object) : _objectPosition(Vector3(object.LocalToWorld()[3])) {
  // A cube in local space becomes a parallelepiped in the world. The object is flat if the volume of this shape is
  // nearly 0, compared with a box whose edges have the same lengths. Because of rounding errors, the volume is seldom
  // exactly 0.
  constexpr double MIN_VOLUME_RATIO = 1e-7;
  const glm::dmat3 localToWorld(object.LocalToWorld());
  const double boxVolume = glm::length(localToWorld[0]) * glm::length(localToWorld[1]) * glm::length(localToWorld[2]);
  _hasZeroScale = !(std::abs(glm::determinant(localToWorld)) > MIN_VOLUME_RATIO * boxVolume);
  if (!_hasZeroScale) _worldToLocal = glm::inverse(localToWorld);
}

}  // namespace plom

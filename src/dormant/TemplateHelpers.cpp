/*
 * Recomputes a distance or a scale in every frame, so nobody has to tell these components that the
 * other objects have changed.
 */
#include "TemplateHelpers.h"

#include <stdexcept>

#include "SceneObject.h"

namespace plom {

void DistanceMeasurer::OnEveryFrame() {
  if (From && To) Distance = glm::distance(From->Position(), To->Position());
}

void FixedScale::OnEveryFrame() {
  // With an expected scale of 1 and a parent scaled by 2, this is 0.5 and cancels the parent's
  // scale.
  const Vector3 compensatingScale = ExpectedScale / ParentTransform->LocalScale();
  Vector3 objectScale = Object().LocalScale();
  switch (FixedScaleForAxis) {
    case Axis::None: objectScale = compensatingScale; break;
    case Axis::X: objectScale.x = compensatingScale.x; break;
    case Axis::Y: objectScale.y = compensatingScale.y; break;
    case Axis::Z: objectScale.z = compensatingScale.z; break;
    default: throw std::out_of_range("FixedScaleForAxis names no axis.");
  }
  Object().SetLocalScale(objectScale);
}

}  // namespace plom

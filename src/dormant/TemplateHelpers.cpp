#include "TemplateHelpers.h"

#include <stdexcept>

#include "SceneObject.h"

namespace plom {

void DistanceMeasurer::OnEveryFrame() {
  if (From && To) Distance = glm::distance(From->Position(), To->Position());
}

void FixedScale::OnEveryFrame() {
  const Vector3 compensatingScale = ExpectedScale / ParentTransform->LocalScale();
  Vector3 scale = Object().LocalScale();
  switch (FixedScaleForAxis) {
    case Axis::None: scale = compensatingScale; break;
    case Axis::X: scale.x = compensatingScale.x; break;
    case Axis::Y: scale.y = compensatingScale.y; break;
    case Axis::Z: scale.z = compensatingScale.z; break;
    default: throw std::out_of_range("FixedScaleForAxis names no axis.");
  }
  Object().SetLocalScale(scale);
}

}  // namespace plom

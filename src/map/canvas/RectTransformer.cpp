#include "RectTransformer.h"

#include "SceneExtensions.h"

namespace plom {

int RectTransformer::Follow(const TransformGesture& gesture, Pose& target) const {
  int parts = 0;
  if (gesture.ActiveKinds & TRANSFORM_SCALING) {
    target.Scale *= gesture.DeltaScale;
    parts |= SCALE;
  }
  if (gesture.ActiveKinds & TRANSFORM_ROTATION) {
    target.Rotation = AngleAxis(gesture.DeltaRotationDegrees, FORWARD) * target.Rotation;
    parts |= ROTATION;
  }
  if (gesture.ActiveKinds & TRANSFORM_TRANSLATION) {
    const Vector3 moved = UpdatePositionToRotatedAxis(*RotationTransform, MovedBy(gesture) * Sensitive);
    target.Position += moved / ScalingTransform->LocalScale().x;
    parts |= POSITION;
  }
  return parts;
}

}  // namespace plom

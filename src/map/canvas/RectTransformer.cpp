#include "RectTransformer.h"

namespace plom {

// Where on the map a point of the view lies, which is given from the view's middle.
Vector3 RectTransformer::OnMap(const Pose& pose, const Vector3& point) const {
  return glm::inverse(pose.Rotation) * point / ScaleOf(pose) - pose.Position;
}

int RectTransformer::ApplyGesture(const TransformGesture& gesture, Pose& target) const {
  const Pose before = target;
  int parts = 0;
  if (gesture.ActiveKinds & TRANSFORM_SCALING) {
    target.Scale *= gesture.DeltaScale;
    parts |= SCALE;
  }
  if (gesture.ActiveKinds & TRANSFORM_ROTATION) {
    target.Rotation = AngleAxis(gesture.DeltaRotationDegrees, FORWARD) * target.Rotation;
    parts |= ROTATION;
  }
  if (parts != 0 && !RotatesAboutCentre) {
    const Vector3 fingers = FromMiddle(gesture.PreviousCentrePixels);
    target.Position += OnMap(target, fingers) - OnMap(before, fingers);
    parts |= POSITION;
  }
  if (gesture.ActiveKinds & TRANSFORM_TRANSLATION && !(RotatesAboutCentre && IsPinched())) {
    target.Position += glm::inverse(target.Rotation) * MovedBy(gesture) * Sensitive / ScaleOf(target);
    parts |= POSITION;
  }
  return parts;
}

}  // namespace plom

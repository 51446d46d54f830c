#include "RectTransformer.h"

namespace plom {

// Converts a point of the view, relative to the view's centre, to a point on the map.
Vector3 RectTransformer::ViewToMap(const Pose& pose, const Vector3& point) const {
  return glm::inverse(pose.Rotation) * point / ScaleWithinLimits(pose) - pose.Position;
}

int RectTransformer::ApplyGesture(const TransformGesture& gesture, Pose& target) const {
  const Pose poseBefore = target;
  int changedParts = 0;
  if (gesture.ActiveKinds & TRANSFORM_SCALING) {
    target.Scale *= gesture.DeltaScale;
    changedParts |= SCALE;
  }
  if (gesture.ActiveKinds & TRANSFORM_ROTATION) {
    target.Rotation = AngleAxis(gesture.DeltaRotationDegrees, FORWARD) * target.Rotation;
    changedParts |= ROTATION;
  }
  if (changedParts != 0 && !RotatesAboutCentre) {
    const Vector3 previousFingerCentre = OffsetFromZoomCentre(gesture.PreviousCentrePixels);
    target.Position += ViewToMap(target, previousFingerCentre) - ViewToMap(poseBefore, previousFingerCentre);
    changedParts |= POSITION;
  }
  if (gesture.ActiveKinds & TRANSFORM_TRANSLATION && !(RotatesAboutCentre && IsPinchGesture())) {
    target.Position +=
        glm::inverse(target.Rotation) * GestureTranslation(gesture) * Sensitive / ScaleWithinLimits(target);
    changedParts |= POSITION;
  }
  return changedParts;
}

}  // namespace plom

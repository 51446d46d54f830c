/*
 * Turns one step of a gesture into a change of the target pose. Zoom and rotation come first,
 * because both shifts of the position that follow are computed with the new rotation and scale.
 */
#include "RectTransformer.h"

namespace plom {

// Converts a point of the view, relative to the view's centre, to a point on the map.
Vector3 RectTransformer::ViewPointToMap(const Pose& pose, const Vector3& point) const {
  // Inverts view = rotation * (map + position) * scale. Without rotation, at scale 2 and position
  // 10, view point 40 is map point 10.
  return glm::inverse(pose.Rotation) * point / ScaleWithinLimits(pose) - pose.Position;
}

int RectTransformer::ApplyGesture(const TransformGesture& gesture, Pose& target) const {
  const Pose previousTarget = target;
  int changedPoseParts = 0;
  if (gesture.ActiveKinds & TRANSFORM_SCALING) {
    target.Scale *= gesture.DeltaScale;
    changedPoseParts |= SCALE;
  }
  if (gesture.ActiveKinds & TRANSFORM_ROTATION) {
    target.Rotation = AngleAxis(gesture.DeltaRotationDegrees, FORWARD) * target.Rotation;
    changedPoseParts |= ROTATION;
  }
  if (changedPoseParts != 0 && !RotatesAboutCentre) {
    const Vector3 previousFingerCentre = OffsetFromZoomCentre(gesture.PreviousCentrePixels);
    // Zooming from 1 to 2 about view point 100 changes the position by 50 - 100 = -50, which keeps
    // that point in place.
    target.Position +=
        ViewPointToMap(target, previousFingerCentre) - ViewPointToMap(previousTarget, previousFingerCentre);
    changedPoseParts |= POSITION;
  }
  if (gesture.ActiveKinds & TRANSFORM_TRANSLATION && !(RotatesAboutCentre && IsPinchGesture())) {
    target.Position +=
        glm::inverse(target.Rotation) * GestureTranslation(gesture) * Sensitive / ScaleWithinLimits(target);
    changedPoseParts |= POSITION;
  }
  return changedPoseParts;
}

}  // namespace plom

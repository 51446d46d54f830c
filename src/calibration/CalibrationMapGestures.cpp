#include "CalibrationMapGestures.h"

#include "Clock.h"

namespace plom {

float WorldDirectionCalibrationMapTransformer::Rotate(const Vector2& oldScreenPos, const Vector2& newScreenPos) {
  constexpr float PIVOT_DISTANCE = 200;  // canvas units from the start of the drag down to the pivot
  const Vector2 pivot = oldScreenPos - Vector2(0, PIVOT_DISTANCE), newDirection = pivot - newScreenPos,
                oldDirection = pivot - oldScreenPos;
  return glm::degrees(std::atan2(newDirection.y, newDirection.x) - std::atan2(oldDirection.y, oldDirection.x));
}

int WorldDirectionCalibrationMapTransformer::ApplyGesture(const TransformGesture& gesture, Pose& target) const {
  int changedPoseParts = 0;
  if (gesture.ActiveKinds & TRANSFORM_SCALING) {
    target.Scale *= gesture.DeltaScale;
    changedPoseParts |= SCALE;
  }
  if (gesture.ActiveKinds & TRANSFORM_TRANSLATION && !IsPinchGesture()) {
    const Vector2 movement(GestureTranslation(gesture)), position(target.Position);
    target.Rotation = AngleAxis(Rotate(position, position + movement) * Sensitive, FORWARD) * target.Rotation;
    target.Position.y += movement.y * Sensitive / ScalingTransform->LocalScale().x;
    changedPoseParts |= ROTATION | POSITION;
  }
  return changedPoseParts;
}

void CalibrationMapTransformController::OnEnabled() {
  Object().Get<TransformGesture>()->TransformCompleted.AddListener(
      this, &CalibrationMapTransformController::StartRestoringScale);
  EnableTouches(true);
}

// Restores the zoom at once, because RestoreScale() stops when the map is hidden.
void CalibrationMapTransformController::OnDisabled() {
  Object().Get<TransformGesture>()->TransformCompleted.RemoveListener(
      this, &CalibrationMapTransformController::StartRestoringScale);
  if (ScalingTransform) ScalingTransform->SetLocalScale(RegularScale);
}

void CalibrationMapTransformController::EnableTouches(bool isEnabled) const {
  Object().Get<Graphic>()->IsHittable = isEnabled;
  Object().Get<TransformGesture>()->SetEnabled(isEnabled);
}

void CalibrationMapTransformController::StartRestoringScale() {
  constexpr float TOLERANCE = 0.0005f;
  const Vector3 scaleDifference = glm::abs(ScalingTransform->LocalScale() - RegularScale);
  if (scaleDifference.x > TOLERANCE || scaleDifference.y > TOLERANCE) StartRoutine(RestoreScale());
}

Routine CalibrationMapTransformController::RestoreScale() {
  EnableTouches(false);
  const Vector3 startScale = ScalingTransform->LocalScale();
  const double startedAt = CurrentClock().FrameStartedAt();
  float progress = 0;
  while (progress < 1) {
    co_yield NextFrame{};
    progress = std::min(static_cast<float>(CurrentClock().FrameStartedAt() - startedAt) / SCALE_RESTORE_SECONDS, 1.0f);
    ScalingTransform->SetLocalScale(glm::mix(startScale, RegularScale, progress));
  }
  ScalingTransform->SetLocalScale(RegularScale);
  EnableTouches(true);
}

}  // namespace plom

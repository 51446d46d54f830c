#include "CalibrationMapGestures.h"

#include "Clock.h"

namespace plom {

float WorldDirectionCalibrationMapTransformer::Rotate(const Vector2& oldScreenPos, const Vector2& newScreenPos) {
  constexpr float PIVOT_BELOW = 200;  // canvas units from the start of the drag down to the rotation's centre
  const Vector2 pivot = oldScreenPos - Vector2(0, PIVOT_BELOW), now = pivot - newScreenPos,
                before = pivot - oldScreenPos;
  return glm::degrees(std::atan2(now.y, now.x) - std::atan2(before.y, before.x));
}

int WorldDirectionCalibrationMapTransformer::ApplyGesture(const TransformGesture& gesture, Pose& target) const {
  int parts = 0;
  if (gesture.ActiveKinds & TRANSFORM_SCALING) {
    target.Scale *= gesture.DeltaScale;
    parts |= SCALE;
  }
  if (gesture.ActiveKinds & TRANSFORM_TRANSLATION && !IsPinched()) {
    const Vector2 moved(GestureTranslation(gesture)), position(target.Position);
    target.Rotation = AngleAxis(Rotate(position, position + moved) * Sensitive, FORWARD) * target.Rotation;
    target.Position.y += moved.y * Sensitive / ScalingTransform->LocalScale().x;
    parts |= ROTATION | POSITION;
  }
  return parts;
}

void CalibrationMapTransformController::OnEnabled() {
  Object().Get<TransformGesture>()->TransformCompleted.AddListener(
      this, &CalibrationMapTransformController::TransformCompleted);
  EnableTouches(true);
}

// If the map is hidden while RestoreScale() runs, restores the zoom at once.
void CalibrationMapTransformController::OnDisabled() {
  Object().Get<TransformGesture>()->TransformCompleted.RemoveListener(
      this, &CalibrationMapTransformController::TransformCompleted);
  if (ScalingTransform) ScalingTransform->SetLocalScale(RegularScale);
}

void CalibrationMapTransformController::EnableTouches(bool isEnabled) const {
  Object().Get<Graphic>()->IsHittable = isEnabled;
  Object().Get<TransformGesture>()->SetEnabled(isEnabled);
}

void CalibrationMapTransformController::TransformCompleted() {
  constexpr float TOLERANCE = 0.0005f;
  const Vector3 difference = glm::abs(ScalingTransform->LocalScale() - RegularScale);
  if (difference.x > TOLERANCE || difference.y > TOLERANCE) StartRoutine(RestoreScale());
}

Routine CalibrationMapTransformController::RestoreScale() {
  EnableTouches(false);
  const Vector3 start = ScalingTransform->LocalScale();
  const double startSeconds = CurrentClock().FrameSeconds();
  float progress = 0;
  while (progress < 1) {
    co_yield NextFrame{};
    progress = std::min(static_cast<float>(CurrentClock().FrameSeconds() - startSeconds) / SPRING_SECONDS, 1.0f);
    ScalingTransform->SetLocalScale(glm::mix(start, RegularScale, progress));
  }
  ScalingTransform->SetLocalScale(RegularScale);
  EnableTouches(true);
}

}  // namespace plom

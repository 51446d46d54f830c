#include "CalibrationMapGestures.h"

#include "Clock.h"

namespace plom {

float WorldDirectionCalibrationMapTransformer::Rotate(const Vector2& oldScreenPos, const Vector2& newScreenPos) {
  constexpr float PIVOT_BELOW = 200;  // canvas units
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
    const Vector2 moved(MovedBy(gesture)), place(target.Position);
    target.Rotation = AngleAxis(Rotate(place, place + moved) * Sensitive, FORWARD) * target.Rotation;
    target.Position.y += moved.y * Sensitive / ScalingTransform->LocalScale().x;
    parts |= ROTATION | POSITION;
  }
  return parts;
}

void CalibrationMapTransformController::OnEnabled() {
  Object().Get<TransformGesture>()->TransformCompleted.AddListener(
      this, &CalibrationMapTransformController::TransformCompleted);
  TakeTouches(true);
}

// What it was hidden in the middle of, has ended.
void CalibrationMapTransformController::OnDisabled() {
  Object().Get<TransformGesture>()->TransformCompleted.RemoveListener(
      this, &CalibrationMapTransformController::TransformCompleted);
  if (ScalingTransform) ScalingTransform->SetLocalScale(RegularScale);
}

void CalibrationMapTransformController::TakeTouches(bool areTaken) const {
  Object().Get<Graphic>()->IsHittable = areTaken;
  Object().Get<TransformGesture>()->SetEnabled(areTaken);
}

void CalibrationMapTransformController::TransformCompleted() {
  constexpr float SAME = 0.0005f;
  const Vector3 off = glm::abs(ScalingTransform->LocalScale() - RegularScale);
  if (off.x > SAME || off.y > SAME) StartRoutine(RestoreScale());
}

Routine CalibrationMapTransformController::RestoreScale() {
  TakeTouches(false);
  const Vector3 start = ScalingTransform->LocalScale();
  const double startSeconds = CurrentClock().FrameSeconds();
  float share = 0;
  while (share < 1) {
    co_yield NextFrame{};
    share = std::min(static_cast<float>(CurrentClock().FrameSeconds() - startSeconds) / SPRING_SECONDS, 1.0f);
    ScalingTransform->SetLocalScale(glm::mix(start, RegularScale, share));
  }
  ScalingTransform->SetLocalScale(RegularScale);
  TakeTouches(true);
}

}  // namespace plom

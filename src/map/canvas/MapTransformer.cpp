/*
 * Moves, turns and scales the map as a gesture demands, either at once or smoothly. A gesture
 * changes _targetPose and marks the changed parts. With EnableSmoothing, ContinueSmoothMovement()
 * then brings the transforms closer to that target step by step. The state is Manual while a
 * gesture controls the map, Automatic while the map glides on after it, and Idle at rest.
 * _poseAfterLastStep reveals whether other code has moved the map between two steps.
 */
#include "MapTransformer.h"

#include "Canvas.h"
#include "Clock.h"
#include "TouchHandling.h"

namespace plom {
namespace {

constexpr float REMAINING_PATH_AFTER_SECOND = 1e-5f;
constexpr float SAME_VALUE_TOLERANCE = 1e-5f;

// Returns the target. For coordinates that other code has changed since the last step, returns the current values.
Vector3 MergeOutsideChanges(const Vector3& target, const Vector3& current, const Vector3& afterLastStep) {
  // Each coordinate is chosen separately: if x and y are (10, 5) in the target, (4, 2) after the
  // last step and (4, 3) now, the result is (10, 3).
  return glm::mix(target, current, glm::greaterThan(glm::abs(current - afterLastStep), Vector3(SAME_VALUE_TOLERANCE)));
}

float DegreesBetween(const Quaternion& a, const Quaternion& b) {
  // A quaternion and its negative are the same rotation, hence abs(). Rounding can make the
  // product slightly larger than 1, for which acos() would return NaN, hence min().
  return glm::degrees(2 * std::acos(std::min(std::abs(glm::dot(a, b)), 1.0f)));
}

}  // namespace

void MapTransformer::OnEnabled() {
  _gesture = Object().Get<TransformGesture>();
  if (_gesture) _gesture->StateChanged.AddListener(this, &MapTransformer::HandleGestureState);
  TouchFrameFinished().AddListener(this, &MapTransformer::ContinueSmoothMovement);
  StopMoving();
}

void MapTransformer::OnDisabled() {
  if (_gesture) _gesture->StateChanged.RemoveListener(this, &MapTransformer::HandleGestureState);
  TouchFrameFinished().RemoveListener(this, &MapTransformer::ContinueSmoothMovement);
  StopMoving();
}

void MapTransformer::HandleGestureState(GestureState newState, GestureState previousState) {
  switch (newState) {
    // A new touch catches a gliding map, because StartManualMovement() makes the current pose the
    // target.
    case GestureState::Possible: _isPinchGesture = false; return StartManualMovement();
    case GestureState::Changed: return FollowGesture();
    case GestureState::Ended:
    case GestureState::Cancelled: return StartAutomaticMovement();
    case GestureState::Idle:
    case GestureState::Failed:
      // The touch ended before it changed anything, so no parts are marked and
      // StartAutomaticMovement() goes straight to Idle.
      if (previousState == GestureState::Possible) StartAutomaticMovement();
      return;
    case GestureState::Began: return;
  }
}

MapTransformer::Pose MapTransformer::CurrentPose() const {
  return {TranslationTransform->LocalPosition(), RotationTransform->LocalRotation(), ScalingTransform->LocalScale()};
}

void MapTransformer::StartManualMovement() {
  _state = TransformerState::Manual;
  _targetPose = _poseAfterLastStep = CurrentPose();
  _changedPoseParts = 0;
}

float MapTransformer::CanvasUnitsPerPixel() const {
  const Canvas* canvas = CanvasOf(Object());
  // With a scale factor of 2, a drag of 10 pixels is 5 canvas units.
  return canvas ? 1 / canvas->ScaleFactor() : 1;
}

Vector3 MapTransformer::GestureTranslation(const TransformGesture& gesture) const {
  return Vector3(gesture.DeltaPixels * CanvasUnitsPerPixel(), 0);
}

Vector3 MapTransformer::OffsetFromZoomCentre(const Vector2& pixel) const {
  return Vector3((pixel - Vector2(ScalingTransform->Position())) * CanvasUnitsPerPixel(), 0);
}

float MapTransformer::ScaleWithinLimits(const Pose& pose) const {
  // SetScale() ignores a scale that is not allowed, so the current scale is what the map would
  // keep in that case.
  return IsScaleAllowed(pose.Scale) ? pose.Scale.x : ScalingTransform->LocalScale().x;
}

void MapTransformer::FollowGesture() {
  if (_state != TransformerState::Manual) StartManualMovement();
  // Stays true when the second finger is lifted, until the next gesture reaches Possible.
  _isPinchGesture |= _gesture->Pointers().size() > 1;
  _changedPoseParts |= ApplyGesture(*_gesture, _targetPose);
  if (EnableSmoothing) return;
  ApplyTargetPose(_changedPoseParts);
  _changedPoseParts = 0;
}

void MapTransformer::ApplyTargetPose(int parts) {
  if (parts & SCALE) SetScale(_targetPose.Scale);
  if (parts & ROTATION) RotationTransform->SetLocalRotation(_targetPose.Rotation);
  if (parts & POSITION) TranslationTransform->SetLocalPosition(_targetPose.Position);
}

void MapTransformer::SetScale(const Vector3& scale) {
  if (IsScaleAllowed(scale)) ScalingTransform->SetLocalScale(scale);
}

void MapTransformer::StartAutomaticMovement() {
  _state = TransformerState::Automatic;
  if (!EnableSmoothing || _changedPoseParts == 0) StopMoving();
}

void MapTransformer::StopMoving() {
  // If a glide is cut short, for example by OnDisabled(), the map jumps to its target. In the
  // Manual state it stays where it is.
  if (_state == TransformerState::Automatic && EnableSmoothing) ApplyTargetPose(_changedPoseParts);
  _state = TransformerState::Idle;
  _changedPoseParts = 0;
}

void MapTransformer::ContinueSmoothMovement() {
  if (_state == TransformerState::Idle || !EnableSmoothing) return;
  // This share of the path is left after one second, whatever the frame rate. With SmoothingFactor
  // 1 it is 0.00001: a frame of 1/60 s leaves 0.00001^(1/60) = 0.825 and so covers 17.5% of the
  // path, and two such frames leave 0.681, the same as one of 1/30 s. A larger factor makes the
  // map slower, and at a share of 1 it would not move at all.
  const float remainingPathAfterSecond = std::clamp(SmoothingFactor * REMAINING_PATH_AFTER_SECOND, 0.0f, 1.0f);
  const float shareOfRemainingPath =
      1 - std::pow(remainingPathAfterSecond, static_cast<float>(CurrentClock().FrameDelta()));
  if (AllowChangingFromOutside) {
    const Pose currentPose = CurrentPose();
    if (_changedPoseParts & SCALE)
      _targetPose.Scale = MergeOutsideChanges(_targetPose.Scale, currentPose.Scale, _poseAfterLastStep.Scale);
    if (_changedPoseParts & POSITION)
      _targetPose.Position =
          MergeOutsideChanges(_targetPose.Position, currentPose.Position, _poseAfterLastStep.Position);
    if (_changedPoseParts & ROTATION &&
        DegreesBetween(currentPose.Rotation, _poseAfterLastStep.Rotation) > RotationThreshold)
      _targetPose.Rotation = currentPose.Rotation;
  }
  const bool isMoving = MoveTowards(_targetPose, shareOfRemainingPath);
  // In the Manual state the movement goes on even when the target is reached, because the gesture
  // can still change the target.
  if (_state == TransformerState::Automatic && !isMoving) StopMoving();
}

// Moves the map a step towards the target. Returns false when the map is close enough to the target.
bool MapTransformer::MoveTowards(const Pose& target, float shareOfRemainingPath) {
  bool isMoving = false;
  if (_changedPoseParts & SCALE) {
    SetScale(glm::mix(ScalingTransform->LocalScale(), target.Scale, shareOfRemainingPath));
    // SetScale() would refuse a target scale that is not allowed, so the distance to it might
    // never shrink. Without the first condition, the glide might then never end.
    isMoving |=
        IsScaleAllowed(target.Scale) && glm::distance(target.Scale, ScalingTransform->LocalScale()) > ScaleThreshold;
  }
  if (_changedPoseParts & ROTATION) {
    RotationTransform->SetLocalRotation(
        glm::slerp(RotationTransform->LocalRotation(), target.Rotation, shareOfRemainingPath));
    isMoving |= DegreesBetween(target.Rotation, RotationTransform->LocalRotation()) > RotationThreshold;
  }
  if (_changedPoseParts & POSITION) {
    TranslationTransform->SetLocalPosition(
        glm::mix(TranslationTransform->LocalPosition(), target.Position, shareOfRemainingPath));
    isMoving |= glm::distance(target.Position, TranslationTransform->LocalPosition()) > PositionThreshold;
  }
  // Must follow all three changes. Otherwise the next step would mistake this one for a change
  // from outside and give up the target.
  _poseAfterLastStep = CurrentPose();
  return isMoving;
}

}  // namespace plom

#include "MapTransformer.h"

#include "Canvas.h"
#include "Clock.h"
#include "TouchHandling.h"

namespace plom {
namespace {

constexpr float SMOOTHING_UNIT = 1e-5f;
constexpr float SAME = 1e-5f;

// What others have changed since the last step becomes the target, axis by axis.
Vector3 WithOutsideChanges(const Vector3& target, const Vector3& current, const Vector3& last) {
  return glm::mix(target, current, glm::greaterThan(glm::abs(current - last), Vector3(SAME)));
}

float DegreesBetween(const Quaternion& a, const Quaternion& b) {
  return glm::degrees(2 * std::acos(std::min(std::abs(glm::dot(a, b)), 1.0f)));
}

}  // namespace

void MapTransformer::OnEnabled() {
  _gesture = Object().Get<TransformGesture>();
  if (_gesture) _gesture->StateChanged.AddListener(this, &MapTransformer::GestureChanged);
  TouchFrameFinished().AddListener(this, &MapTransformer::Glide);
  BeginIdle();
}

void MapTransformer::OnDisabled() {
  if (_gesture) _gesture->StateChanged.RemoveListener(this, &MapTransformer::GestureChanged);
  TouchFrameFinished().RemoveListener(this, &MapTransformer::Glide);
  BeginIdle();
}

void MapTransformer::GestureChanged(GestureState now, GestureState before) {
  switch (now) {
    case GestureState::Possible: _isPinched = false; return BeginManual();
    case GestureState::Changed: return FollowFingers();
    case GestureState::Ended:
    case GestureState::Cancelled: return BeginAutomatic();
    case GestureState::Idle:
    case GestureState::Failed:
      if (before == GestureState::Possible) BeginAutomatic();
      return;
    case GestureState::Began: return;
  }
}

MapTransformer::Pose MapTransformer::Current() const {
  return {TranslationTransform->LocalPosition(), RotationTransform->LocalRotation(), ScalingTransform->LocalScale()};
}

void MapTransformer::BeginManual() {
  _state = TransformerState::Manual;
  _target = _last = Current();
  _parts = 0;
}

float MapTransformer::UnitsPerPixel() const {
  const Canvas* canvas = CanvasOf(Object());
  return canvas ? 1 / canvas->ScaleFactor() : 1;
}

Vector3 MapTransformer::MovedBy(const TransformGesture& gesture) const {
  return Vector3(gesture.DeltaPixels * UnitsPerPixel(), 0);
}

Vector3 MapTransformer::FromMiddle(const Vector2& pixel) const {
  return Vector3((pixel - Vector2(ScalingTransform->Position())) * UnitsPerPixel(), 0);
}

float MapTransformer::ScaleOf(const Pose& pose) const {
  return IsAllowed(pose.Scale) ? pose.Scale.x : ScalingTransform->LocalScale().x;
}

void MapTransformer::FollowFingers() {
  if (_state != TransformerState::Manual) BeginManual();
  _isPinched |= _gesture->Pointers().size() > 1;
  _parts |= ApplyGesture(*_gesture, _target);
  if (EnableSmoothing) return;
  Apply(_parts);
  _parts = 0;
}

void MapTransformer::Apply(int parts) {
  if (parts & SCALE) SetScale(_target.Scale);
  if (parts & ROTATION) RotationTransform->SetLocalRotation(_target.Rotation);
  if (parts & POSITION) TranslationTransform->SetLocalPosition(_target.Position);
}

void MapTransformer::SetScale(const Vector3& scale) {
  if (IsAllowed(scale)) ScalingTransform->SetLocalScale(scale);
}

void MapTransformer::BeginAutomatic() {
  _state = TransformerState::Automatic;
  if (!EnableSmoothing || _parts == 0) BeginIdle();
}

void MapTransformer::BeginIdle() {
  if (_state == TransformerState::Automatic && EnableSmoothing) Apply(_parts);
  _state = TransformerState::Idle;
  _parts = 0;
}

void MapTransformer::Glide() {
  if (_state == TransformerState::Idle || !EnableSmoothing) return;
  const float left = std::clamp(SmoothingFactor * SMOOTHING_UNIT, 0.0f, 1.0f);
  const float share = 1 - std::pow(left, static_cast<float>(CurrentClock().FrameDelta()));
  if (AllowChangingFromOutside) {
    const Pose now = Current();
    if (_parts & SCALE) _target.Scale = WithOutsideChanges(_target.Scale, now.Scale, _last.Scale);
    if (_parts & POSITION) _target.Position = WithOutsideChanges(_target.Position, now.Position, _last.Position);
    if (_parts & ROTATION && DegreesBetween(now.Rotation, _last.Rotation) > RotationThreshold)
      _target.Rotation = now.Rotation;
  }
  const bool isMoving = GlideTo(_target, share);
  if (_state == TransformerState::Automatic && !isMoving) BeginIdle();
}

// False once everything is near enough.
bool MapTransformer::GlideTo(const Pose& target, float share) {
  bool isMoving = false;
  if (_parts & SCALE) {
    SetScale(glm::mix(ScalingTransform->LocalScale(), target.Scale, share));
    isMoving |= IsAllowed(target.Scale) && glm::distance(target.Scale, ScalingTransform->LocalScale()) > ScaleThreshold;
  }
  if (_parts & ROTATION) {
    RotationTransform->SetLocalRotation(glm::slerp(RotationTransform->LocalRotation(), target.Rotation, share));
    isMoving |= DegreesBetween(target.Rotation, RotationTransform->LocalRotation()) > RotationThreshold;
  }
  if (_parts & POSITION) {
    TranslationTransform->SetLocalPosition(glm::mix(TranslationTransform->LocalPosition(), target.Position, share));
    isMoving |= glm::distance(target.Position, TranslationTransform->LocalPosition()) > PositionThreshold;
  }
  _last = Current();
  return isMoving;
}

}  // namespace plom

#include "TransformGesture.h"

#include <numbers>

namespace plom {

void TransformGesture::Remember() {
  _before.clear();
  for (const PointerEvent& finger : Fingers()) _before.push_back(finger.Position);
}

void TransformGesture::OnPressed(const PointerEvent&) { Remember(); }

// From the places at the last event to those of now.
void TransformGesture::Measure() {
  const std::vector<PointerEvent>& fingers = Fingers();
  const auto count = static_cast<float>(fingers.size());
  Vector2 before(0), now(0);
  for (std::size_t i = 0; i < fingers.size(); ++i) {
    before += _before[i] / count;
    now += fingers[i].Position / count;
  }
  float radians = 0, reachBefore = 0, reachNow = 0;
  for (std::size_t i = 0; i < fingers.size() && fingers.size() > 1; ++i) {
    const Vector2 a = _before[i] - before, b = fingers[i].Position - now;
    radians += std::atan2(a.x * b.y - a.y * b.x, glm::dot(a, b)) / count;
    reachBefore += glm::length(a);
    reachNow += glm::length(b);
  }
  const bool canScale = reachBefore > 1 && reachNow > 1;  // not with fingers in one place
  DeltaPixels = Kinds & TRANSFORM_TRANSLATION ? now - before : Vector2(0);
  DeltaRotationDegrees = Kinds & TRANSFORM_ROTATION ? radians * 180 / std::numbers::pi_v<float> : 0;
  DeltaScale = Kinds & TRANSFORM_SCALING && canScale ? reachNow / reachBefore : 1;
  PreviousCentrePixels = before;
  CentrePixels = now;
  ActiveKinds = (DeltaPixels != Vector2(0) ? TRANSFORM_TRANSLATION : 0) |
                (DeltaRotationDegrees != 0 ? TRANSFORM_ROTATION : 0) | (DeltaScale != 1 ? TRANSFORM_SCALING : 0);
}

bool TransformGesture::IsFarEnough() const {
  constexpr float MINIMUM_DEGREES = 3, MINIMUM_STRETCH = 0.03f;
  return glm::length(DeltaPixels) >= MinimumMillimetres * PixelsPerMillimetre() ||
         std::abs(DeltaRotationDegrees) >= MINIMUM_DEGREES || std::abs(DeltaScale - 1) >= MINIMUM_STRETCH;
}

void TransformGesture::OnMoved() {
  const auto count = static_cast<int>(Fingers().size());
  if (count < MinimumFingers || (MaximumFingers > 0 && count > MaximumFingers)) return Remember();
  Measure();
  if (State() == GestureState::Possible && ActiveKinds != 0 && !(IsFarEnough() && MayBegin())) return;
  Remember();
  if (ActiveKinds == 0) return;
  if (State() == GestureState::Possible) {
    SetState(GestureState::Began);
    if (!IsRecognised()) return;  // a listener has cancelled it
    TransformStarted.Invoke();
    if (!IsRecognised()) return TransformCompleted.Invoke();
  }
  SetState(GestureState::Changed);
  if (IsRecognised()) Transformed.Invoke();
}

void TransformGesture::OnReleased(const PointerEvent&) {
  Remember();
  if (!Fingers().empty() || !IsRecognised()) return;
  SetState(GestureState::Ended);
  TransformCompleted.Invoke();
}

// Between Began and Changed it is the raiser of TransformStarted who tells.
void TransformGesture::OnCancelled() {
  if (PreviousState() == GestureState::Changed) TransformCompleted.Invoke();
}

void TransformGesture::CopyTo(Component& copy, const CopyMap& map) const {
  Gesture::CopyTo(copy, map);
  auto& transform = static_cast<TransformGesture&>(copy);
  transform.Kinds = Kinds;
  transform.MinimumFingers = MinimumFingers;
  transform.MaximumFingers = MaximumFingers;
  transform.MinimumMillimetres = MinimumMillimetres;
}

}  // namespace plom

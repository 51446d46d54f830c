#include "Recognisers.h"

#include <numbers>

#include "Clock.h"

namespace plom {
namespace {

double Now() { return CurrentClock().FrameSeconds(); }

constexpr float DEGREES = 180 / std::numbers::pi_v<float>;

}  // namespace

void PointerGesture::OnPressed(const PointerEvent& finger) {
  _last = finger;
  Pressed.Invoke(finger);
}

void PointerGesture::OnMoved() {
  for (const PointerEvent& finger : std::vector(Fingers())) {
    _last = finger;
    if (finger.Position != finger.Previous) Moved.Invoke(finger);
  }
}

void PointerGesture::OnReleased(const PointerEvent& finger) { Released.Invoke(finger); }
void PointerGesture::OnCancelled() { Released.Invoke(_last); }

void TapGesture::OnPressed(const PointerEvent& finger) {
  _start = finger.Position;
  _pressedAt = Now();
  if (Fingers().size() > 1) SetState(GestureState::Failed);
}

void TapGesture::OnMoved() {
  if (!Fingers().empty() && glm::distance(Fingers().front().Position, _start) > MaximumPixels) SetState(GestureState::Failed);
}

void TapGesture::OnReleased(const PointerEvent& finger) {
  const bool isTap = State() == GestureState::Possible && Now() - _pressedAt <= MaximumSeconds &&
                     glm::distance(finger.Position, _start) <= MaximumPixels;
  if (!isTap) return;
  _count = _pressedAt - _lastTapAt <= MaximumSeconds ? _count + 1 : 1;
  _lastTapAt = Now();
  if (_count < RequiredTaps) return;
  SetState(GestureState::Ended);
  Tapped.Invoke(finger, _count);
}

void LongPressGesture::OnPressed(const PointerEvent& finger) {
  _start = finger.Position;
  _pressedAt = Now();
}

void LongPressGesture::OnMoved() {
  const bool hasLeft = Fingers().size() != 1 || glm::distance(Fingers().front().Position, _start) > MaximumPixels;
  if (State() == GestureState::Possible && hasLeft) SetState(GestureState::Failed);
}

void LongPressGesture::OnTick() {
  if (State() != GestureState::Possible || Now() - _pressedAt < Seconds) return;
  SetState(GestureState::Began);
  LongPressed.Invoke(PointerEvent(Fingers().front()));
}

void FlickGesture::OnPressed(const PointerEvent& finger) {
  _way.clear();
  _way.push_back({Now(), finger.Position});
}

void FlickGesture::OnTick() {
  if (!Fingers().empty()) _way.push_back({Now(), Fingers().front().Position});
}

void FlickGesture::OnReleased(const PointerEvent& finger) {
  if (!Fingers().empty() || State() != GestureState::Possible) return;
  _way.push_back({Now(), finger.Position});
  const double since = Now() - MaximumSeconds;
  const auto start = std::find_if(_way.begin(), _way.end(), [&](const Place& place) { return place.Seconds >= since; });
  const Vector2 way = finger.Position - start->Pixels;
  const bool isHorizontal = std::abs(way.x) > std::abs(way.y);
  const bool fits = Allowed == Direction::Any || (Allowed == Direction::Horizontal) == isHorizontal;
  if (glm::length(way) < MinimumPixels || !fits) return;
  SetState(GestureState::Ended);
  Flicked.Invoke(way, Now() - start->Seconds);
}

void TransformGesture::Remember() {
  _before.clear();
  for (const PointerEvent& finger : Fingers()) _before.push_back({finger.Finger, finger.Position});
}

void TransformGesture::OnPressed(const PointerEvent&) {
  if (State() == GestureState::Possible) {
    _way = Vector2(0);
    _turn = 0;
    _stretch = 1;
  }
  Remember();
}

void TransformGesture::OnMoved() {
  const auto count = static_cast<int>(Fingers().size());
  if (count < MinimumFingers || (MaximumFingers > 0 && count > MaximumFingers) || count != static_cast<int>(_before.size())) return;
  Vector2 before(0), now(0);
  for (int i = 0; i < count; ++i) {
    before += _before[i].Pixels / static_cast<float>(count);
    now += Fingers()[i].Position / static_cast<float>(count);
  }
  float turn = 0, reachBefore = 0, reachNow = 0;
  for (int i = 0; i < count && count > 1; ++i) {
    const Vector2 a = _before[i].Pixels - before, b = Fingers()[i].Position - now;
    turn += std::atan2(a.x * b.y - a.y * b.x, glm::dot(a, b)) * DEGREES / static_cast<float>(count);
    reachBefore += glm::length(a);
    reachNow += glm::length(b);
  }
  Remember();
  DeltaPixels = Kinds & TRANSFORM_TRANSLATION ? now - before : Vector2(0);
  DeltaRotationDegrees = Kinds & TRANSFORM_ROTATION ? turn : 0;
  DeltaScale = Kinds & TRANSFORM_SCALING && reachBefore > 1 ? reachNow / reachBefore : 1;
  PreviousCentrePixels = before;
  CentrePixels = now;
  ActiveKinds = (DeltaPixels != Vector2(0) ? TRANSFORM_TRANSLATION : 0) | (DeltaRotationDegrees != 0 ? TRANSFORM_ROTATION : 0) |
                (DeltaScale != 1 ? TRANSFORM_SCALING : 0);
  if (ActiveKinds == 0) return;

  if (State() == GestureState::Possible) {
    _way += DeltaPixels;
    _turn += DeltaRotationDegrees;
    _stretch *= DeltaScale;
    constexpr float MINIMUM_DEGREES = 3, MINIMUM_STRETCH = 0.03f;
    const bool hasBegun = glm::length(_way) >= MinimumPixels || std::abs(_turn) >= MINIMUM_DEGREES ||
                          std::abs(_stretch - 1) >= MINIMUM_STRETCH;
    if (!hasBegun) return;
    SetState(GestureState::Began);
    TransformStarted.Invoke();
  } else {
    SetState(GestureState::Changed);
  }
  Transformed.Invoke();
}

void TransformGesture::OnReleased(const PointerEvent&) {
  Remember();
  if (Fingers().empty()) Complete();
}

void TransformGesture::OnCancelled() { Complete(); }

void TransformGesture::Complete() {
  if (IsRecognised()) TransformCompleted.Invoke();
}

}  // namespace plom

#include "TapGesture.h"

#include "Clock.h"

namespace plom {

void TapGesture::OnPressed(const PointerEvent& finger) {
  _start = finger.Position;
  _target = finger.Hit.Target;
  _pressedAt = CurrentClock().FrameSeconds();
  if (Fingers().size() > 1) SetState(GestureState::Failed);
}

bool TapGesture::IsNear(const Vector2& place, const Vector2& other) const {
  return glm::distance(place, other) <= MaximumMillimetres * PixelsPerMillimetre();
}

void TapGesture::OnMoved() {
  if (!IsNear(Fingers().front().Position, _start)) SetState(GestureState::Failed);
}

void TapGesture::OnReleased(const PointerEvent& finger) {
  if (State() != GestureState::Possible) return;
  const bool isNext = _pressedAt - _lastTapAt <= MaximumSeconds && IsNear(_start, _lastTap);
  const int count = _count = isNext ? _count + 1 : 1;
  _lastTap = _start;
  _lastTapAt = CurrentClock().FrameSeconds();
  if (count < RequiredTaps) return;
  SetState(GestureState::Ended);
  Tapped.Invoke(finger, count);
}

void TapGesture::CopyTo(Component& copy, const CopyMap& map) const {
  Gesture::CopyTo(copy, map);
  auto& tap = static_cast<TapGesture&>(copy);
  tap.RequiredTaps = RequiredTaps;
  tap.MaximumSeconds = MaximumSeconds;
  tap.MaximumMillimetres = MaximumMillimetres;
}

}  // namespace plom

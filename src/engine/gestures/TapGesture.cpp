#include "TapGesture.h"

#include "Clock.h"

namespace plom {

void TapGesture::OnPressed(const PointerEvent& finger) {
  _start = finger.Position;
  _target = finger.Hit.Target;
  _pressedAt = CurrentClock().FrameSeconds();
  if (Fingers().size() > 1) SetState(GestureState::Failed);
}

void TapGesture::OnMoved() {
  if (glm::distance(Fingers().front().Position, _start) > MaximumPixels) SetState(GestureState::Failed);
}

void TapGesture::OnReleased(const PointerEvent& finger) {
  const double now = CurrentClock().FrameSeconds();
  if (State() != GestureState::Possible || now - _pressedAt > MaximumSeconds) return;
  const bool isNext = _pressedAt - _lastTapAt <= MaximumSeconds && glm::distance(_start, _lastTap) <= MaximumPixels;
  const int count = _count = isNext ? _count + 1 : 1;
  _lastTap = _start;
  _lastTapAt = now;
  if (count < RequiredTaps) return;
  SetState(GestureState::Ended);
  Tapped.Invoke(finger, count);
}

void TapGesture::CopyTo(Component& copy, const CopyMap& map) const {
  Gesture::CopyTo(copy, map);
  auto& tap = static_cast<TapGesture&>(copy);
  tap.RequiredTaps = RequiredTaps;
  tap.MaximumSeconds = MaximumSeconds;
  tap.MaximumPixels = MaximumPixels;
}

}  // namespace plom

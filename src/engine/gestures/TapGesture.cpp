#include "TapGesture.h"

#include "Clock.h"

namespace plom {

void TapGesture::OnPressed(const PointerEvent& pointer) {
  _startPosition = pointer.Position;
  _pressedObject = pointer.Hit.Target;
  _pressSeconds = CurrentClock().FrameSeconds();
  if (Pointers().size() > 1) SetState(GestureState::Failed);
}

bool TapGesture::IsNear(const Vector2& a, const Vector2& b) const {
  return glm::distance(a, b) <= MaximumMillimetres * PixelsPerMillimetre();
}

void TapGesture::OnMoved() {
  if (!IsNear(Pointers().front().Position, _startPosition)) SetState(GestureState::Failed);
}

void TapGesture::OnReleased(const PointerEvent& pointer) {
  if (State() != GestureState::Possible) return;
  const bool continuesSeries =
      _pressSeconds - _lastTapSeconds <= MaximumSeconds && IsNear(_startPosition, _lastTapPosition);
  const int count = _tapCount = continuesSeries ? _tapCount + 1 : 1;
  _lastTapPosition = _startPosition;
  _lastTapSeconds = CurrentClock().FrameSeconds();
  if (count < RequiredTaps) return;
  SetState(GestureState::Ended);
  Tapped.Invoke(pointer, count);
}

void TapGesture::CopyTo(Component& copy, const CopyMap& map) const {
  Gesture::CopyTo(copy, map);
  auto& tap = static_cast<TapGesture&>(copy);
  tap.RequiredTaps = RequiredTaps;
  tap.MaximumSeconds = MaximumSeconds;
  tap.MaximumMillimetres = MaximumMillimetres;
}

}  // namespace plom

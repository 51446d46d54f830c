#include "TapGesture.h"

#include "Clock.h"

namespace plom {

void TapGesture::OnPressed(const PointerEvent& pointer) {
  _pressPosition = pointer.Position;
  _pressedObject = pointer.Hit.HitObject;
  _pressedAt = CurrentClock().FrameStartedAt();
  if (Pointers().size() > 1) SetState(GestureState::Failed);
}

bool TapGesture::IsWithinTolerance(const Vector2& a, const Vector2& b) const {
  return glm::distance(a, b) <= MoveToleranceMillimetres * PixelsPerMillimetre();
}

void TapGesture::OnMoved() {
  if (!IsWithinTolerance(Pointers().front().Position, _pressPosition)) SetState(GestureState::Failed);
}

void TapGesture::OnReleased(const PointerEvent& pointer) {
  if (State() != GestureState::Possible) return;
  const bool continuesTapSeries =
      _pressedAt - _lastTapAt <= MaximumSecondsBetweenTaps && IsWithinTolerance(_pressPosition, _lastTapPosition);
  const int tapCount = _tapCount = continuesTapSeries ? _tapCount + 1 : 1;
  _lastTapPosition = _pressPosition;
  _lastTapAt = CurrentClock().FrameStartedAt();
  if (tapCount < RequiredTaps) return;
  SetState(GestureState::Ended);
  Tapped.Invoke(pointer, tapCount);
}

void TapGesture::CopyTo(Component& copy, const CopyMap& map) const {
  Gesture::CopyTo(copy, map);
  auto& gestureCopy = static_cast<TapGesture&>(copy);
  gestureCopy.RequiredTaps = RequiredTaps;
  gestureCopy.MaximumSecondsBetweenTaps = MaximumSecondsBetweenTaps;
  gestureCopy.MoveToleranceMillimetres = MoveToleranceMillimetres;
}

}  // namespace plom

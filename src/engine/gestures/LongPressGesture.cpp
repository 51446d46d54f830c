/*
 * Measures the time and distance since the press. OnMoved runs before OnTick in each frame, so a
 * pointer that has moved too far fails before its time is checked. A second pointer also makes the
 * gesture fail.
 */
#include "LongPressGesture.h"

#include "Clock.h"

namespace plom {

void LongPressGesture::OnPressed(const PointerEvent& pointer) {
  _pressPosition = pointer.Position;
  _pressedAt = CurrentClock().FrameStartedAt();
}

void LongPressGesture::OnMoved() {
  const bool hasFailed = Pointers().size() != 1 || glm::distance(Pointers().front().Position, _pressPosition) >
                                                       MoveToleranceMillimetres * PixelsPerMillimetre();
  if (State() == GestureState::Possible && hasFailed) SetState(GestureState::Failed);
}

void LongPressGesture::OnTick() {
  if (State() != GestureState::Possible || CurrentClock().FrameStartedAt() - _pressedAt < RequiredSeconds) return;
  // A copy, because a listener of StateChanged may cancel the gesture, which clears Pointers().
  const PointerEvent pointer = Pointers().front();
  SetState(GestureState::Began);
  if (IsRecognised()) LongPressed.Invoke(pointer);  // a listener of StateChanged may have cancelled the gesture
}

void LongPressGesture::CopyTo(Component& copy, const CopyMap& map) const {
  Gesture::CopyTo(copy, map);
  auto& gestureCopy = static_cast<LongPressGesture&>(copy);
  gestureCopy.RequiredSeconds = RequiredSeconds;
  gestureCopy.MoveToleranceMillimetres = MoveToleranceMillimetres;
}

}  // namespace plom

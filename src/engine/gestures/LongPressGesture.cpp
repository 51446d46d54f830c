#include "LongPressGesture.h"

#include "Clock.h"

namespace plom {

void LongPressGesture::OnPressed(const PointerEvent& finger) {
  _start = finger.Position;
  _pressedAt = CurrentClock().FrameSeconds();
}

void LongPressGesture::OnMoved() {
  const bool hasLeft = Fingers().size() != 1 ||
                       glm::distance(Fingers().front().Position, _start) > MaximumMillimetres * PixelsPerMillimetre();
  if (State() == GestureState::Possible && hasLeft) SetState(GestureState::Failed);
}

void LongPressGesture::OnTick() {
  if (State() != GestureState::Possible || CurrentClock().FrameSeconds() - _pressedAt < Seconds) return;
  const PointerEvent finger = Fingers().front();
  SetState(GestureState::Began);
  if (IsRecognised()) LongPressed.Invoke(finger);  // unless a listener to the state has cancelled it
}

void LongPressGesture::CopyTo(Component& copy, const CopyMap& map) const {
  Gesture::CopyTo(copy, map);
  auto& press = static_cast<LongPressGesture&>(copy);
  press.Seconds = Seconds;
  press.MaximumMillimetres = MaximumMillimetres;
}

}  // namespace plom

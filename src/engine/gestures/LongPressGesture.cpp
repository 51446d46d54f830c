#include "LongPressGesture.h"

#include "Clock.h"

namespace plom {

void LongPressGesture::OnPressed(const PointerEvent& pointer) {
  _startPosition = pointer.Position;
  _pressSeconds = CurrentClock().FrameSeconds();
}

void LongPressGesture::OnMoved() {
  const bool hasFailed = Pointers().size() != 1 || glm::distance(Pointers().front().Position, _startPosition) >
                                                       MaximumMillimetres * PixelsPerMillimetre();
  if (State() == GestureState::Possible && hasFailed) SetState(GestureState::Failed);
}

void LongPressGesture::OnTick() {
  if (State() != GestureState::Possible || CurrentClock().FrameSeconds() - _pressSeconds < Seconds) return;
  const PointerEvent pointer = Pointers().front();
  SetState(GestureState::Began);
  if (IsRecognised()) LongPressed.Invoke(pointer);  // a listener of StateChanged may have cancelled the gesture
}

void LongPressGesture::CopyTo(Component& copy, const CopyMap& map) const {
  Gesture::CopyTo(copy, map);
  auto& press = static_cast<LongPressGesture&>(copy);
  press.Seconds = Seconds;
  press.MaximumMillimetres = MaximumMillimetres;
}

}  // namespace plom

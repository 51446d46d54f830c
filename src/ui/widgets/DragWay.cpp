#include "DragWay.h"

#include "Clock.h"

namespace plom {

void DragWay::Begin(const PointerEvent& finger) {
  _presses[finger.Finger] = {finger.Position, finger.Position, CurrentClock().FrameSeconds()};
}

Vector2 DragWay::Follow(const PointerEvent& finger) {
  constexpr double TAP_SECONDS = 0.3;
  Press& press = _presses[finger.Finger];
  const bool isNear = glm::distance(finger.Position, press.Start) <= SAME_PLACE * PixelsPerMillimetre();
  if (isNear && press.Told == press.Start && CurrentClock().FrameSeconds() < press.Since + TAP_SECONDS)
    return Vector2(0);
  return finger.Position - std::exchange(press.Told, finger.Position);
}

}  // namespace plom

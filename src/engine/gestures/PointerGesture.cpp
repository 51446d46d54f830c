#include "PointerGesture.h"

#include "Clock.h"

namespace plom {

void PointerGesture::OnPressed(const PointerEvent& finger) {
  _known.push_back({finger, CurrentClock().FrameSeconds()});
  Pressed.Invoke(finger);
}

// Longer than a tap takes, each hair's breadth is meant.
bool PointerGesture::MayBeTap(const Known& known, const Vector2& place) {
  constexpr double TAP_SECONDS = 0.2;
  return !known.HasMoved && CurrentClock().FrameSeconds() < known.PressedAt + TAP_SECONDS &&
         glm::distance(place, known.Told.Position) <= TAP_MOVE_TOLERANCE * PixelsPerMillimetre();
}

void PointerGesture::OnMoved() {
  for (PointerEvent finger : std::vector(Fingers())) {
    const auto known = std::ranges::find(_known, finger.Finger, [](const Known& one) { return one.Told.Finger; });
    if (known == _known.end() || known->Told.Position == finger.Position || MayBeTap(*known, finger.Position)) continue;
    finger.Previous = known->Told.Position;
    known->Told = finger;
    known->HasMoved = true;
    Moved.Invoke(finger);
  }
}

void PointerGesture::OnReleased(const PointerEvent& finger) {
  if (std::erase_if(_known, [&](const Known& known) { return known.Told.Finger == finger.Finger; }) > 0)
    Released.Invoke(finger);
}

void PointerGesture::OnCancelled() {
  for (const Known& known : std::exchange(_known, {})) Released.Invoke(known.Told);
}

}  // namespace plom

#include "PointerGesture.h"

namespace plom {

void PointerGesture::OnPressed(const PointerEvent& finger) {
  _told.push_back(finger);
  Pressed.Invoke(finger);
}

void PointerGesture::OnMoved() {
  for (PointerEvent finger : std::vector(Fingers())) {
    const auto told = std::find_if(_told.begin(), _told.end(),
                                   [&](const PointerEvent& known) { return known.Finger == finger.Finger; });
    if (told == _told.end() || told->Position == finger.Position) continue;
    finger.Previous = told->Position;
    *told = finger;
    Moved.Invoke(finger);
  }
}

void PointerGesture::OnReleased(const PointerEvent& finger) {
  if (std::erase_if(_told, [&](const PointerEvent& known) { return known.Finger == finger.Finger; }) > 0)
    Released.Invoke(finger);
}

void PointerGesture::OnCancelled() {
  for (const PointerEvent& finger : std::exchange(_told, {})) Released.Invoke(finger);
}

}  // namespace plom

#include "PointerGesture.h"

#include "Clock.h"

namespace plom {

void PointerGesture::OnPressed(const PointerEvent& pointer) {
  _reportedPointers.push_back({pointer, CurrentClock().FrameSeconds()});
  Pressed.Invoke(pointer);
}

// True for a small movement soon after the press. It is not reported at once, as the touch may become a tap.
bool PointerGesture::MayBeTap(const ReportedPointer& reported, const Vector2& position) {
  constexpr double MAX_TAP_SECONDS = 0.2;
  return !reported.HasMoved && CurrentClock().FrameSeconds() < reported.PressedAt + MAX_TAP_SECONDS &&
         glm::distance(position, reported.LastEvent.Position) <= TAP_MOVE_TOLERANCE * PixelsPerMillimetre();
}

void PointerGesture::OnMoved() {
  for (PointerEvent pointer : std::vector(Pointers())) {
    const auto reported = std::ranges::find(_reportedPointers, pointer.PointerId,
                                            [](const ReportedPointer& item) { return item.LastEvent.PointerId; });
    if (reported == _reportedPointers.end() || reported->LastEvent.Position == pointer.Position ||
        MayBeTap(*reported, pointer.Position))
      continue;
    pointer.Previous = reported->LastEvent.Position;
    reported->LastEvent = pointer;
    reported->HasMoved = true;
    Moved.Invoke(pointer);
  }
}

void PointerGesture::OnReleased(const PointerEvent& pointer) {
  if (std::erase_if(_reportedPointers, [&](const ReportedPointer& reported) {
        return reported.LastEvent.PointerId == pointer.PointerId;
      }) > 0)
    Released.Invoke(pointer);
}

void PointerGesture::OnCancelled() {
  for (const ReportedPointer& reported : std::exchange(_reportedPointers, {})) Released.Invoke(reported.LastEvent);
}

}  // namespace plom

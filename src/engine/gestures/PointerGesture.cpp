#include "PointerGesture.h"

#include "Clock.h"

namespace plom {

void PointerGesture::OnPressed(const PointerEvent& pointer) {
  _reportedPointers.push_back({pointer, CurrentClock().FrameStartedAt()});
  Pressed.Invoke(pointer);
}

// True for a small movement soon after the press. OnMoved does not report such a movement yet, as the touch may become
// a tap.
bool PointerGesture::MayBeTap(const ReportedPointer& reportedPointer, const Vector2& position) {
  constexpr double MAX_TAP_SECONDS = 0.2;
  return !reportedPointer.HasMoved && CurrentClock().FrameStartedAt() < reportedPointer.PressedAt + MAX_TAP_SECONDS &&
         glm::distance(position, reportedPointer.LastEvent.Position) <=
             TAP_TOLERANCE_MILLIMETRES * PixelsPerMillimetre();
}

void PointerGesture::OnMoved() {
  for (PointerEvent pointer : std::vector(Pointers())) {
    const auto reportedPointer = std::ranges::find(
        _reportedPointers, pointer.PointerId, [](const ReportedPointer& item) { return item.LastEvent.PointerId; });
    if (reportedPointer == _reportedPointers.end() || reportedPointer->LastEvent.Position == pointer.Position ||
        MayBeTap(*reportedPointer, pointer.Position))
      continue;
    pointer.PreviousPosition = reportedPointer->LastEvent.Position;
    reportedPointer->LastEvent = pointer;
    reportedPointer->HasMoved = true;
    Moved.Invoke(pointer);
  }
}

void PointerGesture::OnReleased(const PointerEvent& pointer) {
  if (std::erase_if(_reportedPointers, [&](const ReportedPointer& reportedPointer) {
        return reportedPointer.LastEvent.PointerId == pointer.PointerId;
      }) > 0)
    Released.Invoke(pointer);
}

void PointerGesture::OnCancelled() {
  for (const ReportedPointer& reportedPointer : std::exchange(_reportedPointers, {}))
    Released.Invoke(reportedPointer.LastEvent);
}

}  // namespace plom

/*
 * Turns the pointers of the gesture into Pressed, Moved and Released events. _reportedPointers
 * holds each pointer from its Pressed to its Released event, so every reported press gets exactly
 * one release, even after a cancellation.
 */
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
  // For a press at 10.0 s, small movements are held back until 10.2 s. Once a movement has been
  // reported, all later ones are reported, however small.
  return !reportedPointer.HasMoved && CurrentClock().FrameStartedAt() < reportedPointer.PressedAt + MAX_TAP_SECONDS &&
         glm::distance(position, reportedPointer.LastReportedEvent.Position) <=
             TAP_TOLERANCE_MILLIMETRES * PixelsPerMillimetre();
}

void PointerGesture::OnMoved() {
  // Loops over a copy, because a listener of Moved may cancel the gesture and so clear both lists.
  // The remaining pointers are then not found and are skipped.
  for (PointerEvent pointer : std::vector(Pointers())) {
    const auto reportedPointer =
        std::ranges::find(_reportedPointers, pointer.PointerId,
                          [](const ReportedPointer& item) { return item.LastReportedEvent.PointerId; });
    if (reportedPointer == _reportedPointers.end() || reportedPointer->LastReportedEvent.Position == pointer.Position ||
        MayBeTap(*reportedPointer, pointer.Position))
      continue;
    pointer.PreviousPosition = reportedPointer->LastReportedEvent.Position;
    reportedPointer->LastReportedEvent = pointer;
    reportedPointer->HasMoved = true;
    Moved.Invoke(pointer);
  }
}

void PointerGesture::OnReleased(const PointerEvent& pointer) {
  if (std::erase_if(_reportedPointers, [&](const ReportedPointer& reportedPointer) {
        return reportedPointer.LastReportedEvent.PointerId == pointer.PointerId;
      }) > 0)
    Released.Invoke(pointer);
}

void PointerGesture::OnCancelled() {
  // The list is emptied before the listeners run, so that none of them can cause a second release.
  for (const ReportedPointer& reportedPointer : std::exchange(_reportedPointers, {}))
    Released.Invoke(reportedPointer.LastReportedEvent);
}

}  // namespace plom

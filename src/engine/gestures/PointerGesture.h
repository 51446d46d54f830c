// Reports all presses, movements and releases. Neither cancels other gestures nor is cancelled by them.
#pragma once

#include "Gesture.h"

namespace plom {

class PointerGesture : public Gesture {
 public:
  Event<const PointerEvent&> Pressed;
  // `PreviousPosition` is the position in the last reported event. Small movements soon after the press are not
  // reported at once, because the touch may be a tap. The next Moved event includes them.
  Event<const PointerEvent&> Moved;
  Event<const PointerEvent&> Released;  // also raised if the gesture is cancelled

 protected:
  bool IsPassive() const override { return true; }
  void OnPressed(const PointerEvent& pointer) override;
  void OnMoved() override;
  void OnReleased(const PointerEvent& pointer) override;
  void OnCancelled() override;

 private:
  struct ReportedPointer {
    PointerEvent LastReportedEvent;
    double PressedAt;
    bool HasMoved = false;
  };
  static bool MayBeTap(const ReportedPointer& reportedPointer, const Vector2& position);

  std::vector<ReportedPointer> _reportedPointers;
};

}  // namespace plom

// Reports plain presses, moves and releases. A PointerGesture neither cancels other gestures nor is cancelled by them.
#pragma once

#include "Gesture.h"

namespace plom {

class PointerGesture : public Gesture {
 public:
  Event<const PointerEvent&> Pressed;
  // `PreviousPosition` is the position in the last reported event. Small movements that may belong to a tap are not
  // reported at once. The next Moved event includes them.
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
    PointerEvent LastEvent;  // as last reported to listeners
    double PressedAt;
    bool HasMoved = false;
  };
  static bool MayBeTap(const ReportedPointer& reportedPointer, const Vector2& position);

  std::vector<ReportedPointer> _reportedPointers;
};

}  // namespace plom

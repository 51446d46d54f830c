// Reports plain presses, moves and releases. Other gestures succeed independently of it.
#pragma once

#include "Gesture.h"

namespace plom {

class PointerGesture : public Gesture {
 public:
  Event<const PointerEvent&> Pressed;
  // `Previous` is the position in the event before this one. Small movements that may belong to a tap are not reported
  // at once, but are part of the next event.
  Event<const PointerEvent&> Moved;
  Event<const PointerEvent&> Released;  // also when cancelled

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
  static bool MayBeTap(const ReportedPointer& reported, const Vector2& position);

  std::vector<ReportedPointer> _reportedPointers;
};

}  // namespace plom

// Plain presses, moves and releases; other recognisers go on beside it.
#pragma once

#include "Gesture.h"

namespace plom {

class PointerGesture : public Gesture {
 public:
  Event<const PointerEvent&> Pressed;
  Event<const PointerEvent&> Moved;     // with the place at the last event as the previous one
  Event<const PointerEvent&> Released;  // also when cancelled

 protected:
  bool IsPassive() const override { return true; }
  void OnPressed(const PointerEvent& finger) override;
  void OnMoved() override;
  void OnReleased(const PointerEvent& finger) override;
  void OnCancelled() override;

 private:
  std::vector<PointerEvent> _told;  // each finger as listeners know it
};

}  // namespace plom

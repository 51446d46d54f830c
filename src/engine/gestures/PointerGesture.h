// Plain presses, moves and releases; other recognisers go on beside it.
#pragma once

#include "Gesture.h"

namespace plom {

class PointerGesture : public Gesture {
 public:
  Event<const PointerEvent&> Pressed;
  // With the place at the last event as the previous one. A tap that strays does not move: what may yet be one is told
  // later, and whole.
  Event<const PointerEvent&> Moved;
  Event<const PointerEvent&> Released;  // also when cancelled

 protected:
  bool IsPassive() const override { return true; }
  void OnPressed(const PointerEvent& finger) override;
  void OnMoved() override;
  void OnReleased(const PointerEvent& finger) override;
  void OnCancelled() override;

 private:
  struct Known {
    PointerEvent Told;  // as listeners know it
    double PressedAt;
    bool HasMoved = false;
  };
  static bool MayBeTap(const Known& known, const Vector2& place);

  std::vector<Known> _known;
};

}  // namespace plom

// One finger that rests in its place; told while it is still down.
#pragma once

#include "Gesture.h"

namespace plom {

class LongPressGesture : public Gesture {
 public:
  double Seconds = 1;
  float MaximumMillimetres = TAP_MOVE_TOLERANCE;
  Event<const PointerEvent&> LongPressed;

  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  void OnPressed(const PointerEvent& finger) override;
  void OnMoved() override;
  void OnTick() override;

 private:
  Vector2 _start{0};
  double _pressedAt = 0;
};

}  // namespace plom

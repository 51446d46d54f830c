// Recognises a single pointer that stays in its place. LongPressed is raised while it is still pressed.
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
  void OnPressed(const PointerEvent& pointer) override;
  void OnMoved() override;
  void OnTick() override;

 private:
  Vector2 _startPosition{0};
  double _pressSeconds = 0;
};

}  // namespace plom

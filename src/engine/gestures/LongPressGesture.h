// Recognises a single pointer that is pressed for RequiredSeconds without moving. LongPressed is raised while the
// pointer is still pressed.
#pragma once

#include "Gesture.h"

namespace plom {

class LongPressGesture : public Gesture {
 public:
  double RequiredSeconds = 1;
  float MoveToleranceMillimetres = TAP_TOLERANCE_MILLIMETRES;
  Event<const PointerEvent&> LongPressed;

  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  void OnPressed(const PointerEvent& pointer) override;
  void OnMoved() override;
  void OnTick() override;

 private:
  Vector2 _pressPosition{0};
  double _pressedAt = 0;
};

}  // namespace plom

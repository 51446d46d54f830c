// Recognises a press of any duration without movement. Counts taps that follow each other quickly.
#pragma once

#include "Gesture.h"

namespace plom {

class TapGesture : public Gesture {
 public:
  int RequiredTaps = 1;
  double MaximumSecondsBetweenTaps = 0.5;                      // from a release to the next press
  float MoveToleranceMillimetres = TAP_TOLERANCE_MILLIMETRES;  // during a tap, and from one tap to the next
  Event<const PointerEvent&, int /*count*/> Tapped;
  // Returns the object that was under the pointer at the press. If the phone has moved since the press, another object
  // may be under the pointer now.
  const Ref<SceneObject>& PressedObject() const { return _pressedObject; }

  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  void OnPressed(const PointerEvent& pointer) override;
  void OnMoved() override;
  void OnReleased(const PointerEvent& pointer) override;

 private:
  bool IsWithinTolerance(const Vector2& a, const Vector2& b) const;

  Vector2 _pressPosition{0};
  Ref<SceneObject> _pressedObject;
  double _pressedAt = 0;
  Vector2 _lastTapPosition{0};
  double _lastTapAt = -1e9;
  int _tapCount = 0;
};

}  // namespace plom

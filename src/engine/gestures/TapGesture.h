// Recognises a press of any length that stays in its place. Counts taps that follow each other quickly.
#pragma once

#include "Gesture.h"

namespace plom {

class TapGesture : public Gesture {
 public:
  int RequiredTaps = 1;
  double MaximumSecondsBetweenTaps = 0.5;                      // from a release to the next press
  float MoveToleranceMillimetres = TAP_TOLERANCE_MILLIMETRES;  // from press to release, and between taps
  Event<const PointerEvent&, int /*count*/> Tapped;
  // Returns the object that was under the pointer at the press. Another object may be there now if the phone has moved.
  const Ref<SceneObject>& Target() const { return _pressedObject; }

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

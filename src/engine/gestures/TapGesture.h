// Recognises a press of any length that stays in its place. Counts taps that follow each other quickly.
#pragma once

#include "Gesture.h"

namespace plom {

class TapGesture : public Gesture {
 public:
  int RequiredTaps = 1;
  double MaximumSeconds = 0.5;                    // between taps
  float MaximumMillimetres = TAP_MOVE_TOLERANCE;  // from press to release, and between taps
  Event<const PointerEvent&, int /*count*/> Tapped;
  // Returns the object that was under the pointer at the press. If the phone has moved since, another one may be there.
  const Ref<SceneObject>& Target() const { return _pressedObject; }

  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  void OnPressed(const PointerEvent& pointer) override;
  void OnMoved() override;
  void OnReleased(const PointerEvent& pointer) override;

 private:
  bool IsNear(const Vector2& a, const Vector2& b) const;

  Vector2 _startPosition{0};
  Ref<SceneObject> _pressedObject;
  double _pressSeconds = 0;
  Vector2 _lastTapPosition{0};
  double _lastTapSeconds = -1e9;
  int _tapCount = 0;
};

}  // namespace plom

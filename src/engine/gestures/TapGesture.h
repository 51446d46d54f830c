// A press that stays in its place, however long; several in a row are counted.
#pragma once

#include "Gesture.h"

namespace plom {

class TapGesture : public Gesture {
 public:
  int RequiredTaps = 1;
  double MaximumSeconds = 0.5;                    // between taps
  float MaximumMillimetres = TAP_MOVE_TOLERANCE;  // from press to release, and between taps
  Event<const PointerEvent&, int /*count*/> Tapped;
  // What lay under the finger when it came: the hand may have moved since.
  const Ref<SceneObject>& Target() const { return _target; }

  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  void OnPressed(const PointerEvent& finger) override;
  void OnMoved() override;
  void OnReleased(const PointerEvent& finger) override;

 private:
  bool IsNear(const Vector2& place, const Vector2& other) const;

  Vector2 _start{0};
  Ref<SceneObject> _target;
  double _pressedAt = 0;
  Vector2 _lastTap{0};
  double _lastTapAt = -1e9;
  int _count = 0;
};

}  // namespace plom

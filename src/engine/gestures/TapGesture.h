// A short press that stays in its place; several in a row are counted.
#pragma once

#include "Gesture.h"

namespace plom {

class TapGesture : public Gesture {
 public:
  int RequiredTaps = 1;
  double MaximumSeconds = 0.5;  // from press to release, and between taps
  float MaximumPixels = 30;     // likewise
  Event<const PointerEvent&, int /*count*/> Tapped;
  // What lay under the finger when it came: the hand may have moved since.
  const Ref<SceneObject>& Target() const { return _target; }

  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  void OnPressed(const PointerEvent& finger) override;
  void OnMoved() override;
  void OnReleased(const PointerEvent& finger) override;

 private:
  Vector2 _start{0};
  Ref<SceneObject> _target;
  double _pressedAt = 0;
  Vector2 _lastTap{0};
  double _lastTapAt = -1e9;
  int _count = 0;
};

}  // namespace plom

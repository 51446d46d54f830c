// Keeps the size of an object on the screen when its parent is zoomed.
#pragma once

#include "Component.h"
#include "SceneObject.h"

namespace plom {

using ScaleChangedEvent = Event<const Vector3&>;

class ScaleController : public Component {
 public:
  enum Axis : int { NONE = 0, X = 1, Y = 2, Z = 4 };

  ScaleChangedEvent OnScaleChanged;  // raised when Scale() has changed, at most once per update interval

  // From now on, Scale() compensates for the zoom of the parent. Scale() is applied to this object only if
  // shouldUpdateTransform is true. A scaleMultiplier of 2 halves the object's size.
  void Initialize(float updateInterval, SceneObject& parentScalingTransform, int scalingAxiss,
                  bool shouldUpdateTransform, float scaleMultiplier);
  const Vector3& Scale() const { return _lastScale; }

  void OnEveryFrame() override;

 private:
  void UpdateScale();

  int _scalingAxiss = X | Y | Z;
  Ref<SceneObject> _parentScalingTransform;
  float _elapsedTime = 0;
  float _updateInterval = 0;  // seconds
  bool _updateTransform = false;
  float _scaleMultiplier = 1;
  Vector3 _lastScale{0};
};

}  // namespace plom

/*
 * Gives an object the reciprocal of its parent's scale, so that the parent's zoom cancels out.
 * After Initialize, the parent is polled at intervals, and a result equal to the last one is
 * dropped.
 */
#include "ScaleController.h"

#include "Clock.h"

namespace plom {

void ScaleController::Initialize(float updateInterval, SceneObject& parentScalingTransform, int scalingAxiss,
                                 bool shouldUpdateTransform, float scaleMultiplier) {
  _updateInterval = updateInterval;
  _parentScalingTransform = &parentScalingTransform;
  _scalingAxiss = scalingAxiss;
  _updateTransform = shouldUpdateTransform;
  _scaleMultiplier = scaleMultiplier;
  UpdateScale();
}

void ScaleController::OnEveryFrame() {
  _elapsedTime += static_cast<float>(CurrentClock().FrameDelta());
  if (_elapsedTime < _updateInterval) return;
  _elapsedTime = 0;
  if (_parentScalingTransform) UpdateScale();
}

void ScaleController::UpdateScale() {
  const Vector3 parentScale = _parentScalingTransform->LocalScale();
  Vector3 scale = Object().LocalScale();
  // Bit i selects axis i, and unselected axes keep the object's own scale. At parent scale 4 and
  // multiplier 2, the result is 1/8.
  for (int i = 0; i < 3; ++i)
    if (_scalingAxiss & (1 << i)) scale[i] = 1 / (parentScale[i] * _scaleMultiplier);
  if (scale == _lastScale) return;
  _lastScale = scale;
  if (_updateTransform) Object().SetLocalScale(scale);
  OnScaleChanged.Invoke(scale);
}

}  // namespace plom

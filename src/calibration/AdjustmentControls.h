// Controls of the screen on which the user corrects the scene by hand.
#pragma once

#include "Graphics2d.h"
#include "Recognisers.h"
#include "TypedEvents.h"

namespace plom {

using PositionAdjustedEvent = Vector3Event;

// An area on which the user drags the scene to its right place.
class PositionAdjustmentControl : public Component {
 public:
  Ref<PointerGesture> Gesture;
  float Sensitivity = 0.04f;                 // metres per millimetre on the screen
  PositionAdjustedEvent OnPositionAdjusted;  // distance in metres: x to the right, z ahead

  void OnEnabled() override;
  void OnDisabled() override;

 private:
  void PointerUpdatedHandler(const PointerEvent& pointer);
};

// Shows how far the scene is too high or too low, and has a button that corrects this.
class DriftScaleController : public Component {
 public:
  static constexpr int DRIFT_VISIBILITY_BORDER_IN_CM = 10;
  Ref<SceneObject> FixElevationButton;
  Ref<RectTransform> HeightBorderLine, DriftScaleTransform;
  float ScaleSensitive = 1;  // canvas units per centimetre

  // Returns the drift in centimetres, or 0 if it is too small to be shown. Also shows the button that corrects the
  // drift, or hides it.
  float ValidateDriftValue(float value) const;
  void UpdateLinePosition(float driftHeight);
  void ResetControlsPosition() { UpdateLinePosition(0); }
};

}  // namespace plom

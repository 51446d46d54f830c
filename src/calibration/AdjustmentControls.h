// Parts of the screen on which the user corrects the scene by hand.
#pragma once

#include "Graphics2d.h"
#include "Recognisers.h"
#include "TypedEvents.h"

namespace plom {

using PositionAdjustedEvent = Vector3Event;

// An area that a finger drags.
class PositionAdjustmentControl : public Component {
 public:
  Ref<PointerGesture> Gesture;
  float Sensitivity = 0.04f;                 // metres a millimetre of the screen
  PositionAdjustedEvent OnPositionAdjusted;  // to the right and ahead, metres

  void OnEnabled() override;
  void OnDisabled() override;

 private:
  void PointerUpdatedHandler(const PointerEvent& finger);
};

// Shows how far the scene has drifted upwards or downwards, and offers to mend it.
class DriftScaleController : public Component {
 public:
  static constexpr int DRIFT_VISIBILITY_BORDER_IN_CM = 10;
  Ref<SceneObject> FixElevationButton;
  Ref<RectTransform> HeightBorderLine, DriftScaleTransform;
  float ScaleSensitive = 1;  // canvas units a centimetre

  // 0 for what is too little to be shown.
  float ValidateDriftValue(float value) const;
  void UpdateLinePosition(float driftHeight);
  void ResetControlsPosition() { UpdateLinePosition(0); }
};

}  // namespace plom

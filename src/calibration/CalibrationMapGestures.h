// Touch gestures on the calibration map.
#pragma once

#include "Graphics2d.h"
#include "MapTransformer.h"

namespace plom {

// For the step in which the user turns the map to match the street. A drag to the side rotates the map round the user's
// marker. A drag up or down moves the map together with the marker.
class WorldDirectionCalibrationMapTransformer : public MapTransformer {
 public:
  // Returns the angle between the start and the end of a drag, as seen from a point 200 canvas units below the start.
  // In degrees, anticlockwise.
  static float Rotate(const Vector2& oldScreenPos, const Vector2& newScreenPos);

 protected:
  int ApplyGesture(const TransformGesture& gesture, Pose& target) const override;
};

// Restores the normal zoom of the map after each gesture. Until this is done, the map ignores touches.
class CalibrationMapTransformController : public Component {
 public:
  static constexpr float SCALE_RESTORE_SECONDS = 0.2f;
  Ref<SceneObject> ScalingTransform;
  Vector3 RegularScale{1};

  void OnEnabled() override;
  void OnDisabled() override;

 private:
  void StartRestoringScale();
  Routine RestoreScale();
  void EnableTouches(bool isEnabled) const;
};

}  // namespace plom

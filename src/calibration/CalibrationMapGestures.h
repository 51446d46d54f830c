// The calibration map under the user's fingers while he turns it to lie as the street does.
#pragma once

#include "Graphics2d.h"
#include "MapTransformer.h"

namespace plom {

// A drag turns the map as if it were held at a place below the finger; upwards and downwards it moves, too.
class WorldDirectionCalibrationMapTransformer : public MapTransformer {
 public:
  // Degrees that the drag sweeps, seen from 200 units below its start.
  static float Rotate(const Vector2& oldScreenPos, const Vector2& newScreenPos);

 protected:
  int ApplyGesture(const TransformGesture& gesture, Pose& target) const override;
};

// Lets the zoom spring back when the fingers have left; until it has, the map takes no touches.
class CalibrationMapTransformController : public Component {
 public:
  static constexpr float SPRING_SECONDS = 0.2f;
  Ref<SceneObject> ScalingTransform;
  Vector3 RegularScale{1};

  void OnEnabled() override;
  void OnDisabled() override;

 private:
  void TransformCompleted();
  Routine RestoreScale();
  void TakeTouches(bool areTaken) const;
};

}  // namespace plom

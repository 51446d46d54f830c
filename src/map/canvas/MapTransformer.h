// Moves, rotates and zooms a map by touch gestures. Translation, rotation and scale each have their own transform. With
// smoothing, the map follows the gesture with a delay.
#pragma once

#include "Recognisers.h"
#include "SceneObject.h"

namespace plom {

// Manual: the map follows a gesture. Automatic: the gesture has ended, and the map moves on to its target.
enum class TransformerState { Idle, Manual, Automatic };

// Handles the TransformGesture of its own object. Derived classes decide if a gesture moves, rotates or zooms the map.
class MapTransformer : public Component {
 public:
  Ref<SceneObject> TranslationTransform, RotationTransform, ScalingTransform;
  float MinScale = 0.1f, MaxScale = 10;  // both limits are exclusive
  float Sensitive = 1;                   // ratio of the map's movement to the finger's movement

  bool EnableSmoothing = false;
  float SmoothingFactor = 1;       // at 1, only 1/100,000 of the path is left after one second
  float PositionThreshold = 0.1f;  // the map stops when it is this close to its target
  float RotationThreshold = 0.1f;  // degrees
  float ScaleThreshold = 0.1f;
  bool AllowChangingFromOutside = false;  // if true, other code can change the transforms while smoothing

  TransformerState State() const { return _state; }

  void OnEnabled() override;
  void OnDisabled() override;

 protected:
  enum Part : int { POSITION = 1, ROTATION = 2, SCALE = 4 };
  struct Pose {
    Vector3 Position{0};
    Quaternion Rotation{1, 0, 0, 0};
    Vector3 Scale{1};
  };
  // Applies the gesture's latest movement to the target pose. Returns the flags of the changed parts of the pose.
  virtual int ApplyGesture(const TransformGesture& gesture, Pose& target) const = 0;
  Vector3 GestureTranslation(const TransformGesture& gesture) const;  // canvas units
  // Returns the pixel's position in canvas units, relative to the point about which the map is zoomed and rotated.
  Vector3 OffsetFromZoomCentre(const Vector2& pixel) const;
  float ScaleWithinLimits(const Pose& pose) const;  // the current scale if the pose's scale is outside the limits
  // True if two fingers have touched the screen during this gesture. It stays true until the next gesture, even if one
  // finger is lifted.
  bool IsPinchGesture() const { return _isPinchGesture; }

 private:
  void HandleGestureState(GestureState newState, GestureState previousState);
  void StartManualMovement();
  void FollowGesture();
  void StartAutomaticMovement();
  void StopMoving();  // if the gesture has ended, first moves the map to its target
  void ContinueSmoothMovement();
  bool MoveTowards(const Pose& target, float shareOfRemainingPath);
  Pose CurrentPose() const;
  void ApplyTargetPose(int parts);
  void SetScale(const Vector3& scale);
  bool IsScaleAllowed(const Vector3& scale) const { return scale.x > MinScale && scale.x < MaxScale; }
  float CanvasUnitsPerPixel() const;

  TransformerState _state = TransformerState::Idle;
  Ref<TransformGesture> _gesture;
  bool _isPinchGesture = false;
  int _changedPoseParts = 0;  // flags of the parts of the pose that are still moving to the target
  Pose _targetPose, _poseAfterLastStep;
};

}  // namespace plom

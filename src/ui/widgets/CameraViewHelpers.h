// Hints for the user that depend on what the camera sees.
#pragma once

#include "ILog.h"
#include "SceneObject.h"

namespace plom {

// True if a point is in the field of view of the main camera. Points on the edge of the camera's image count, too.
bool IsInCameraView(const Vector3& worldPoint);

// Shows ObjectToShow only while TrackableObject is outside the camera's view. The name of this class says the opposite.
class ShowWhenTrackableInView : public Component {
 public:
  float TrackingRepeatRate = 0.5f;  // seconds between two checks
  Ref<SceneObject> ObjectToShow, TrackableObject;
  void StartTracking();
  void StopTracking();
  void CheckIsObjectInFOV();
  void OnFirstFrame() override;

 private:
  bool HasRequiredObjects(const char* errorMessage);
  LogPtr _logger;
};

// Shows an object only while a watched object is outside the camera's view. The function names say the opposite.
class SwitchObjectActivityInCameraView : public Component {
 public:
  float FovCheckingRepeatRate = 0.5f;  // seconds between two checks
  void StartShowingObjectIfTransformInCameraView(Ref<SceneObject> objectToShow, Ref<SceneObject> watched);
  void StopShowingObjectIfTransformInCameraView();
  void SwitchObjectActivity();

 private:
  Ref<SceneObject> _objectToShow, _watchedObject;
};

// An object that stays in front of the camera and points to a target, like the needle of a compass.
class LookAtObject : public Component {
 public:
  static constexpr float OFFSET_UP = 0.15f;      // distance above the camera, in metres
  static constexpr float OFFSET_FORWARD = 0.5f;  // distance in front of the camera, in metres
  void Initialize(Ref<SceneObject> spectationTarget);
  void OnEveryFrame() override;

 private:
  Ref<SceneObject> _spectationTarget, _camera;
};

}  // namespace plom

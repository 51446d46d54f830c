// Components that adjust an object to the main camera.
#pragma once

#include "Camera.h"
#include "Component.h"

namespace plom {

// Scales the object with its distance from the camera, so that it always looks as large as at FixedCameraDistance.
class LinearScale : public Component {
 public:
  float FixedCameraDistance = 2;  // metres

  void OnFirstFrame() override;
  void OnEveryFrame() override;

 private:
  Vector3 _startingScale{1};
  float _inverseFixedDistance = 0;
  Ref<Camera> _camera;
};

// Keeps the object below the camera, at a height of -250 m in the world.
class OcclusionRadius : public Component {
 public:
  void OnFirstFrame() override;
  void OnEveryFrame() override;

 private:
  Ref<Camera> _camera;
};

}  // namespace plom

// Components that keep an object in step with the main camera.
#pragma once

#include "Camera.h"
#include "Component.h"

namespace plom {

// Scales the object with its distance, so that it always looks as large as at FixedCameraDistance.
class LinearScale : public Component {
 public:
  float FixedCameraDistance = 2;  // metres

  void OnFirstFrame() override;
  void OnEveryFrame() override;

 private:
  Vector3 _startingScale{1};
  float _ratio = 0;
  Ref<Camera> _camera;
};

// Keeps the object 250 m below the camera.
class OcclusionRadius : public Component {
 public:
  void OnFirstFrame() override;
  void OnEveryFrame() override;

 private:
  Ref<Camera> _camera;
};

}  // namespace plom

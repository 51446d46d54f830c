// Components that scale or move an object when the main camera moves.
#pragma once

#include "Camera.h"
#include "Component.h"

namespace plom {

// Scales the object in proportion to its distance from the camera, so that its size on the screen stays the same.
class LinearScale : public Component {
 public:
  float FixedCameraDistance = 2;  // metres; at this distance, the object has its original scale

  void OnFirstFrame() override;
  void OnEveryFrame() override;

 private:
  Vector3 _startingScale{1};
  float _scalePerMetre = 0;  // scale factor per metre of distance from the camera
  Ref<Camera> _camera;
};

// Keeps the object vertically below the camera, at a height of -250 m in the world.
class OcclusionRadius : public Component {
 public:
  void OnFirstFrame() override;
  void OnEveryFrame() override;

 private:
  Ref<Camera> _camera;
};

}  // namespace plom

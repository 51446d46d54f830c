/*
 * Adjusts objects to the main camera, which is looked up once in the first frame; without a
 * camera, the objects stay as they are.
 */
#include "CameraFollowers.h"

#include "SceneObject.h"

namespace plom {

void LinearScale::OnFirstFrame() {
  _startingScale = Object().LocalScale();
  // Calculated only once, so later changes of FixedCameraDistance have no effect. It must not be
  // zero.
  _scalePerMetre = 1 / FixedCameraDistance;
  _camera = Camera::Main();
}

void LinearScale::OnEveryFrame() {
  if (!_camera) return;
  // With a fixed distance of 2 m, an object 6 m away gets 6 * 0.5 = 3 times its starting scale.
  Object().SetLocalScale(_startingScale *
                         (glm::distance(_camera->Object().Position(), Object().Position()) * _scalePerMetre));
}

void OcclusionRadius::OnFirstFrame() { _camera = Camera::Main(); }

void OcclusionRadius::OnEveryFrame() {
  constexpr float DEPTH_BELOW_ORIGIN = 250;  // metres
  if (!_camera) return;
  const Vector3 cameraPosition = _camera->Object().Position();
  Object().SetPosition({cameraPosition.x, -DEPTH_BELOW_ORIGIN, cameraPosition.z});
}

}  // namespace plom

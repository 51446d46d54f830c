#include "CameraFollowers.h"

#include "SceneObject.h"

namespace plom {

void LinearScale::OnFirstFrame() {
  _startingScale = Object().LocalScale();
  _ratio = 1 / FixedCameraDistance;
  _camera = Camera::Main();
}

void LinearScale::OnEveryFrame() {
  if (!_camera) return;
  Object().SetLocalScale(_startingScale * (glm::distance(_camera->Object().Position(), Object().Position()) * _ratio));
}

void OcclusionRadius::OnFirstFrame() { _camera = Camera::Main(); }

void OcclusionRadius::OnEveryFrame() {
  constexpr float DEPTH = 250;  // metres
  if (!_camera) return;
  const Vector3 eye = _camera->Object().Position();
  Object().SetPosition({eye.x, -DEPTH, eye.z});
}

}  // namespace plom

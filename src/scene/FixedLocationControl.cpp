#include "FixedLocationControl.h"

#include "ISceneReferenceFrame.h"
#include "Scene.h"
#include "SceneExtensions.h"

namespace plom {

void FixedLocationControl::SetFixedLocationState(bool isFixed) {
  _fixedLocation = isFixed;
  if (isFixed) _oldCameraPosition = MainCamera().Position();
}

void FixedLocationControl::OnEveryFrame() {
  if (!_fixedLocation) return;
  const Vector3 cameraPosition = MainCamera().Position();
  SingletonOf<ISceneReferenceFrame>().TranslateSceneRoot(cameraPosition - _oldCameraPosition, true);
  _oldCameraPosition = cameraPosition;
}

}  // namespace plom

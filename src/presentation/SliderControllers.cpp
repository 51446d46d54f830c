#include "SliderControllers.h"

#include "Camera.h"
#include "Material.h"
#include "Rays.h"

namespace plom {

void PlacemarksTransparencyController::OnCreated() {
  StorageData->ValueChanged.AddListener(this, [](float value) { SetGlobalFloat("GlobalTransparency", value); });
  StorageData->SetData(1);
}

void CrossSectionController::OnEveryFrame() {
  constexpr float FARTHEST = 40, NOWHERE = -999;  // metres ahead
  const Camera* camera = Camera::Main();
  if (!camera) return;
  const float share = std::clamp(StorageData->Data(), 0.0f, 1.0f);
  const Vector3 ahead = camera->Object().HorizontalForward();
  const ClipPlane plane{camera->Object().Position() + ahead * (share > 0 ? share * FARTHEST : NOWHERE), ahead};
  SetGlobalVector("CrossSectionPoint", Vector4(plane.Point, 0));
  SetGlobalVector("CrossSectionNormal", Vector4(plane.Normal, 0));
  SetRayClipPlane(share > 0 ? plane : ClipPlane());
}

void CrossSectionController::OnDisabled() { SetRayClipPlane({}); }

}  // namespace plom

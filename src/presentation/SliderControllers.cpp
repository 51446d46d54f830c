/*
 * Hands the slider values to the shaders as global values. The opacity is sent when it changes,
 * but the cutting plane is computed in every frame, as it moves and turns with the camera. Rays
 * get the same plane, so that they match what is visible.
 */
#include "SliderControllers.h"

#include "Camera.h"
#include "Material.h"
#include "Rays.h"

namespace plom {

void PlacemarksTransparencyController::OnCreated() {
  StorageData->ValueChanged.AddListener(this, [](float value) { SetGlobalShaderFloat("GlobalTransparency", value); });
  // Comes after AddListener, so that the listener does not miss the initial value.
  StorageData->SetData(1);
}

void CrossSectionController::OnEveryFrame() {
  constexpr float MAX_DISTANCE = 40, DISTANCE_WITHOUT_CUT = -999;  // metres in front of the camera
  const Camera* camera = Camera::Main();
  if (!camera) return;
  const float sliderValue = std::clamp(StorageData->Data(), 0.0f, 1.0f);
  const Vector3 forward = camera->Object().HorizontalForward();
  // A slider value of 0.5 puts the plane 20 m ahead. At 0 it is 999 m behind the camera, where it
  // cuts nothing in view.
  const ClipPlane clipPlane{
      camera->Object().Position() + forward * (sliderValue > 0 ? sliderValue * MAX_DISTANCE : DISTANCE_WITHOUT_CUT),
      forward};
  SetGlobalShaderVector("CrossSectionPoint", Vector4(clipPlane.Point, 0));
  SetGlobalShaderVector("CrossSectionNormal", Vector4(clipPlane.Normal, 0));
  SetRayClipPlane(sliderValue > 0 ? clipPlane : ClipPlane());
}

void CrossSectionController::OnDisabled() { SetRayClipPlane({}); }

}  // namespace plom

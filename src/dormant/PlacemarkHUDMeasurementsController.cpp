#include "PlacemarkHUDMeasurementsController.h"

#include "Camera.h"

namespace plom {

void PlacemarkHUDMeasurementsController::OnFirstFrame() { _mainCamera = Camera::Main(); }

std::optional<Vector3> PlacemarkHUDMeasurementsController::PlaceOf(const Vector3& worldPosition,
                                                                   const Vector3& offset) const {
  const Vector3 pixel = _mainCamera->WorldToScreen(worldPosition);
  const Vector2 share = Vector2(pixel) / _mainCamera->PixelSize();
  const bool isSeen = pixel.z > 0 && share == glm::clamp(share, 0.0f, 1.0f);
  if (!isSeen) return {};
  return Vector3((share - 0.5f) * SizeTransform->Size(), 0) + offset;
}

void PlacemarkHUDMeasurementsController::TranslateDistanceText() {
  const auto place = PlaceOf(DistanceTextWorldPosition, {0, 20, 0});
  _distanceTextPosition = place.value_or(DefaultDistanceTextPosition);
  if (place) DistanceText->Object().SetLocalPosition(*place);
}

void PlacemarkHUDMeasurementsController::TranslateDepthText() {
  const auto place = PlaceOf(DepthTextWorldPosition, {25, 0, 0});
  _depthTextPosition = place.value_or(DefaultDepthTextPosition);
  if (place) DepthText->Object().SetLocalPosition(*place);
}

}  // namespace plom

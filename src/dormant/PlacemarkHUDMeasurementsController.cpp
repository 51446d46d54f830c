#include "PlacemarkHUDMeasurementsController.h"

#include "Camera.h"

namespace plom {

void PlacemarkHUDMeasurementsController::OnFirstFrame() { _mainCamera = Camera::Main(); }

std::optional<Vector3> PlacemarkHUDMeasurementsController::FindTextPosition(const Vector3& worldPosition,
                                                                            const Vector3& offset) const {
  const Vector3 pixel = _mainCamera->WorldToScreen(worldPosition);
  const Vector2 viewport = Vector2(pixel) / _mainCamera->PixelSize();
  const bool isVisible = pixel.z > 0 && viewport == glm::clamp(viewport, 0.0f, 1.0f);
  if (!isVisible) return {};
  return Vector3((viewport - 0.5f) * SizeTransform->Size(), 0) + offset;
}

void PlacemarkHUDMeasurementsController::TranslateDistanceText() {
  const auto position = FindTextPosition(DistanceTextWorldPosition, {0, 20, 0});
  _distanceTextPosition = position.value_or(DefaultDistanceTextPosition);
  if (position) DistanceText->Object().SetLocalPosition(*position);
}

void PlacemarkHUDMeasurementsController::TranslateDepthText() {
  const auto position = FindTextPosition(DepthTextWorldPosition, {25, 0, 0});
  _depthTextPosition = position.value_or(DefaultDepthTextPosition);
  if (position) DepthText->Object().SetLocalPosition(*position);
}

}  // namespace plom

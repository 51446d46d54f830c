/*
 * Projects measured world positions through the main camera onto the screen and places the
 * distance and depth texts there with a small offset. The camera is fetched on the first frame, so
 * the Translate functions must not run earlier.
 */
#include "PlacemarkHUDMeasurementsController.h"

#include "Camera.h"

namespace plom {

void PlacemarkHUDMeasurementsController::OnFirstFrame() { _mainCamera = Camera::Main(); }

std::optional<Vector3> PlacemarkHUDMeasurementsController::FindTextPosition(const Vector3& worldPosition,
                                                                            const Vector3& offset) const {
  const Vector3 screenPoint = _mainCamera->WorldToScreen(worldPosition);
  const Vector2 viewportPoint = Vector2(screenPoint) / _mainCamera->SizeInPixels();
  // The depth check is needed because points behind the camera can also project into the screen
  // area.
  const bool isVisible = screenPoint.z > 0 && viewportPoint == glm::clamp(viewportPoint, 0.0f, 1.0f);
  if (!isVisible) return {};
  // Example: viewport (0.75, 0.5) on a size of 1000 x 800 gives (250, 0) before the offset.
  return Vector3((viewportPoint - 0.5f) * SizeTransform->Size(), 0) + offset;
}

void PlacemarkHUDMeasurementsController::TranslateDistanceText() {
  const auto textPosition = FindTextPosition(DistanceTextWorldPosition, {0, 20, 0});
  _distanceTextPosition = textPosition.value_or(DefaultDistanceTextPosition);
  if (textPosition) DistanceText->Object().SetLocalPosition(*textPosition);
}

void PlacemarkHUDMeasurementsController::TranslateDepthText() {
  const auto textPosition = FindTextPosition(DepthTextWorldPosition, {25, 0, 0});
  _depthTextPosition = textPosition.value_or(DefaultDepthTextPosition);
  if (textPosition) DepthText->Object().SetLocalPosition(*textPosition);
}

}  // namespace plom

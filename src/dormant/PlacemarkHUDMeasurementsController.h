// Moves the texts of a distance and a depth on the screen to the measured positions of the scene. If a measured
// position is not visible, its text does not move.
#pragma once

#include "Graphics2d.h"

namespace plom {

class Camera;

class PlacemarkHUDMeasurementsController : public Component {
 public:
  static constexpr Vector3 DefaultDistanceTextPosition{25, 40, 0}, DefaultDepthTextPosition{50, 0, 0};
  Ref<TextGraphic> DistanceText, DepthText;
  Ref<RectTransform> SizeTransform;  // covers the screen; text positions are relative to its centre
  Vector3 DistanceTextWorldPosition{0}, DepthTextWorldPosition{0};

  // These functions move the texts on the screen to their world positions.
  void TranslateDistanceText();
  void TranslateDepthText();
  // These functions return the default position if the world position was not visible.
  const Vector3& DistanceTextPosition() const { return _distanceTextPosition; }
  const Vector3& DepthTextPosition() const { return _depthTextPosition; }

  void OnFirstFrame() override;

 private:
  // Returns the position for a text, or nullopt if the world position is not visible.
  std::optional<Vector3> FindTextPosition(const Vector3& worldPosition, const Vector3& offset) const;
  Ref<Camera> _mainCamera;
  Vector3 _distanceTextPosition = DefaultDistanceTextPosition, _depthTextPosition = DefaultDepthTextPosition;
};

}  // namespace plom

// Moves two texts to where positions of the scene appear on the screen. If a position is not visible, its text stays
// where it was.
#pragma once

#include "Graphics2d.h"

namespace plom {

class Camera;

class PlacemarkHUDMeasurementsController : public Component {
 public:
  static constexpr Vector3 DefaultDistanceTextPosition{25, 40, 0}, DefaultDepthTextPosition{50, 0, 0};
  Ref<TextGraphic> DistanceText, DepthText;
  Ref<RectTransform> SizeTransform;  // as large as the screen; the texts' positions are relative to it
  Vector3 DistanceTextWorldPosition{0}, DepthTextWorldPosition{0};

  void TranslateDistanceText();
  void TranslateDepthText();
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

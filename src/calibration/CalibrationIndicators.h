// Small displays for the calibration, and the compass in the scene.
#pragma once

#include "Graphics2d.h"
#include "LogManager.h"

namespace plom {

// Shows the accuracy of the heading during the walk: the error in degrees, with a colour and a badge.
class AccuracyPanelController : public Component {
 public:
  Ref<SceneObject> AcceptableAccuracyBadge, PoorAccuracyBadge, GoodAccuracyBadge;
  Ref<TextGraphic> Title, Value;

  void SetAccuracy(float degrees);  // 0, NaN and infinity show no text
  void Reset();
  static Colour GetAccuracyColor(float degrees);

 private:
  void ShowBadges(bool isGood, bool isAcceptable, bool isPoor);
};

// The compass in the scene. It floats below the camera and points to the scene's north, which may differ from true
// north.
class CompasController : public Component {
 public:
  static constexpr float COMPASS_METRES_BELOW_CAMERA = 1.5f;

  CompasController();
  void SetCompassState(bool state);

  void OnFirstFrame() override;
  void OnEveryFrame() override;

 private:
  Vector3 PositionBelowCamera() const;

  const LogPtr _log;
  Ref<SceneObject> _cameraTransform;
  std::optional<float> _rotation;  // value of GetOriginRotation() that the compass shows now
};
void BuildCompass(SceneObject& root);  // creates the child "CompasIcon"

// Two arrows that move apart and back again.
class ArrowsMovement : public Component {
 public:
  Ref<SceneObject> Left, Right;
  float Speed = 0.7f;  // units of the parent object per second
  float Max = 0.5f;    // how far each arrow moves outwards, in units of the parent object

  void OnEnabled() override;
  void OnDisabled() override { CancelTimer("Movement"); }
  void Movement();
};

}  // namespace plom

// Small displays of the calibration and of the scene that it has aligned.
#pragma once

#include "Graphics2d.h"
#include "LogManager.h"

namespace plom {

// How exactly the walk tells the heading: degrees in a colour, with one of three badges.
class AccuracyPanelController : public Component {
 public:
  Ref<SceneObject> AcceptableAccuracy, PoorAccuracy, GoodAccuracy;
  Ref<TextGraphic> Title, Value;

  void SetAccuracy(float value);  // nothing is told of 0 and of what is no number
  void Reset();
  static Colour GetAccuracyColor(float value);

 private:
  void ShowBadges(bool isGood, bool isAcceptable, bool isPoor);
};

// The compass in the scene: it floats below the camera and points north, as far as the scene knows it.
class CompasController : public Component {
 public:
  static constexpr float METRES_BELOW_CAMERA = 1.5f;

  CompasController();
  void SetCompassState(bool state);

  void OnFirstFrame() override;
  void OnEveryFrame() override;

 private:
  Vector3 Place() const;

  const LogPtr _log;
  Ref<SceneObject> _cameraTransform;
  std::optional<float> _rotation;  // of the scene's origin, as it is shown
};
void BuildCompass(SceneObject& root);  // with the part "CompasIcon"

// Two arrows that move apart and back again.
class ArrowsMovement : public Component {
 public:
  Ref<SceneObject> Left, Right;
  float Speed = 0.7f;  // units a second
  float Max = 0.5f;

  void OnEnabled() override;
  void OnDisabled() override { CancelTimer("Movement"); }
  void Movement();
};

}  // namespace plom

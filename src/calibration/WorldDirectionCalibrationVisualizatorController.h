// Draws the way that the user shall walk: a strip on the ground, words at its end, and an arrow on the screen that
// leads there. Green while he looks along it.
#pragma once

#include "CalibrationIndicators.h"
#include "Camera.h"
#include "Text3d.h"

namespace plom {

class WorldDirectionCalibrationVisualizatorController : public Component {
 public:
  static constexpr float ERROR_CAMERA_ANGLE = 15;  // degrees off the way, at which it is all red

  Event<> EndPathEvent;  // the user has walked all of it
  Ref<AccuracyPanelController> Accuracy;
  Ref<Graphic> Arrow2d;  // points down at rotation 0

  void Init(float length) { _length = length; }  // metres
  void ShowPath();                               // straight ahead of the camera
  void Reset();
  void SetAccuracy(float degrees);

  Colour GetDirectionColor() const;
  float GetAngleOffset() const;  // degrees between the sight and the way

  void OnCreated() override;
  void OnDestroyed() override;

 private:
  void BuildLine();
  void CreateHint();
  void ValidDirection();
  void CheckDistance();
  void RotationArrow2D() const;
  void RotationHint() const;
  float WalkedMetres() const;

  Ref<SceneObject> _straight;
  Ref<TextRenderer> _hintMeshText;
  Ref<Camera> _camera;
  float _length = 0;
  Vector3 _startCameraPosition{0}, _endPath{0};
};

}  // namespace plom

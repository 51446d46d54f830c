// Shows the path that the user should walk: a strip on the ground, a text at its end, and an arrow on the screen that
// points to the end. Strip and arrow are green while the camera looks along the path.
#pragma once

#include "CalibrationIndicators.h"
#include "Camera.h"
#include "Text3d.h"

namespace plom {

class WorldDirectionCalibrationVisualizatorController : public Component {
 public:
  static constexpr float ERROR_CAMERA_ANGLE = 15;  // degrees from the path at which the colour is fully red

  Event<> EndPathEvent;  // raised when the user has walked the whole length
  Ref<AccuracyPanelController> Accuracy;
  Ref<Graphic> Arrow2d;  // points down at rotation 0

  void Init(float length) { _length = length; }  // metres
  void ShowPath();                               // the path starts at the camera and goes straight ahead
  void Reset();
  void SetAccuracy(float degrees);

  Colour GetDirectionColor() const;
  float GetAngleOffset() const;  // degrees between the camera's heading and the direction to the path's end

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

  Ref<SceneObject> _straight;  // the strip on the ground
  Ref<TextRenderer> _hintMeshText;
  Ref<Camera> _camera;
  float _length = 0;
  Vector3 _startCameraPosition{0}, _endPath{0};
};

}  // namespace plom

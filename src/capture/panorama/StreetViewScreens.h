// The widgets over the pictures of a street: two buttons, a hint that the pictures may be old, and a slider for the
// height of the camera.
#pragma once

#include "AdjustmentCalibrationSliderController.h"
#include "ApplicationOptions.h"
#include "Graphics2d.h"
#include "LogManager.h"

namespace plom {

class StreetViewHUDController : public Component {
 public:
  StreetViewHUDController();
  Event<> CloseRequested, LayersRequested;
  void CloseButtonClicked();
  void LayersButtonClicked();

 private:
  const LogPtr _log;
};
void BuildStreetViewHUD(SceneObject& root);

class StreetViewHeightAdjustmentController : public Component {
 public:
  Ref<AdjustmentCalibrationSliderController> HeightSlider;
  Ref<TextGraphic> HeightLabel;
  FloatEvent OnHeightAdjustmentDone;  // argument: the change of the height in centimetres

  // heightValue is the height of the camera in centimetres.
  void Initialize(float heightValue, MeasurementSystem measurementSystem);

 private:
  void SliderValueChanged(float height);
  void DisplayCameraHeight(float height);

  float _currentHeight = 0;
  MeasurementSystem _measurementSystem = MeasurementSystem::Metric;
};
void BuildStreetViewHeightAdjustment(SceneObject& root);

}  // namespace plom

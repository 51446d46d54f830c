// The screen on which the user corrects the scene by hand. It tells changes only; the application moves the scene.
#pragma once

#include "AdjustmentCalibrationSliderController.h"
#include "AdjustmentControls.h"
#include "ApplicationOptions.h"
#include "Button.h"
#include "FillingTimerController.h"
#include "ISurface.h"

namespace plom {

using HeightAdjustmentDoneEvent = FloatEvent;
using RotationAdjustmentDoneEvent = FloatEvent;
using PositionAdjustmentDoneEvent = Vector3Event;

class AdjustmentCalibrationMenuController : public Component {
 public:
  struct Start {
    float HeightValue = 0;                                // centimetres of the camera above the ground
    float DirectionValue = 0;                             // degrees
    std::function<float()> VerticalDriftResolver;         // metres
    std::function<std::optional<float>()> MeasureHeight;  // metres above the ground; none where it is not seen
    plom::MeasurementSystem MeasurementSystem = plom::MeasurementSystem::Metric;
    bool IsFixedHeightEnabled = false;
    bool IsAutomaticVerticalDriftAdjustmentEnabled = false;
  };

  Ref<AdjustmentCalibrationSliderController> HeightSliderController, DirectionSliderController;
  Ref<plom::DriftScaleController> DriftScaleController;
  Ref<PositionAdjustmentControl> PositionAdjuster;
  Ref<FillingTimerController> CloseTimer;  // closes the screen when nobody touches it
  Ref<Button> AutoHeightAdjustButtonObject;
  Ref<TextGraphic> HeightLabel, RotationLabel, VerticalDriftValueLabel;

  Event<> OnAdjusmentCalibrationMenuCloseReuested;
  Event<> OnConfirmed;                                    // he says so, by the tick; before the one above
  RotationAdjustmentDoneEvent OnRotationAdjustmentDone;   // by how many degrees
  HeightAdjustmentDoneEvent OnHeightAdjustmentDone;       // by how many centimetres
  HeightAdjustmentDoneEvent OnAutoHeightButtonDoneEvent;  // the new height in metres
  PositionAdjustmentDoneEvent OnPositionAdjustmentDone;   // to the right and ahead, metres
  Event<> OnFixVerticalDriftRequested;

  void Initialize(const Start& start);
  void EnablePositionAdjustment(bool state) { PositionAdjuster->Object().SetActive(state); }
  void EnableHeightAdjustment(bool state);
  void AutoHeightAdjustment(float userHeight);  // metres; tells nobody
  void UpdateHeightValue(float userHeight);     // centimetres, likewise

  void CloseButtonClicked();
  void OnAutoHeightAdjustButtonClicked();
  void OnFixVerticalDriftButtonClicked();

  void OnCreated() override;
  void OnDisabled() override;

 private:
  void HeightSliderValueChanged(float newHeight);
  void DirectionSliderValueChanged(float newRotation);
  void PositionAdjusted(const Vector3& delta);
  void UpdateVerticalDrift();
  void ShowRotation(float degrees);

  Start _start;
  float _currentHeight = 0, _currentRotation = 0;
  std::optional<SurfaceGridMode> _surfaceGridMode;  // to be restored
};

void BuildAdjustmentCalibrationScreen(SceneObject& root);

}  // namespace plom

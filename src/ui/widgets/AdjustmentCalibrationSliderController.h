// A slider with an endless scale. The user drags the scale, and a fixed line in the middle shows the value.
#pragma once

#include <functional>
#include <vector>

#include "Recognisers.h"
#include "RectTransform.h"
#include "TypedEvents.h"

namespace plom {

using SliderValueChangedEvent = FloatEvent;

// One mark of the scale: its position, and the range of the scale that it covers, in canvas units.
class ScaleBounds : public Component {
 public:
  static constexpr float HALF_MARK_SPACING = 100;
  float MiddleValue = 0, UpperBound = 0, LowerBound = 0;
  void SetBounds(float middleBounds);  // centres the range on this value
};

// Stores the value of the slider, and changes it when the user drags.
class SliderControl : public Component {
 public:
  enum class Orientation { Horizontal, Vertical };
  float Value = 0;
  float Sensitivity = 1;  // change of the value per pixel
  float MinValue = -720, MaxValue = 720;
  Orientation SliderOrientation = Orientation::Vertical;
  Ref<PointerGesture> Gesture;  // on the same object
  SliderValueChangedEvent SliderValueChandedEvent;

  void OnCreated() override { Gesture = &Object().GetOrAdd<PointerGesture>(); }
  void OnEnabled() override;
  void OnDisabled() override;

 private:
  void PointerUpdated(const PointerEvent& pointer);
};

class AdjustmentCalibrationSliderController : public Component {
 public:
  static constexpr float SCALE_UNIT_HEIGHT = 200;  // distance between two marks, in canvas units
  using MarkTemplate = std::function<ScaleBounds&(SceneObject& container)>;

  Ref<plom::SliderControl> SliderControl;
  MarkTemplate ScaleTemplate;  // adds a mark to the scale
  Ref<RectTransform> ScalesContainer;
  float ScaleSensitive = 1;  // canvas units per unit of the value
  SliderValueChangedEvent OnSliderValueChanged;

  // Shows an initial value, which may be outside the limits, and rebuilds the scale around this value. Raises no event.
  void Initialize(float initialValue);
  void SetSliderValue(float value);  // clamped to the limits
  void ResetSliderValue();           // sets the value to 0 without an event; the marks stay as they are

 private:
  void SliderValueChanged(float value);
  void SetScalesContainerPos(float value);  // moves the scale so that the line in the middle shows this value
  void RebuildScaleAround(float value);
  void ExtendScaleTo(float value);
  void CreateScale(float middleBounds);  // adds a mark at this position to the end of _scales

  std::vector<Ref<ScaleBounds>> _scales;  // the marks, from the lowest to the highest position
};

// Adds a slider that the user can drag anywhere on its background. Its limits are -largestValue and largestValue.
// Choose limits that include the initial value: otherwise, the slider jumps to the nearer limit when the user drags.
AdjustmentCalibrationSliderController& AddEndlessSlider(SceneObject& parent, std::string name,
                                                        SliderControl::Orientation orientation,
                                                        float canvasUnitsPerValue, float largestValue);

}  // namespace plom

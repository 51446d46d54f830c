// A slider with an endless scale, which moves under the finger while its middle line stands still.
#pragma once

#include <functional>
#include <vector>

#include "Recognisers.h"
#include "RectTransform.h"
#include "TypedEvents.h"

namespace plom {

using SliderValueChangedEvent = FloatEvent;

// One mark of the scale and the stretch that it covers, in canvas units.
class ScaleBounds : public Component {
 public:
  static constexpr float HALF_HEIGHT = 100;
  float MiddleValue = 0, UpperBound = 0, LowerBound = 0;
  void SetBounds(float middleBounds);
};

// Holds the value that a finger drags.
class SliderControl : public Component {
 public:
  enum class Orientation { Horizontal, Vertical };
  float Value = 0;
  float Sensitivity = 1;  // values a pixel
  float MinValue = -720, MaxValue = 720;
  Orientation SliderOrientation = Orientation::Vertical;
  Ref<PointerGesture> Gesture;  // on the same object
  SliderValueChangedEvent SliderValueChandedEvent;

  void OnCreated() override { Gesture = &Object().GetOrAdd<PointerGesture>(); }
  void OnEnabled() override;
  void OnDisabled() override;

 private:
  void PointerUpdated(const PointerEvent& finger);
};

class AdjustmentCalibrationSliderController : public Component {
 public:
  static constexpr float SCALE_UNIT_HEIGHT = 200;  // canvas units between two marks
  using MarkTemplate = std::function<ScaleBounds&(SceneObject& container)>;

  Ref<plom::SliderControl> SliderControl;
  MarkTemplate ScaleTemplate;
  Ref<RectTransform> ScalesContainer;
  float ScaleSensitive = 1;  // canvas units a value
  SliderValueChangedEvent OnSliderValueChanged;

  // At the opening value, which no limit cuts; without the event, and as often as wanted.
  void Initialize(float initialValue);
  void SetSliderValue(float value);  // within the limits
  void ResetSliderValue();           // to 0, without the event

 private:
  void SliderValueChanged(float value);
  void SetScalesContainerPos(float value);
  void BuildScale(float value);
  void ExtendScale(float value);
  void CreateScale(float middleBounds);

  std::vector<Ref<ScaleBounds>> _scales;  // from the lowest to the highest
};

// Dragged anywhere on its glass, the scale follows the finger. The opening value may lie beyond the limits, the next
// drag then jumps to them: choose them wide.
AdjustmentCalibrationSliderController& AddEndlessSlider(SceneObject& parent, std::string name,
                                                        SliderControl::Orientation orientation,
                                                        float canvasUnitsPerValue, float largestValue);

}  // namespace plom

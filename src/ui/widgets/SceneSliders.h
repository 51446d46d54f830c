// The sliders over the scene. The user can drag anywhere on a slider's area, not only the handle.
#pragma once

#include "GreyOut.h"
#include "Recognisers.h"
#include "Slider.h"
#include "TypedEvents.h"

namespace plom {

class ISceneSlider {
 public:
  virtual ~ISceneSlider() = default;
  FloatEvent ValueChanged;
  virtual void InitData(float initialData) = 0;    // sets the initial value
  virtual void ChangeSliderState(bool state) = 0;  // shows or hides the slider
  virtual void ResetValue() = 0;                   // sets the slider to the initial value again
};

class SliderController : public Component, public ISceneSlider {
 public:
  Ref<plom::Slider> Slider;
  float Sensitivity = 0.002f;  // change of the value per pixel
  Ref<PointerGesture> DragArea;
  bool IsDraggedHorizontally = false;  // false if vertical drags change the value

  void InitData(float initialData) override;
  void ChangeSliderState(bool state) override;
  void ResetValue() override;

  void OnFirstFrame() override;

 private:
  void PointerUpdated(const PointerEvent& event);
  float _initialData = 0;  // the initial value, which ResetValue() restores
  float _value = 0;
};

// Sets the initial values of both sliders: the complete scene is visible, without transparency.
class SceneSliderController : public Component {
 public:
  static constexpr float TRANSPARENCY_DEFAULT_VALUE = 1.0f;
  static constexpr float CROSS_SECTION_DEFAULT_VALUE = 0.0f;
  Ref<SliderController> TransparencySliderController, CrossSectionSliderController;
  void OnFirstFrame() override;
};

// Dims the sliders when IDLE_DELAY has passed since the last release, even if the user is pressing them again. A press
// on dimmed sliders restores their colours.
class SliderFadeController : public Component {
 public:
  static constexpr double IDLE_DELAY = 0.5;  // seconds
  Ref<PointerGesture> DragArea;
  std::vector<Ref<ImagesGreyOut>> SliderDimmers;

  void CountdownSliderIdle();  // dims the sliders after IDLE_DELAY
  void OnFirstFrame() override;

 private:
  void PointerPressed(const PointerEvent& event);
  void PointerReleased(const PointerEvent&) { CountdownSliderIdle(); }
};

}  // namespace plom

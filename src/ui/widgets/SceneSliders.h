// The sliders over the scene. The user can drag anywhere on their area.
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
  virtual void InitData(float initialData) = 0;
  virtual void ChangeSliderState(bool state) = 0;
  virtual void ResetValue() = 0;
};

class SliderController : public Component, public ISceneSlider {
 public:
  Ref<plom::Slider> Slider;
  float Sensitivity = 0.002f;  // change of the value per pixel
  Ref<PointerGesture> DragArea;
  bool IsTopToBottom = false;  // true: horizontal drags change the value, false: vertical ones

  void InitData(float initialData) override;
  void ChangeSliderState(bool state) override;
  void ResetValue() override;

  void OnFirstFrame() override;

 private:
  void PointerUpdated(const PointerEvent& event);
  float _initialData = 0;
  float _value = 0;
};

// Sets the initial values of both sliders: the scene is opaque and not cut.
class SceneSliderController : public Component {
 public:
  static constexpr float TRANSPARENCY_DEFAULT_VALUE = 1.0f;
  static constexpr float CROSS_SECTION_DEFAULT_VALUE = 0.0f;
  Ref<SliderController> TransparencySliderController, CrossSectionSliderController;
  void OnFirstFrame() override;
};

// Dims the sliders when the user has not touched them for a while.
class SliderFadeController : public Component {
 public:
  static constexpr double IDLE_DELAY = 0.5;  // seconds
  Ref<PointerGesture> DragArea;
  std::vector<Ref<ImagesGreyOut>> TransparencyRegulators;

  void CountdownSliderIdle();
  void OnFirstFrame() override;

 private:
  void PointerPressed(const PointerEvent& event);
  void PointerReleased(const PointerEvent&) { CountdownSliderIdle(); }
};

}  // namespace plom

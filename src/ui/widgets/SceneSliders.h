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
  bool IsDraggedHorizontally = false;  // if false, vertical drags change the value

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

// Dims the sliders IDLE_DELAY after the user has released them, even if the user has pressed them again by then. A
// press on dimmed sliders restores them.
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

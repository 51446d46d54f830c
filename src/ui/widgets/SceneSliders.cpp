/*
 * Turns drags over the scene into slider values from 0 to 1, and dims the sliders when they are
 * idle. A drag changes _value, which is passed to the slider, and the slider's own event is then
 * forwarded through ValueChanged. InitData stores the value to which ResetValue returns.
 */
#include "SceneSliders.h"

namespace plom {

void SliderController::OnFirstFrame() {
  DragArea->Moved.AddListener(this, &SliderController::PointerUpdated);
  Slider->ValueChanged.AddListener(this, [this](float value) { ValueChanged.Invoke(value); });
}

void SliderController::InitData(float initialData) {
  _initialData = initialData;
  ResetValue();
}

void SliderController::ResetValue() {
  _value = _initialData;
  Slider->SetValue(_initialData);
}

void SliderController::ChangeSliderState(bool state) { Slider->Object().SetActive(state); }

void SliderController::PointerUpdated(const PointerEvent& event) {
  const Vector2 valueChange = (event.Position - event.PreviousPosition) * Sensitivity;
  // A drag of 100 pixels at a sensitivity of 0.002 changes the value by 0.2. Because the sum
  // itself is clamped, movement beyond an end is not stored, and the value reacts at once when the
  // drag turns back.
  _value = std::clamp(_value + (IsDraggedHorizontally ? valueChange.x : valueChange.y), 0.0f, 1.0f);
  Slider->SetValue(_value);
}

void SceneSliderController::OnFirstFrame() {
  TransparencySliderController->InitData(TRANSPARENCY_DEFAULT_VALUE);
  CrossSectionSliderController->InitData(CROSS_SECTION_DEFAULT_VALUE);
}

void SliderFadeController::OnFirstFrame() {
  DragArea->Pressed.AddListener(this, &SliderFadeController::PointerPressed);
  DragArea->Released.AddListener(this, &SliderFadeController::PointerReleased);
  CountdownSliderIdle();
}

void SliderFadeController::CountdownSliderIdle() {
  if (!IsEnabled()) return;
  StartTimer("GreyOutSliderAfterDelay", IDLE_DELAY, [this] {
    for (const auto& dimmer : SliderDimmers) dimmer->SetGreyOutAlpha();
  });
}

void SliderFadeController::PointerPressed(const PointerEvent&) {
  const bool isNoSliderDimmed = std::all_of(SliderDimmers.begin(), SliderDimmers.end(),
                                            [](const auto& dimmer) { return dimmer->IsNotGreyOut(); });
  // One dimmed slider is enough to restore all of them.
  if (isNoSliderDimmed) return;
  for (const auto& dimmer : SliderDimmers) dimmer->SetNormalAlpha();
}

}  // namespace plom

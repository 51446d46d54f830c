// Lifts or lowers the scene against the terrain: by an endless scale, by a typed number, back to 0 by a double tap. The
// scene follows at once.
#pragma once

#include "AdjustmentCalibrationSliderController.h"
#include "ApplicationOptionsManager.h"
#include "Rows.h"

namespace plom {

class SurfaceOffsetController : public Component {
 public:
  static constexpr float OFFSET_THRESHOLD = 10;  // metres from which on one decimal is enough
  Event<> OnSurfaceOffsetClosedEvent;            // whoever opened the screen destroys it

  Ref<AdjustmentCalibrationSliderController> Slider;
  Ref<InputField> OffsetInputField;
  Ref<SceneObject> DoubleTapResettingTip;
  Ref<RectTransform> OffsetBar;  // from the middle of its place, upwards for what lifts
  Ref<TapGesture> TapRecognizer;

  void Initialize(std::shared_ptr<ApplicationOptionsManager> applicationOptionsManager);  // once
  void Close();
  static std::string OffsetText(float metres, MeasurementSystem system);

 private:
  void SurfaceOffsetChanged(float metres);
  void OffsetChangedManually(const std::string& text);
  void ResetOffset();
  void Show(float metres) const;
  void Save() const;

  std::shared_ptr<ApplicationOptionsManager> _applicationOptionsManager;
  MeasurementSystem _measurementSystem = MeasurementSystem::Metric;
  float _offset = 0;
};

void BuildSurfaceOffsetScreen(SceneObject& root);

}  // namespace plom

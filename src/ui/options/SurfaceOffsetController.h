// Edits the surface offset: how far objects with an absolute height are lowered relative to the terrain. The user drags
// a scale or types a number. A double tap resets the offset to 0. The scene changes at once.
#pragma once

#include "AdjustmentCalibrationSliderController.h"
#include "ApplicationOptionsManager.h"
#include "Rows.h"

namespace plom {

class SurfaceOffsetController : public Component {
 public:
  static constexpr float OFFSET_THRESHOLD = 10;  // metres or inches, as shown; larger offsets have one decimal
  Event<> OnSurfaceOffsetClosedEvent;            // raised when the screen closes; its owner must destroy it

  Ref<AdjustmentCalibrationSliderController> Slider;
  Ref<InputField> OffsetInputField;
  Ref<SceneObject> DoubleTapResettingTip;
  Ref<RectTransform> OffsetBar;  // starts at the centre and grows upwards for positive offsets
  Ref<TapGesture> TapRecognizer;

  void Initialize(std::shared_ptr<ApplicationOptionsManager> applicationOptionsManager);  // call this only once
  void Close();
  static std::string OffsetText(float metres, MeasurementSystem system);

 private:
  void SurfaceOffsetChanged(float metres);
  void OffsetChangedManually(const std::string& text);  // called when the user has typed an offset
  void ResetOffset();
  void Show(float metres) const;
  void Save() const;

  std::shared_ptr<ApplicationOptionsManager> _applicationOptionsManager;
  MeasurementSystem _measurementSystem = MeasurementSystem::Metric;
  float _offset = 0;  // metres
};

void BuildSurfaceOffsetScreen(SceneObject& root);

}  // namespace plom

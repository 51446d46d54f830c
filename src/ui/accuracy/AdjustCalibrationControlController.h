// A button over the scene that shows how exactly it stands, and asks to adjust it.
#pragma once

#include "PositionAccuracyManager.h"

namespace plom {

class AdjustCalibrationControlController : public Component {
 public:
  Ref<SceneObject> NormalIndicator, WarningIndicator, ErrorIndicator;
  Event<> OnAdjustCalibrationRequested;

  void AdjustCalibrationButtonClicked() { OnAdjustCalibrationRequested.Invoke(); }

  void OnFirstFrame() override;

 private:
  void PositionStateChanged(AccuracyState state);
};

AdjustCalibrationControlController& AddAdjustCalibrationControl(SceneObject& parent);

}  // namespace plom

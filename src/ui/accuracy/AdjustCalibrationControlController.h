// A button over the scene. It shows how accurate the scene's position is, and requests the screen for adjusting it.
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

// Moving and turning the scene by hand, and the compass display.
#pragma once

#include "MainScenePart.h"

namespace plom {

class Adjustment : public MainScenePart {
 public:
  void CreateAdjustCalibrationScreen() {
    Missing("the adjustment of the calibration"), TriggerEvent(MainSceneEvent::CloseAdjustCalibrationRequested);
  }
  void DestroyAdjustCalibrationScreen() {}
  void ShowCompass() { Missing("the compass display"); }
  void HideCompass() {}
};

}  // namespace plom

// Controls for the calibration by walking. There is one set for portrait and one for landscape.
#pragma once

#include "Graphics2d.h"

namespace plom {

// A warning that is hidden automatically after some seconds.
class WarningHintTimerController : public Component {
 public:
  Ref<TextGraphic> Message;

  void Show(float appearanceTime);  // seconds
  float Hide();                     // returns the remaining seconds
  void SetHintMessage(std::string text) { Message->SetText(std::move(text)); }

  void OnEveryFrame() override;

 private:
  float _timer = 0;                // seconds since Show()
  float _appearanceThreshold = 0;  // seconds until the warning is hidden
};

class WalkOrientationAdapter : public Component {
 public:
  Ref<WarningHintTimerController> BadAccuracyHint;
  Ref<SceneObject> ResetButton, TryAgainButton;

  bool IsResetButtonActive() const { return ResetButton->IsActiveSelf(); }
  bool IsTryAgainButtonActive() const { return TryAgainButton->IsActiveSelf(); }
  bool IsWarningHintActive() const { return BadAccuracyHint->Object().IsActiveSelf(); }
  void SetResetButtonState(bool isVisible) { ResetButton->SetActive(isVisible); }
  void SetTryAgainButtonState(bool isVisible) { TryAgainButton->SetActive(isVisible); }
};

}  // namespace plom

// The walk step's controls, upright or lying.
#pragma once

#include "Graphics2d.h"

namespace plom {

// A warning that goes by itself.
class WarningHintTimerController : public Component {
 public:
  Ref<TextGraphic> Message;

  void Show(float appearanceTime);  // seconds
  float Hide();                     // the seconds it still had
  void SetHintMessage(std::string text) { Message->SetText(std::move(text)); }

  void OnEveryFrame() override;

 private:
  float _timer = 0;
  float _appearanceThreshold = 0;
};

class WalkOrientationAdapter : public Component {
 public:
  Ref<WarningHintTimerController> BadAccuracyHint;
  Ref<SceneObject> ResetButton, TryAgainButton;

  bool IsResetButtonActive() const { return ResetButton->IsActiveSelf(); }
  bool IsTryAgainButtonActive() const { return TryAgainButton->IsActiveSelf(); }
  bool IsWarningHintActive() const { return BadAccuracyHint->Object().IsActiveSelf(); }
  void SetResetButtonState(bool isShown) { ResetButton->SetActive(isShown); }
  void SetTryAgainButtonState(bool isShown) { TryAgainButton->SetActive(isShown); }
};

}  // namespace plom

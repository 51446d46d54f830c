/*
 * Shows a warning for a limited time. Show() restarts the count, each frame adds to it, and Hide()
 * returns the rest for another warning to use.
 */
#include "WalkOrientationAdapter.h"

#include "Clock.h"

namespace plom {

void WarningHintTimerController::Show(float appearanceTime) {
  _timer = 0;
  _appearanceThreshold = appearanceTime;
  Object().SetActive(true);
}

float WarningHintTimerController::Hide() {
  Object().SetActive(false);
  return _appearanceThreshold - std::exchange(_timer, 0.0f);
}

void WarningHintTimerController::OnEveryFrame() {
  _timer += static_cast<float>(CurrentClock().FrameDelta());
  if (_timer >= _appearanceThreshold) Hide();
}

}  // namespace plom

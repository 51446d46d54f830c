#include "FillingTimerController.h"

#include "Clock.h"

namespace plom {

void FillingTimerController::ResetTimer() {
  _timer = 0;
  CircleImage->SetFill(ImageGraphic::FillMethod::Radial, 0);
}

void FillingTimerController::OnEveryFrame() {
  const auto passed = static_cast<float>(CurrentClock().FrameDelta());
  _timer += passed;
  if (_timer > DelayTime)
    CircleImage->SetFill(ImageGraphic::FillMethod::Radial, CircleImage->FillAmount() + passed / AnimationTime);
  if (_timer < AnimationTime + DelayTime) return;
  ResetTimer();  // first: the action may close the screen
  OnTimerEnd.Invoke();
}

}  // namespace plom

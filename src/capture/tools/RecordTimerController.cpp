#include "RecordTimerController.h"

#include "Clock.h"
#include "Text.h"

namespace plom {

void RecordTimerController::SetTimerValue(double seconds) {
  const auto whole = static_cast<int>(seconds);
  TimerText->SetText(Format("{0:D2} : {1:D2}", whole / 60 % 60, whole % 60));
}

void RecordTimerController::FillCircle(float step) {
  const float grown = static_cast<float>(CurrentClock().FrameDelta()) * step / static_cast<float>(RecordingLength);
  TimerCircleImage->SetFill(ImageGraphic::FillMethod::Radial, TimerCircleImage->FillAmount() + grown);
}

void RecordTimerController::ResetTimer() {
  TimerCircleImage->SetFill(ImageGraphic::FillMethod::Radial, 0);
  SetTimerValue(0);
}

}  // namespace plom

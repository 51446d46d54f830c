#include "RecordTimerController.h"

#include "Clock.h"
#include "Text.h"

namespace plom {

void RecordTimerController::SetTimerValue(double seconds) {
  const auto wholeSeconds = static_cast<int>(seconds);
  TimerText->SetText(Format("{0:D2} : {1:D2}", wholeSeconds / 60 % 60, wholeSeconds % 60));
}

void RecordTimerController::FillCircle(float speed) {
  const float addedFraction =
      static_cast<float>(CurrentClock().FrameDelta()) * speed / static_cast<float>(RecordingLength);
  TimerCircleImage->SetFill(ImageGraphic::FillMethod::Radial, TimerCircleImage->FillAmount() + addedFraction);
}

void RecordTimerController::ResetTimer() {
  TimerCircleImage->SetFill(ImageGraphic::FillMethod::Radial, 0);
  SetTimerValue(0);
}

}  // namespace plom

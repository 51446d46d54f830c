#include "FillingTimerController.h"

#include "Clock.h"
#include "TapGuard.h"
#include "WidgetTemplates.h"

namespace plom {

void FillingTimerController::ResetTimer() {
  _timer = 0;
  CircleImage->SetFill(ImageGraphic::FillMethod::Radial, 0);
}

void FillingTimerController::OnEveryFrame() {
  const auto elapsed = static_cast<float>(CurrentClock().FrameDelta());
  _timer += elapsed;
  if (_timer > DelayTime)
    CircleImage->SetFill(ImageGraphic::FillMethod::Radial, CircleImage->FillAmount() + elapsed / AnimationTime);
  if (_timer < AnimationTime + DelayTime) return;
  ResetTimer();  // before the event, as a listener may close the screen
  constexpr double CLOSING_SECONDS = 0.1;
  const Rectangle button = RectOf(Object()).ScreenRectangle();
  IgnoreLateTap(button.Centre(), glm::length(button.Size()) / 2, CLOSING_SECONDS);
  OnTimerEnd.Invoke();
}

FillingTimerController& AddCountdown(SceneObject& button, Colour colour) {
  auto& circle = AddImage(button, "Countdown", colour);
  circle.SetSprite(DiscSprite());
  circle.IsHittable = false;
  RectOf(circle.Object()).Stretch();
  circle.Object().SetAsFirstSibling();
  auto& timer = circle.Object().Add<FillingTimerController>();
  timer.CircleImage = &circle;
  timer.ResetTimer();
  return timer;
}

}  // namespace plom

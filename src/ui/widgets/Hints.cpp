#include "Hints.h"

#include "Button.h"
#include "Clock.h"

namespace plom {

void HintsController::OnFirstFrame() { StartRoutine(Show(this)); }

Routine HintsController::Show(Ref<HintsController> controller) {
  co_yield Seconds{controller->DelayTime};
  controller->Hint->SetActive(true);
  co_yield Seconds{controller->LifeTime};
  controller->Hint->SetActive(false);
}

void HintsController::OnDisabled() {
  StopAllRoutines();
  if (Hint) Hint->SetActive(false);
}

void DisclaimerController::OnCreated() {
  if (auto* button = Object().Get<Button>()) button->Clicked.AddListener(this, &DisclaimerController::ClickScreenEvent);
}

void DisclaimerController::OnEveryFrame() {
  _timer += static_cast<float>(CurrentClock().FrameDelta());
  if (_timer >= LIFE_TIME) ClickScreenEvent();
}

}  // namespace plom

#include "TooltipController.h"

#include "SceneExtensions.h"

namespace plom {

constexpr const char* TIMER = "Tooltip";

void TooltipController::OnFocusEnter() {
  constexpr double DELAY_SECONDS = 1;
  StartTimer(TIMER, DELAY_SECONDS, [this] { Show(); });
}

void TooltipController::OnFocusExit() {
  CancelTimer(TIMER);
  Destroy(std::exchange(_instance, nullptr));
}

void TooltipController::Show() {
  constexpr float BEFORE_OBJECT = 0.2f;  // metres
  if (!Tooltip) throw std::logic_error("The tooltip template should be set.");
  _instance = Instantiate(Tooltip, "Tooltip");
  if (CursorState && CursorState->IsGazingAtObject())
    _instance->SetPosition(CursorState->GetFocusPoint() - MainCamera().Forward() * BEFORE_OBJECT);
  AddToRoot(*_instance);
}

}  // namespace plom

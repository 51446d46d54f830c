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
  Destroy(std::exchange(_shownTooltip, nullptr));
}

void TooltipController::Show() {
  constexpr float METRES_IN_FRONT = 0.2f;
  if (!Tooltip) throw std::logic_error("The tooltip template should be set.");
  _shownTooltip = Instantiate(Tooltip, "Tooltip");
  if (CursorState && CursorState->IsGazingAtObject())
    _shownTooltip->SetPosition(CursorState->GetFocusPoint() - MainCamera().Forward() * METRES_IN_FRONT);
  AddToRoot(*_shownTooltip);
}

}  // namespace plom

/*
 * Starts a one-second timer on focus, whose end creates the tooltip from the template; losing
 * focus cancels the timer and destroys the tooltip.
 */
#include "TooltipController.h"

#include "SceneExtensions.h"

namespace plom {

constexpr const char* TOOLTIP_TIMER = "Tooltip";

void TooltipController::OnFocusEnter() {
  constexpr double DELAY_SECONDS = 1;
  StartTimer(TOOLTIP_TIMER, DELAY_SECONDS, [this] { Show(); });
}

void TooltipController::OnFocusExit() {
  CancelTimer(TOOLTIP_TIMER);
  Destroy(std::exchange(_shownTooltip, nullptr));
}

void TooltipController::Show() {
  constexpr float METRES_TOWARDS_USER = 0.2f;
  if (!Tooltip) throw std::logic_error("The tooltip template should be set.");
  _shownTooltip = Instantiate(Tooltip, "Tooltip");
  // Without a gaze point, the tooltip keeps the position that Instantiate() gave it.
  if (CursorState && CursorState->IsGazingAtObject())
    _shownTooltip->SetPosition(CursorState->GetFocusPoint() - MainCamera().Forward() * METRES_TOWARDS_USER);
  AddToRoot(*_shownTooltip);
}

}  // namespace plom

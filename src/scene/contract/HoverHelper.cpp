#include "HoverHelper.h"

#include "PointerTracker.h"

namespace plom {

void HoverHelper::OnCreated() {
  auto& tracker = Object().Ensure<PointerTracker>();
  tracker.CentrePointerOnly = true;
  tracker.Over.AddListener(this, [this](const PointerEvent&) { OnFocusEnter(); });
  tracker.Out.AddListener(this, [this](const PointerEvent&) { OnFocusExit(); });
  _isInFocus = tracker.IsOver();
}

void HoverHelper::OnFocusEnter() {
  _isInFocus = true;
  OnObjectGetFocus.Invoke();
}

void HoverHelper::OnFocusExit() {
  _isInFocus = false;
  OnObjectLostFocus.Invoke();
}

}  // namespace plom

#include "HoverHelper.h"

namespace plom {

void AddFocusListener(SceneObject& object, IFocusListener& listener) {
  auto& hoverHelper = object.GetOrAdd<HoverHelper>();
  std::erase_if(hoverHelper._focusListeners, [](const auto& existing) { return !existing; });
  hoverHelper._focusListeners.emplace_back(&listener);
  if (hoverHelper._isInFocus) listener.OnFocusEnter();
}

void HoverHelper::OnFocusEnter() {
  _isInFocus = true;
  for (const auto& listener : std::vector(_focusListeners))
    if (listener) listener->OnFocusEnter();
  OnObjectGetFocus.Invoke();
}

void HoverHelper::OnFocusExit() {
  _isInFocus = false;
  for (const auto& listener : std::vector(_focusListeners))
    if (listener) listener->OnFocusExit();
  OnObjectLostFocus.Invoke();
}

}  // namespace plom

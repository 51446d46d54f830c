#include "HoverHelper.h"

namespace plom {

void AddFocusListener(SceneObject& object, IFocusListener& listener) {
  auto& hover = object.GetOrAdd<HoverHelper>();
  std::erase_if(hover._focusListeners, [](const auto& existing) { return !existing; });
  hover._focusListeners.emplace_back(&listener);
  if (hover._isInFocus) listener.OnFocusEnter();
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

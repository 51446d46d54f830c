#include "HoverHelper.h"

namespace plom {

void AddFocusListener(SceneObject& object, IFocusListener& listener) {
  auto& hover = object.GetOrAdd<HoverHelper>();
  std::erase_if(hover._listeners, [](const auto& existing) { return !existing; });
  hover._listeners.emplace_back(&listener);
  if (hover._isInFocus) listener.OnFocusEnter();
}

void HoverHelper::OnFocusEnter() {
  _isInFocus = true;
  for (const auto& listener : std::vector(_listeners))
    if (listener) listener->OnFocusEnter();
  OnObjectGetFocus.Invoke();
}

void HoverHelper::OnFocusExit() {
  _isInFocus = false;
  for (const auto& listener : std::vector(_listeners))
    if (listener) listener->OnFocusExit();
  OnObjectLostFocus.Invoke();
}

}  // namespace plom

#include "HoverHelper.h"

namespace plom {

void AddFocusListener(SceneObject& object, IFocusListener& follower) {
  auto& hover = object.GetOrAdd<HoverHelper>();
  std::erase_if(hover._followers, [](const auto& known) { return !known; });
  hover._followers.emplace_back(&follower);
  if (hover._isInFocus) follower.OnFocusEnter();
}

void HoverHelper::OnFocusEnter() {
  _isInFocus = true;
  for (const auto& follower : std::vector(_followers))
    if (follower) follower->OnFocusEnter();
  OnObjectGetFocus.Invoke();
}

void HoverHelper::OnFocusExit() {
  _isInFocus = false;
  for (const auto& follower : std::vector(_followers))
    if (follower) follower->OnFocusExit();
  OnObjectLostFocus.Invoke();
}

}  // namespace plom

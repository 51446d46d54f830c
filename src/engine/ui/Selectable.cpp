#include "Selectable.h"

namespace plom {

bool Selectable::IsInteractable() const {
  if (!_interactable) return false;
  for (const SceneObject* object = &Object(); object; object = object->Parent())
    if (const auto* group = object->Get<CanvasGroup>(); group && group->IsEnabled() && !group->Interactable)
      return false;
  return true;
}

void Selectable::SetInteractable(bool interactable) {
  _interactable = interactable;
  if (!interactable) Cancel();
  ShowState();
}

void Selectable::OnEveryFrame() {
  if (IsInteractable() != _wasInteractable) ShowState();  // a group above has changed
}

void Selectable::OnPressed(const PointerEvent&) {
  if (!IsInteractable()) return SetState(GestureState::Failed);
  _isPressed = true;
  ShowState();
}

// A click ends on the widget where it began.
void Selectable::OnReleased(const PointerEvent& finger) {
  const bool isClick = std::exchange(_isPressed, false) && State() == GestureState::Possible && finger.Hit.Target &&
                       finger.Hit.Target->IsChildOf(Object());
  ShowState();
  if (!isClick) return;
  SetState(GestureState::Ended);
  OnClicked();
}

void Selectable::OnCancelled() {
  _isPressed = false;
  ShowState();
}

void Selectable::ShowState() {
  _wasInteractable = IsInteractable();
  Graphic* target = Target ? Target.Get() : Object().Get<Graphic>();
  if (target) target->SetStateTint(!_wasInteractable ? DisabledColour : _isPressed ? PressedColour : NormalColour);
}

void Selectable::CopyTo(Component& copy, const CopyMap& map) const {
  Gesture::CopyTo(copy, map);
  auto& selectable = static_cast<Selectable&>(copy);
  selectable.NormalColour = NormalColour;
  selectable.PressedColour = PressedColour;
  selectable.DisabledColour = DisabledColour;
  selectable.Target = map.Find(Target);
  selectable._interactable = _interactable;
}

}  // namespace plom

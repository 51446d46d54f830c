#include "Selectable.h"

#include "Clock.h"

namespace plom {
namespace {
Ref<Selectable> selected;
}  // namespace

bool Selectable::IsSelected() const { return selected == this; }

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

void Selectable::OnEnabled() {
  _shown.reset();
  ShowState();
}

void Selectable::OnEveryFrame() {
  if (IsSelected() && Fingers().empty() && PressedFingerCount() > 0) selected = nullptr;
  ShowState();  // also when a group above or a colour has changed
}

void Selectable::OnPressed(const PointerEvent&) {
  if (!IsInteractable()) return SetState(GestureState::Failed);
  _isPressed = true;
  selected = this;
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

Colour Selectable::StateColour() const {
  if (!IsInteractable()) return DisabledColour;
  if (_isPressed) return PressedColour;
  if (IsSelected() && SelectedColour) return *SelectedColour;
  return _isHighlighted && HighlightedColour ? *HighlightedColour : NormalColour;
}

void Selectable::ShowState() {
  const Colour wanted = StateColour();
  if (_shown == wanted) return;
  const double now = CurrentClock().FrameSeconds();
  if (!_shown || wanted != _fadeEnd) {
    _fadeStart = _shown.value_or(wanted);
    _fadeEnd = wanted;
    _fadeSince = now;
  }
  const auto seconds = static_cast<float>(now - _fadeSince);
  _shown = seconds < FadeSeconds ? Mix(_fadeStart, _fadeEnd, seconds / FadeSeconds) : wanted;
  if (Graphic* target = Target ? Target.Get() : Object().Get<Graphic>()) target->SetStateTint(*_shown);
}

void Selectable::CopyTo(Component& copy, const CopyMap& map) const {
  Gesture::CopyTo(copy, map);
  auto& selectable = static_cast<Selectable&>(copy);
  selectable.NormalColour = NormalColour;
  selectable.HighlightedColour = HighlightedColour;
  selectable.SelectedColour = SelectedColour;
  selectable.FadeSeconds = FadeSeconds;
  selectable.PressedColour = PressedColour;
  selectable.DisabledColour = DisabledColour;
  selectable.Target = map.Find(Target);
  selectable._interactable = _interactable;
}

}  // namespace plom

#include "Selectable.h"

#include "Clock.h"

namespace plom {
namespace {
Ref<Selectable> selectedWidget;
}  // namespace

bool Selectable::IsSelected() const { return selectedWidget == this; }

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
  UpdateColour();
}

void Selectable::OnEnabled() {
  _currentColour.reset();
  UpdateColour();
}

void Selectable::OnEveryFrame() {
  if (IsSelected() && Pointers().empty() && PressedPointerCount() > 0) selectedWidget = nullptr;
  UpdateColour();  // a CanvasGroup around the widget or a colour may have changed
}

void Selectable::OnPressed(const PointerEvent&) {
  if (!IsInteractable()) return SetState(GestureState::Failed);
  _isPressed = true;
  selectedWidget = this;
  UpdateColour();
}

// A press only counts as a click if the pointer is still on the widget at the release.
void Selectable::OnReleased(const PointerEvent& pointer) {
  const bool isClick = std::exchange(_isPressed, false) && State() == GestureState::Possible && pointer.Hit.HitObject &&
                       pointer.Hit.HitObject->IsChildOf(Object());
  UpdateColour();
  if (!isClick) return;
  SetState(GestureState::Ended);
  OnClicked();
}

void Selectable::OnCancelled() {
  _isPressed = false;
  UpdateColour();
}

Colour Selectable::StateColour() const {
  if (!IsInteractable()) return DisabledColour;
  if (_isPressed) return PressedColour;
  if (IsSelected() && SelectedColour) return *SelectedColour;
  return _isHighlighted && HighlightedColour ? *HighlightedColour : NormalColour;
}

void Selectable::UpdateColour() {
  const Colour newColour = StateColour();
  if (_currentColour == newColour) return;
  const double now = CurrentClock().FrameStartedAt();
  if (!_currentColour || newColour != _fadeEndColour) {
    _fadeStartColour = _currentColour.value_or(newColour);
    _fadeEndColour = newColour;
    _fadeStartedAt = now;
  }
  const auto fadingSeconds = static_cast<float>(now - _fadeStartedAt);
  _currentColour =
      fadingSeconds < FadeSeconds ? Mix(_fadeStartColour, _fadeEndColour, fadingSeconds / FadeSeconds) : newColour;
  if (Graphic* colouredGraphic = TintedGraphic ? TintedGraphic.Get() : Object().Get<Graphic>())
    colouredGraphic->SetStateTint(*_currentColour);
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
  selectable.TintedGraphic = map.Find(TintedGraphic);
  selectable._interactable = _interactable;
}

}  // namespace plom

/*
 * Tracks whether a widget is pressed, selected or disabled, and fades the tint of its graphic to
 * match. Pointer events change the flags, StateColour picks one colour from them, and UpdateColour
 * moves the shown colour towards it. A fade only advances when UpdateColour runs, which is why
 * OnEveryFrame calls it. The selection is a single reference shared by all widgets, so selecting
 * one deselects the previous one.
 */
#include "Selectable.h"

#include "Clock.h"

namespace plom {
namespace {
Ref<Selectable> selectedWidget;
}  // namespace

bool Selectable::IsSelected() const { return selectedWidget == this; }

bool Selectable::IsInteractable() const {
  if (!_interactable) return false;
  // The walk starts at the widget's own object, and groups that are not enabled have no effect.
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
  _shownColour.reset();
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
  // The exchange comes first so that the pressed flag is cleared whatever the other conditions
  // give. A gesture that has left the Possible state, such as a slider being dragged, produces no
  // click.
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
  // The order sets the priority: disabled, pressed, selected, highlighted. A selected widget
  // without a colour for that state can still show its highlight.
  if (!IsInteractable()) return DisabledColour;
  if (_isPressed) return PressedColour;
  if (IsSelected() && SelectedColour) return *SelectedColour;
  return _isHighlighted && HighlightedColour ? *HighlightedColour : NormalColour;
}

void Selectable::UpdateColour() {
  const Colour targetColour = StateColour();
  if (_shownColour == targetColour) return;
  const double now = CurrentClock().FrameStartedAt();
  // A target that changes during a fade starts a new fade from the colour now shown, which avoids
  // a jump.
  if (!_shownColour || targetColour != _fadeEndColour) {
    _fadeStartColour = _shownColour.value_or(targetColour);
    _fadeEndColour = targetColour;
    _fadeStartedAt = now;
  }
  const auto fadingSeconds = static_cast<float>(now - _fadeStartedAt);
  // After 0.025 of 0.1 seconds, the mix is 0.25. At the end the exact target is stored, so the
  // comparison above ends the updates; a FadeSeconds of 0 never reaches the division.
  _shownColour =
      fadingSeconds < FadeSeconds ? Mix(_fadeStartColour, _fadeEndColour, fadingSeconds / FadeSeconds) : targetColour;
  if (Graphic* colouredGraphic = TintedGraphic ? TintedGraphic.Get() : Object().Get<Graphic>())
    colouredGraphic->SetStateTint(*_shownColour);
}

void Selectable::CopyTo(Component& copy, const CopyMap& map) const {
  Gesture::CopyTo(copy, map);
  auto& selectableCopy = static_cast<Selectable&>(copy);
  selectableCopy.NormalColour = NormalColour;
  selectableCopy.HighlightedColour = HighlightedColour;
  selectableCopy.SelectedColour = SelectedColour;
  selectableCopy.FadeSeconds = FadeSeconds;
  selectableCopy.PressedColour = PressedColour;
  selectableCopy.DisabledColour = DisabledColour;
  selectableCopy.TintedGraphic = map.Find(TintedGraphic);
  selectableCopy._interactable = _interactable;
}

}  // namespace plom

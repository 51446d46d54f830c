/*
 * Turns pointer, tap and speech input into button colours and click events. PointerTracker informs
 * Focusable, whose events make the button switch between its highlighted and its normal state. A
 * tap and the spoken command both start a short flash and raise OnClick. The button's colours are
 * set in UpdateButtonState, which can replace the requested state, so callers needn't check first
 * whether the button is disabled.
 */
#include "InteractableButtons.h"

#include "AudioClipsManager.h"
#include "PointerTracker.h"
#include "Recognisers.h"
#include "RectTransform.h"
#include "Scene.h"
#include "Text.h"

namespace plom {
namespace {
constexpr std::string_view SPEECH_COMMAND = "Select", CLICKER_CLIP_NAME = "Clicker";
}

void Focusable::OnCreated() {
  auto& pointerTracker = Object().GetOrAdd<PointerTracker>();
  pointerTracker.PointerEntered.AddListener(this, [this](const PointerEvent& pointer) {
    OnFocusEnter({pointer.Hit.HitObject, {}});
  });
  pointerTracker.PointerLeft.AddListener(this, [this](const PointerEvent& pointer) {
    OnFocusExit({{}, pointer.Hit.HitObject});
  });
}

// OnBeforeFocusChanged runs while the fields and HasFocus() still have their old values. The later
// events run after the update, so their listeners read the new ones; keep this order.
void Focusable::HandleFocusChange(const FocusEvent& event, bool hasFocus) {
  OnBeforeFocusChanged.Invoke();
  NewFocusedObject = event.NewFocusedObject;
  PreviousFocusedObject = event.PreviousFocusedObject;
  _hasFocus = hasFocus;
  (hasFocus ? OnFocusEnterEvent : OnFocusExitEvent).Invoke();
  OnFocusChange.Invoke();
}

// Adds BorderSize to both dimensions: with the default values, 100 by 100 becomes 102 by 102.
void Border::SetBorderSize(float width, float height) {
  if (BorderGraphic) RectOf(BorderGraphic->Object()).SetSizeDelta(Vector2(width, height) + BorderSize);
}

void Border::UpdateBorderState(bool isInteractable) const {
  if (BorderGraphic) BorderGraphic->SetTint(isInteractable ? BorderColor : DisabledBorderColor);
}

void BaseInteractableButton::OnCreated() {
  for (auto* graphic : Object().GetAllInChildren<Graphic>(true)) graphic->IsHittable = false;
  // Keeps a Focusable that was assigned earlier. It must exist before the listeners are added
  // below.
  if (!FocusableComponent) FocusableComponent = &Object().GetOrAdd<Focusable>();
  if (!BorderComponent) BorderComponent = Object().Get<Border>();
  FocusableComponent->OnFocusEnterEvent.AddListener(this, [this] { HighlightObject(); });
  FocusableComponent->OnFocusExitEvent.AddListener(this, [this] { UndoHighlight(); });
  Object().GetOrAdd<TapGesture>().Tapped.AddListener(this, [this](const PointerEvent&, int) { Click(); });
}

// The sound is optional: without an AudioClipsManager, the click still counts. The flash starts
// before OnClick, so a listener that disables the button isn't overruled by the pressed colour.
void BaseInteractableButton::Click() {
  if (!IsActiveAndEnabled() || !_isInteractable) return;
  if (auto* audioClips = FindComponent<AudioClipsManager>()) audioClips->PlayAudioClip(CLICKER_CLIP_NAME);
  FlashPressedColour();
  OnClick.Invoke();
}

// Ignores upper and lower case. Other words leave IsHandled unchanged.
void BaseInteractableButton::OnSpeechKeywordRecognized(SpeechEvent& event) {
  if (!IsActiveAndEnabled() || !EqualsIgnoreCase(event.Keyword, SPEECH_COMMAND)) return;
  FlashPressedColour();
  OnClick.Invoke();
  event.IsHandled = true;
}

void BaseInteractableButton::FlashPressedColour() {
  UpdateButtonState(ButtonState::Pressed);
  // Reads the focus when the time is over and not at the click, because the pointer may have left
  // the button meanwhile.
  StartTimer("flash", HighlightingTime, [this] {
    UpdateButtonState(FocusableComponent->HasFocus() ? ButtonState::Highlighted : ButtonState::Normal);
  });
}

void BaseInteractableButton::SetEnabled(bool isInteractable) {
  _isInteractable = isInteractable;
  // Normal is right in both cases, because UpdateButtonState replaces it with Disabled if the
  // button isn't interactable.
  UpdateButtonState(ButtonState::Normal);
}

void BaseInteractableButton::UpdateButtonState(ButtonState newState) {
  if (!TargetGraphic) return;
  // The order of these two checks gives Disabled priority over the permanent highlight. Pressed on
  // a permanently highlighted button becomes Highlighted, index 1; if the button is disabled too,
  // it becomes Disabled, index 3.
  if (IsAlwaysHighlighted()) newState = ButtonState::Highlighted;
  if (!_isInteractable) newState = ButtonState::Disabled;
  // Must have the same order as ButtonState, whose number is the index.
  const std::array<Colour, 4> colours{NormalColor, HighlightedColor, PressedColor, DisabledColor};
  const auto stateIndex = static_cast<std::size_t>(newState);
  if (stateIndex >= colours.size()) throw std::invalid_argument("newState");
  TargetGraphic->SetTint(colours[stateIndex]);
  for (const auto& icon : AdditionalIcons) icon->SetTint(_isInteractable ? IconColor : DisabledIconColor);
  if (BorderComponent) BorderComponent->UpdateBorderState(_isInteractable);
}

void SimpleInteractableButton::UpdateButtonWidth(float width) const {
  RectTransform& rectangle = RectOf(TargetGraphic->Object());
  rectangle.SetSizeDelta({width, rectangle.SizeDelta().y});
}

void SimpleInteractableButton::UpdateButtonHeight(float height) const {
  RectTransform& rectangle = RectOf(TargetGraphic->Object());
  rectangle.SetSizeDelta({rectangle.SizeDelta().x, height});
}

void HighlightableButton::SetHighlightingState(bool isAlwaysHighlighted) {
  _isAlwaysHighlighted = isAlwaysHighlighted;
  // The flag must be set before this call, which reads it through IsAlwaysHighlighted().
  UpdateButtonState(ButtonState::Normal);
}

void FullInteractableButton::OnCreated() {
  // Without the base class's setup, the button would react neither to focus nor to taps.
  HighlightableButton::OnCreated();
  if (IconGraphic) IconGraphic->Object().SetLocalScale({IconScale, IconScale, 0});
}

void FullInteractableButton::SetButtonName(std::string newName) const {
  if (ButtonName) ButtonName->SetText(std::move(newName));
}

}  // namespace plom

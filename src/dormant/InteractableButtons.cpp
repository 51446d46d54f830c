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
  auto& tracker = Object().GetOrAdd<PointerTracker>();
  tracker.Over.AddListener(this, [this](const PointerEvent& pointer) { OnFocusEnter({pointer.Hit.Target, {}}); });
  tracker.Out.AddListener(this, [this](const PointerEvent& pointer) { OnFocusExit({{}, pointer.Hit.Target}); });
}

void Focusable::ChangeFocus(const FocusEvent& event, bool hasFocus) {
  OnBeforeFocusChanged.Invoke();
  NewFocusedObject = event.NewFocusedObject;
  PreviousFocusedObject = event.PreviousFocusedObject;
  _hasFocus = hasFocus;
  (hasFocus ? OnFocusEnterEvent : OnFocusExitEvent).Invoke();
  OnFocusChange.Invoke();
}

void Border::SetBorderSize(float width, float height) {
  if (BorderGraphic) RectOf(BorderGraphic->Object()).SetSizeDelta(Vector2(width, height) + BorderSize);
}

void Border::UpdateBorderState(bool isInteractable) const {
  if (BorderGraphic) BorderGraphic->SetTint(isInteractable ? BorderColor : DisabledBorderColor);
}

void BaseInteractableButton::OnCreated() {
  for (auto* graphic : Object().GetAllInChildren<Graphic>(true)) graphic->IsHittable = false;
  if (!FocusableComponent) FocusableComponent = &Object().GetOrAdd<Focusable>();
  if (!BorderComponent) BorderComponent = Object().Get<Border>();
  FocusableComponent->OnFocusEnterEvent.AddListener(this, [this] { HighlightObject(); });
  FocusableComponent->OnFocusExitEvent.AddListener(this, [this] { UndoHighlight(); });
  Object().GetOrAdd<TapGesture>().Tapped.AddListener(this, [this](const PointerEvent&, int) { Click(); });
}

void BaseInteractableButton::Click() {
  if (!IsActiveAndEnabled() || !_isInteractable) return;
  if (auto* sounds = FindComponent<AudioClipsManager>()) sounds->PlayAudioClip(CLICKER_CLIP_NAME);
  ShowPressed();
  OnClick.Invoke();
}

void BaseInteractableButton::OnSpeechKeywordRecognized(SpeechEvent& event) {
  if (!IsActiveAndEnabled() || !EqualsIgnoreCase(event.Keyword, SPEECH_COMMAND)) return;
  ShowPressed();
  OnClick.Invoke();
  event.IsUsed = true;
}

void BaseInteractableButton::ShowPressed() {
  UpdateButtonState(ButtonState::Pressed);
  StartTimer("flash", HighlightingTime, [this] {
    UpdateButtonState(FocusableComponent->HasFocus() ? ButtonState::Highlighted : ButtonState::Normal);
  });
}

void BaseInteractableButton::SetEnabled(bool isInteractable) {
  _isInteractable = isInteractable;
  UpdateButtonState(ButtonState::Normal);
}

void BaseInteractableButton::UpdateButtonState(ButtonState newState) {
  if (!TargetGraphic) return;
  if (IsAlwaysHighlighted()) newState = ButtonState::Highlighted;
  if (!_isInteractable) newState = ButtonState::Disabled;
  const std::array<Colour, 4> colours{NormalColor, HighlightedColor, PressedColor, DisabledColor};
  const auto index = static_cast<std::size_t>(newState);
  if (index >= colours.size()) throw std::invalid_argument("newState");
  TargetGraphic->SetTint(colours[index]);
  for (const auto& icon : AdditionalIcons) icon->SetTint(_isInteractable ? IconColor : DisabledIconColor);
  if (BorderComponent) BorderComponent->UpdateBorderState(_isInteractable);
}

void SimpleInteractableButton::UpdateButtonWidth(float width) const {
  RectTransform& rect = RectOf(TargetGraphic->Object());
  rect.SetSizeDelta({width, rect.SizeDelta().y});
}

void SimpleInteractableButton::UpdateButtonHeight(float height) const {
  RectTransform& rect = RectOf(TargetGraphic->Object());
  rect.SetSizeDelta({rect.SizeDelta().x, height});
}

void HighlightableButton::SetHighlightingState(bool isAlwaysHighlighted) {
  _isHighlighting = isAlwaysHighlighted;
  UpdateButtonState(ButtonState::Normal);
}

void FullInteractableButton::OnCreated() {
  HighlightableButton::OnCreated();
  if (IconGraphic) IconGraphic->Object().SetLocalScale({IconScale, IconScale, 0});
}

void FullInteractableButton::SetButtonName(std::string newName) const {
  if (ButtonName) ButtonName->SetText(std::move(newName));
}

}  // namespace plom

/*
 * Sets up a bordered button from its child objects, keeps its tints in line with its state and
 * lets speech press it. OnCreated() must run first, since the other methods use the references it
 * finds. The button's own state colours are copied once and on ResetColors(), while the icon, text
 * and border colours are read again every frame.
 */
#include "RectButton.h"

#include "AudioClipsManager.h"
#include "Recognisers.h"
#include "Scene.h"
#include "Text.h"

namespace plom {

void RectButton::OnCreated() {
  _border = Object().FindChild("Border")->Get<Graphic>();
  _button = Object().FindChild("Button")->Get<Button>();
  _icon = Object().FindByPath("Button/Icon")->Get<Graphic>();
  _text = Object().GetInChildren<TextGraphic>(true);
  ResetColors();
  _icon->Object().SetActive(ShowIcon);
  _icon->Object().SetLocalScale({IconScale, IconScale, 0});
  // The border is larger than the button by BorderSize in total: a 100 x 100 button with size 2
  // gets a 102 x 102 border.
  RectOf(_border->Object()).SetSizeDelta(Vector2(Width, Height) + BorderSize);
  RectOf(_button->Object()).SetSizeDelta({Width, Height});
  _button->Object().GetOrAdd<PointerGesture>().Pressed.AddListener(this, [this](const PointerEvent&) {
    // A disabled button makes no sound, and neither does a scene without an AudioClipsManager.
    auto* audioClips = _button->IsInteractable() ? FindComponent<AudioClipsManager>() : nullptr;
    if (audioClips) audioClips->PlayAudioClip("Clicker");
  });
}

void RectButton::ResetColors() {
  _button->NormalColour = NormalColor;
  _button->HighlightedColour = HighlightedColor;
  _button->PressedColour = PressedColor;
  _button->DisabledColour = DisabledColor;
}

void RectButton::OnEnabled() {
  if (auto* inputSystem = FindComponent<IInputSystem>()) inputSystem->RegisterSpeechHandler(*this);
}

void RectButton::OnDisabled() {
  if (auto* inputSystem = FindComponent<IInputSystem>()) inputSystem->UnregisterSpeechHandler(*this);
}

void RectButton::OnEveryFrame() {
  const bool isInteractable = _button->IsInteractable();
  const auto setColour = [](const auto& graphic, Colour colour) {
    // Sets the tint only if it differs, as this runs every frame.
    if (graphic && graphic->Tint() != colour) graphic->SetTint(colour);
  };
  setColour(_icon, isInteractable ? IconColor : DisabledIconColor);
  setColour(_text, isInteractable ? IconColor : DisabledIconColor);
  setColour(_border, isInteractable ? BorderColor : DisabledBorderColor);
}

void RectButton::ChangeButtonName(const std::string& text) const {
  // An empty text keeps the current label.
  if (!text.empty()) _text->SetText(text);
}

void RectButton::OnSpeechKeywordRecognized(SpeechEvent& event) {
  if (EqualsIgnoreCase(event.Keyword, "Select")) _button->Click();
}

}  // namespace plom

// A button with a border. Its object needs the children "Border", "Button" and "Button/Icon", and a text.
#pragma once

#include "Button.h"
#include "InputSystem.h"

namespace plom {

class RectButton : public Component, public ISpeechHandler {
 public:
  // Changes to these colours reach the button only through ResetColors() or, for HighlightedColor,
  // SetAlwaysHighlighted().
  Colour NormalColor{0, 0.25f, 0.4f, 1}, HighlightedColor{0, 0.45f, 0.75f, 1}, PressedColor{0, 0.6f, 0.95f, 1},
      DisabledColor{0, 0.12f, 0.18f, 1};
  Colour BorderColor{0, 1, 1, 1}, DisabledBorderColor{0, 0.2f, 0.3f, 1};
  Colour IconColor = WHITE, DisabledIconColor{0.5f, 0.5f, 0.5f, 1};
  float Width = 100, Height = 100, IconScale = 0.5f, BorderSize = 2;
  bool ShowIcon = true;

  // Selection has no flag of its own: it is the highlighted colour used as the button's normal
  // colour.
  void SetSelected(bool isActive) { isActive ? SetAlwaysHighlighted() : ResetColors(); }
  void SetAlwaysHighlighted() { _button->NormalColour = HighlightedColor; }
  void ResetColors();
  // Works only while HighlightedColor differs from NormalColor. Changing HighlightedColor on a
  // selected button makes this false until SetAlwaysHighlighted() runs again.
  bool IsSelected() const { return _button->NormalColour == HighlightedColor; }
  void SetEnabled(bool isEnabled) { _button->SetInteractable(isEnabled); }
  void ChangeButtonName(const std::string& text) const;
  void OnSpeechKeywordRecognized(SpeechEvent& event) override;

  void OnCreated() override;
  void OnEnabled() override;
  void OnDisabled() override;
  void OnEveryFrame() override;

 private:
  // OnCreated() fills these references from the child objects.
  Ref<Graphic> _border, _icon;
  Ref<Button> _button;
  Ref<TextGraphic> _text;
};

}  // namespace plom

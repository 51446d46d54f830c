// Base class of widgets that can be pressed, selected, highlighted and disabled. Each state has a colour.
#pragma once

#include <optional>

#include "Gestures.h"
#include "Graphics2d.h"

namespace plom {

class Selectable : public Gesture {
 public:
  Colour NormalColour = WHITE;
  std::optional<Colour> HighlightedColour, SelectedColour;  // std::nullopt if this state has no colour of its own
  Colour PressedColour{0.78f, 0.78f, 0.78f, 1};
  Colour DisabledColour{0.7f, 0.7f, 0.7f, 0.5f};
  float FadeSeconds = 0.1f;    // from one colour to the next
  Ref<Graphic> TintedGraphic;  // shows the colours; null for the graphic on the same object

  bool IsInteractable() const;  // false if this widget or a CanvasGroup around it is set to non-interactable
  void SetInteractable(bool interactable);
  bool IsPressed() const { return _isPressed; }
  bool IsSelected() const;  // true from the last press until a press somewhere else
  bool IsHighlighted() const { return _isHighlighted; }
  void SetHighlighted(bool highlighted) { _isHighlighted = highlighted; }  // for widgets under the cursor

  void OnEnabled() override;
  void OnEveryFrame() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  void OnPressed(const PointerEvent& pointer) override;
  void OnReleased(const PointerEvent& pointer) override;
  void OnCancelled() override;
  virtual void OnClicked() {}

 private:
  Colour StateColour() const;
  void UpdateColour();

  bool _interactable = true;
  bool _isPressed = false;
  bool _isHighlighted = false;
  std::optional<Colour> _shownColour;  // if std::nullopt, the next colour appears without fading
  Colour _fadeStartColour, _fadeEndColour;
  double _fadeStartedAt = 0;
};

}  // namespace plom

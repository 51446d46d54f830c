// Whatever can be pressed, chosen and switched off, and shows it by its colour.
#pragma once

#include <optional>

#include "Gestures.h"
#include "Graphics2d.h"

namespace plom {

class Selectable : public Gesture {
 public:
  Colour NormalColour = WHITE;
  std::optional<Colour> HighlightedColour, SelectedColour;  // none: as normal
  Colour PressedColour{0.78f, 0.78f, 0.78f, 1};
  Colour DisabledColour{0.7f, 0.7f, 0.7f, 0.5f};
  float FadeSeconds = 0.1f;  // from one to the next
  Ref<Graphic> Target;  // takes those colours; none: the graphic on the same object

  bool IsInteractable() const;  // its own flag and every CanvasGroup above
  void SetInteractable(bool interactable);
  bool IsPressed() const { return _isPressed; }
  bool IsSelected() const;  // the one that was pressed last, until something else is
  bool IsHighlighted() const { return _isHighlighted; }
  void SetHighlighted(bool highlighted) { _isHighlighted = highlighted; }  // the user's focus is on it

  void OnEnabled() override;
  void OnEveryFrame() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  void OnPressed(const PointerEvent& finger) override;
  void OnReleased(const PointerEvent& finger) override;
  void OnCancelled() override;
  virtual void OnClicked() {}

 private:
  Colour StateColour() const;
  void ShowState();

  bool _interactable = true;
  bool _isPressed = false;
  bool _isHighlighted = false;
  std::optional<Colour> _shown;  // none: whatever comes next is shown at once
  Colour _fadeStart, _fadeEnd;
  double _fadeSince = 0;
};

}  // namespace plom

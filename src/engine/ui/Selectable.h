// Whatever can be pressed and switched off, and shows both.
#pragma once

#include "Gestures.h"
#include "Graphics2d.h"

namespace plom {

class Selectable : public Gesture {
 public:
  Colour NormalColour = WHITE;
  Colour PressedColour{0.78f, 0.78f, 0.78f, 1};
  Colour DisabledColour{0.7f, 0.7f, 0.7f, 0.5f};
  Ref<Graphic> Target;  // takes those colours; none: the graphic on the same object

  bool IsInteractable() const;  // its own flag and every CanvasGroup above
  void SetInteractable(bool interactable);
  bool IsPressed() const { return _isPressed; }

  void OnEnabled() override { ShowState(); }
  void OnEveryFrame() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  void OnPressed(const PointerEvent& finger) override;
  void OnReleased(const PointerEvent& finger) override;
  void OnCancelled() override;
  virtual void OnClicked() {}

 private:
  void ShowState();

  bool _interactable = true;
  bool _isPressed = false;
  bool _wasInteractable = true;
};

}  // namespace plom

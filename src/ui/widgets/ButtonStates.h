// Small components for buttons.
#pragma once

#include <vector>

#include "Button.h"

namespace plom {

// Enables or disables a button, and changes the colour of its parts.
class ButtonActivitySwitcher : public Component {
 public:
  std::vector<Ref<Graphic>> VisualElements;
  Colour DeactivatedColor{1, 1, 1, 0.2f};
  void SetActive(bool state);
};

// A button that is switched on and off by clicks. An image is visible while it is on.
class HighlightButtonController : public Component {
 public:
  Ref<ImageGraphic> ActiveStateButtonImage;
  Event<bool> ValueChangedEvent;

  void Init(bool enable) { ActiveStateButtonImage->Object().SetActive(enable); }  // sets the state without the event
  void SetAvailability(bool isAvailable);
  void OnClickButtons();  // switches between on and off, and raises the event
  bool GetStateButton() const { return ActiveStateButtonImage->IsActiveAndEnabled(); }

  void OnCreated() override;

 private:
  Ref<Button> _button;
};

// Clicks another button from code, even if that button is disabled.
class ImitateButtonClick : public Component {
 public:
  Ref<Button> ButtonToClickOn;
  void ImitateClick() { ButtonToClickOn->Click(); }
};

}  // namespace plom

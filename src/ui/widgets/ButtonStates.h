// Small components for buttons.
#pragma once

#include <vector>

#include "Button.h"

namespace plom {

// Enables or disables a button, and changes the colour of its VisualElements.
class ButtonActivitySwitcher : public Component {
 public:
  std::vector<Ref<Graphic>> VisualElements;
  Colour DeactivatedColor{1, 1, 1, 0.2f};
  void SetActive(bool state);
};

// A button that each click switches on or off. ActiveStateButtonImage is visible while the button is on.
class HighlightButtonController : public Component {
 public:
  Ref<ImageGraphic> ActiveStateButtonImage;
  Event<bool> ValueChangedEvent;

  void Init(bool enable) { ActiveStateButtonImage->Object().SetActive(enable); }  // sets the state without the event
  void SetAvailability(bool isAvailable);  // enables the button and switches it on, or disables it and switches it off
  void OnClickButtons();                   // switches the button on or off, and raises the event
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

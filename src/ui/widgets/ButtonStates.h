// Small helpers beside buttons.
#pragma once

#include <vector>

#include "Button.h"

namespace plom {

// Switches a button on or off and tints its parts.
class ButtonActivitySwitcher : public Component {
 public:
  std::vector<Ref<Graphic>> VisualElements;
  Colour DeactivatedColor{1, 1, 1, 0.2f};
  void SetActive(bool state);
};

// A button with a picture that shows while it is on.
class HighlightButtonController : public Component {
 public:
  Ref<ImageGraphic> ActiveStateButtonImage;
  Event<bool> ValueChangedEvent;

  void Init(bool enable) { ActiveStateButtonImage->Object().SetActive(enable); }  // without the event
  void SetAvailability(bool isAvailable);
  void OnClickButtons();  // every click of its button
  bool GetStateButton() const { return ActiveStateButtonImage->IsActiveAndEnabled(); }

  void OnCreated() override;

 private:
  Ref<Button> _button;
};

// Clicks another button, whether or not that can be pressed.
class ImitateButtonClick : public Component {
 public:
  Ref<Button> ButtonToClickOn;
  void ImitateClick() { ButtonToClickOn->Click(); }
};

}  // namespace plom

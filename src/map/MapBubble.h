// The buttons of the map screen. In street view mode, only the street view button is enabled, which ends this mode.
#pragma once

#include "Button.h"
#include "Describe.h"

namespace plom {

enum class BubbleState { StreetView, Adjust, Layers, Meashure, All };
PLOM_DESCRIBE_ENUM(BubbleState, StreetView, Adjust, Layers, Meashure, All)

using BubbleButtonChanged = Event<BubbleState>;

// A button in the bubble, which is the panel at the bottom of the map. SetActive() enables the button if the state is
// BubbleState::All or the state that was passed to Init().
class IBubbleButton {
 public:
  virtual ~IBubbleButton() = default;
  virtual void SetActive(BubbleState state) = 0;
  virtual void Init(BubbleState state) = 0;
};

class BubbleButtonController : public Component, public IBubbleButton {
 public:
  Ref<Graphic> Icon, Label;

  void SetActive(BubbleState state) override;
  void Init(BubbleState state) override { _state = state; }

 protected:
  bool IsButtonEnabledIn(BubbleState state) const { return state == BubbleState::All || state == _state; }

 private:
  BubbleState _state = BubbleState::All;
};

// The button that starts and ends the street view mode. Shows a close icon while this mode is on.
class StreetViewButton : public BubbleButtonController {
 public:
  Ref<Graphic> CloseIcon;
  void SetActive(BubbleState state) override;
};

// A button of the map that is outside the bubble, such as the button that opens the main menu.
class ButtonMapMenu : public Component {
 public:
  Ref<Graphic> Icon;
  void SetActive(bool state);
};

class MapBubbleController : public Component {
 public:
  Ref<IBubbleButton> StreetViewButton, AdjustButton, LayersButton;
  BubbleButtonChanged BubbleButtonClicked;  // raised by EnableButtons(), not by clicks

  void EnableButtons(BubbleState state) { BubbleButtonClicked.Invoke(state); }
  void OnCreated() override;
};

// The sign that is visible while tiles are loading. Rotates its child "Valve", which is an arc.
class MapLoaderContoller : public Component {
 public:
  float SpinSpeed = 100;  // degrees per second
  void OnEveryFrame() override;
};

}  // namespace plom

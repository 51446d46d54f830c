// The buttons over the map. In street view mode, only the button that ends this mode is enabled.
#pragma once

#include "Button.h"
#include "Describe.h"

namespace plom {

enum class BubbleState { StreetView, Adjust, Layers, Meashure, All };
PLOM_DESCRIBE_ENUM(BubbleState, StreetView, Adjust, Layers, Meashure, All)

using BubbleButtonChanged = Event<BubbleState>;

// A button has one state of the bubble in which it is enabled. It is also enabled in the state "All".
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
  bool IsEnabledIn(BubbleState state) const { return state == BubbleState::All || state == _state; }

 private:
  BubbleState _state = BubbleState::All;
};

// Shows a close icon while the street view mode is on.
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
  BubbleButtonChanged BubbleButtonClicked;

  void EnableButtons(BubbleState state) { BubbleButtonClicked.Invoke(state); }
  void OnCreated() override;
};

// Rotates its child "Valve" while tiles are loading.
class MapLoaderContoller : public Component {
 public:
  float SpinSpeed = 100;  // degrees per second
  void OnEveryFrame() override;
};

}  // namespace plom

// The buttons round the map, and which of them can be used while one thing is being done.
#pragma once

#include "Button.h"
#include "Describe.h"

namespace plom {

enum class BubbleState { StreetView, Adjust, Layers, Meashure, All };
PLOM_DESCRIBE_ENUM(BubbleState, StreetView, Adjust, Layers, Meashure, All)

using BubbleButtonChanged = Event<BubbleState>;

// Each stands for one state and is offered in that and in "All".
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
  bool IsOffered(BubbleState state) const { return state == BubbleState::All || state == _state; }

 private:
  BubbleState _state = BubbleState::All;
};

// Turns into a close button while it is being used.
class StreetViewButton : public BubbleButtonController {
 public:
  Ref<Graphic> CloseIcon;
  void SetActive(BubbleState state) override;
};

// One of the buttons beside the bubble.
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

// Turns its part "Valve" while tiles are on their way.
class MapLoaderContoller : public Component {
 public:
  float SpinSpeed = 100;  // degrees a second
  void OnEveryFrame() override;
};

}  // namespace plom

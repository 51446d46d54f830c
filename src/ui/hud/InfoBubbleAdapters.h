// Adapters with which InfoBubbleSwitcher can show and hide all kinds of bubbles in the same way.
#pragma once

#include "IPitViewBubble.h"
#include "InfoBubblePlacement.h"
#include "SceneToolsBubble.h"

namespace plom {

class IIBubbleAdapter {
 public:
  virtual ~IIBubbleAdapter() = default;
  virtual void Show(const ICursorState& hitObject, CalloutState state) = 0;
  virtual void Hide() = 0;
};

class SceneToolsBubbleAdapter : public Component, public IIBubbleAdapter {
 public:
  Ref<SceneToolsBubble> Bubble;
  Event<> PlacemarkSelectionEvent;  // raised by a tap on a bubble that describes a placemark

  void Show(const ICursorState& hitObject, CalloutState state) override;
  void Hide() override { Object().SetActive(false); }
  void SwitchToolsButtonState(bool isActive) { Bubble->SwitchToolsButtonState(isActive); }
};

// Shows the bubble for the current callout option. The bubbles for all options are children of this object. One
// instance is for placemarks, another one for tags.
class PlacemarkInfoBubbleAdapter : public Component, public IIBubbleAdapter {
 public:
  void Show(const ICursorState& hitObject, CalloutState state) override;
  void Hide() override;

 private:
  Ref<InfoBubblePlacement> _currentBubblePlacement;
};

// Shows the bubble of the pit view. InfoBubbleController::AddPitViewBubble() sets this bubble; before that, nothing is
// visible.
class PitViewBubbleAdapter : public Component, public IIBubbleAdapter {
 public:
  Ref<IPitViewBubble> Bubble;

  void Show(const ICursorState& hitObject, CalloutState state) override;
  void Hide() override { Object().SetActive(false); }
  void SetMeasurementSystem(MeasurementSystem system);
};

}  // namespace plom

// The kinds of bubbles as the switcher sees them.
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
  Event<> PlacemarkSelectionEvent;  // a tap on any bubble that tells about a placemark

  void Show(const ICursorState& hitObject, CalloutState state) override;
  void Hide() override { Object().SetActive(false); }
  void SwitchToolsButtonState(bool isActive) { Bubble->SwitchToolsButtonState(isActive); }
};

// Shows the bubble whose placement fits the callout option. Below it stand those for placemarks, or those for tags.
class PlacemarkInfoBubbleAdapter : public Component, public IIBubbleAdapter {
 public:
  void Show(const ICursorState& hitObject, CalloutState state) override;
  void Hide() override;

 private:
  Ref<InfoBubblePlacement> _current;
};

// Nothing is shown until the pit has brought its bubble.
class PitViewBubbleAdapter : public Component, public IIBubbleAdapter {
 public:
  Ref<IPitViewBubble> Bubble;

  void Show(const ICursorState& hitObject, CalloutState state) override;
  void Hide() override { Object().SetActive(false); }
  void SetMeasurementSystem(MeasurementSystem system);
};

}  // namespace plom

// Changes the bubbles over the scene shortly after the cursor has reached another object. The delay prevents flickering
// while the cursor moves over several objects.
#pragma once

#include <vector>

#include "InfoBubbleAdapters.h"

namespace plom {

enum class InfoBubbleState { SceneToolsBubble, PlacemarkInfoBubble, TagInfoBubble, PitViewInfoBubble };

class InfoBubbleSwitcher : public Component {
 public:
  static constexpr double DELAY_EXECUTE_COMMAND = 0.35;  // seconds

  // Returns true if this callout option shows no bubble for the object, only the bar with the scene's tools.
  static bool IsSceneBubbleOnly(InfoBubbleState gazedObject, CalloutState calloutState) {
    return calloutState == CalloutState::None && gazedObject != InfoBubbleState::PitViewInfoBubble;
  }

  void Init(IIBubbleAdapter& sceneBubble, IIBubbleAdapter& placemarkBubble, IIBubbleAdapter& tagBubble,
            IIBubbleAdapter& pitViewBubble);
  // Changes the bubbles after DELAY_EXECUTE_COMMAND. Another call during this time replaces the first one. While the
  // pit view is open, its own bar replaces the bar with the tools.
  void SwitchBubble(const Ref<ICursorState>& cursorState, InfoBubbleState gazedObject, CalloutState calloutState,
                    bool isInPit);
  void SwitchNow();  // changes the bubbles without the delay
  const Ref<SceneObject>& DescribedObject() const { return _shownState.HitObject; }  // described by the bubbles

 private:
  using Bubbles = std::vector<Ref<IIBubbleAdapter>>;  // visible together, in this order
  Bubbles BubblesFor(InfoBubbleState gazedObject, CalloutState calloutState, bool isInPit) const;
  void Execute();

  struct ShownState {
    Bubbles VisibleBubbles;
    Ref<SceneObject> HitObject;
    bool IsGazing = false;
    CalloutState Callout = CalloutState::None;
    bool operator==(const ShownState&) const = default;
  };
  Ref<IIBubbleAdapter> _scene, _placemark, _tag, _pitView;
  Ref<ICursorState> _cursorState;
  ShownState _requestedState, _shownState;
};

}  // namespace plom

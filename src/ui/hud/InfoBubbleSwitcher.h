// Changes the bubbles over the scene shortly after the cursor has reached another object. The delay prevents flickering
// while the cursor moves over several objects.
#pragma once

#include <vector>

#include "InfoBubbleAdapters.h"

namespace plom {

// Kinds of bubbles. Also used for the kind of object under the cursor: each kind of object has its own kind of bubble.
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
  // Shows the bubbles for this object and callout option after DELAY_EXECUTE_COMMAND. Another call during the delay
  // replaces the first one. While the pit view is open, the pit view's bar is shown instead of the bar with the scene's
  // tools.
  void SwitchBubble(const Ref<ICursorState>& cursorState, InfoBubbleState gazedObject, CalloutState calloutState,
                    bool isPitViewOpen);
  void SwitchBubblesNow();  // shows the bubbles of the last SwitchBubble() without the delay
  // Returns the object that was under the cursor when the visible bubbles were shown, or null.
  const Ref<SceneObject>& DescribedObject() const { return _shownBubbles.HitObject; }

 private:
  using Bubbles = std::vector<Ref<IIBubbleAdapter>>;  // visible at the same time
  Bubbles BubblesFor(InfoBubbleState gazedObject, CalloutState calloutState, bool isPitViewOpen) const;
  void Execute();  // shows the requested bubbles, and hides all others

  struct BubbleSet {
    Bubbles Adapters;
    Ref<SceneObject> HitObject;
    bool IsGazingAtObject = false;
    CalloutState Callout = CalloutState::None;
    bool operator==(const BubbleSet&) const = default;
  };
  Ref<IIBubbleAdapter> _sceneBubble, _placemarkBubble, _tagBubble, _pitViewBubble;
  Ref<ICursorState> _cursorState;
  BubbleSet _requestedBubbles, _shownBubbles;
};

}  // namespace plom

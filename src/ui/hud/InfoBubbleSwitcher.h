// Changes the bubbles over the scene a moment after the cursor has come upon something else, so that they do not
// flicker while it sweeps along.
#pragma once

#include <vector>

#include "InfoBubbleAdapters.h"

namespace plom {

enum class InfoBubbleState { SceneToolsBubble, PlacemarkInfoBubble, TagInfoBubble, PitViewInfoBubble };

class InfoBubbleSwitcher : public Component {
 public:
  static constexpr double DELAY_EXECUTE_COMMAND = 0.35;  // seconds

  // Whether a callout option leaves nothing but the scene's own tools.
  static bool IsSceneBubbleOnly(InfoBubbleState gazedObject, CalloutState calloutState) {
    return calloutState == CalloutState::None && gazedObject != InfoBubbleState::PitViewInfoBubble;
  }

  void Init(IIBubbleAdapter& sceneBubble, IIBubbleAdapter& placemarkBubble, IIBubbleAdapter& tagBubble,
            IIBubbleAdapter& pitViewBubble);
  // Of several requests within the delay the last one counts. While a pit is open, its bar stands where the tools do.
  void SwitchBubble(const Ref<ICursorState>& cursorState, InfoBubbleState gazedObject, CalloutState calloutState,
                    bool isInPit);
  void SwitchNow();                                                             // without the delay
  const Ref<SceneObject>& DescribedObject() const { return _shown.HitObject; }  // what the bubbles tell about

 private:
  using Bubbles = std::vector<Ref<IIBubbleAdapter>>;  // shown together, in this order
  Bubbles BubblesFor(InfoBubbleState gazedObject, CalloutState calloutState, bool isInPit) const;
  void Execute();

  struct Request {
    Bubbles Shown;
    Ref<SceneObject> HitObject;
    bool IsGazing = false;
    CalloutState Callout = CalloutState::None;
    bool operator==(const Request&) const = default;
  };
  Ref<IIBubbleAdapter> _scene, _placemark, _tag, _pitView;
  Ref<ICursorState> _cursorState;
  Request _next, _shown;
};

}  // namespace plom

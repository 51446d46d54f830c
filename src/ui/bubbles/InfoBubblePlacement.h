// The positions of bubbles on the screen. The user chooses one of them with the callout option.
#pragma once

#include "ApplicationOptions.h"
#include "IInfoBubble.h"
#include "SceneObject.h"

namespace plom {

// A component of a bubble. It names the callout option for which this bubble is shown.
class InfoBubblePlacement : public Component {
 public:
  CalloutState BubbleType = CalloutState::None;
  IInfoBubble& BubbleInstance() const { return *Object().Get<IInfoBubble>(); }
};

// Adds an empty rectangle at the position that belongs to this callout option. The caller must add the bubble to
// this rectangle.
SceneObject& AddBubbleArea(SceneObject& parent, CalloutState bubbleType);
// Adds a hidden bubble for each callout option except None. buildBubble() must add the bubble to bubbleArea.
void AddCalloutBubbles(SceneObject& parent, void (*buildBubble)(SceneObject& bubbleArea));

}  // namespace plom

// Where bubbles stand around the cursor: one place for each choice of the callout option.
#pragma once

#include "ApplicationOptions.h"
#include "IInfoBubble.h"
#include "SceneObject.h"

namespace plom {

// On the object of the bubble that is shown for this choice.
class InfoBubblePlacement : public Component {
 public:
  CalloutState BubbleType = CalloutState::None;
  IInfoBubble& BubbleInstance() const { return *Object().Get<IInfoBubble>(); }
};

// An empty rectangle in its place on the canvas of the bubbles; whoever asks for it adds the bubble.
SceneObject& AddBubblePlace(SceneObject& parent, CalloutState bubbleType);
// One for each choice that shows a bubble; build adds the bubble to each.
void AddBubblePlaces(SceneObject& parent, void (*build)(SceneObject& place));

}  // namespace plom

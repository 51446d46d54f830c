// The bubble for the tag under the cursor. It shows the comment, or if there is none, the device and the date.
#pragma once

#include "IInfoBubble.h"
#include "Screens.h"
#include "TagPreviewController.h"

namespace plom {

class TagInfoBubble : public Component, public IInfoBubble {
 public:
  Ref<TextGraphic> HeadingText, DateText, CommentText;
  Ref<ImageGraphic> Image;

  void Show(const ICursorState& hitObject) override;
  void Hide() override { Visible(false); }
  void Visible(bool state) override;
  void TagInfoBubbleClick();  // does the same as a tap on the tag

  void OnCreated() override;

 private:
  void ShowTag(const TagViewModel& tag);

  Ref<TagPreviewController> _tagMarker;
};

// Builds the bubble. Pass this function to AddCalloutBubbles().
void BuildTagInfoBubble(SceneObject& root);

}  // namespace plom

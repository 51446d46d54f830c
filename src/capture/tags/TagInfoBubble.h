// Tells about the tag under the cursor: its comment, or else who left it and when.
#pragma once

#include "IInfoBubble.h"
#include "Screens.h"
#include "TagPreviewController.h"

namespace plom {

class TagInfoBubble : public Component, public IInfoBubble {
 public:
  Ref<TextGraphic> Layer, Id, Message;
  Ref<ImageGraphic> Image;

  void Show(const ICursorState& hitObject) override;
  void Hide() override { Visible(false); }
  void Visible(bool state) override;
  void TagInfoBubbleClick();  // as a tap on the tag

  void OnCreated() override;

 private:
  void Fill(const TagViewModel& tag);

  Ref<TagPreviewController> _tag;
};

// For AddBubblePlaces.
void BuildTagInfoBubble(SceneObject& place);

}  // namespace plom

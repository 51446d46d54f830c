// The sheet on which the user fills in a tag or a note: a comment, and a line each for a photo, a voice message and a
// linked placemark. It leaves the scene in sight.
#pragma once

#include "LinkerTagController.h"
#include "Rows.h"
#include "Tags.h"

namespace plom {

struct TagToggle {
  plom::TagType TagType{};
  Ref<plom::Toggle> Toggle;
};

class ContentEditingUIContainer : public Component {
 public:
  Ref<SheetPanel> Panel;  // which asks to be closed
  Ref<SceneObject> List;  // holds the lines; more can be added
  Ref<InputField> TextNoteInputField;
  Ref<ButtonPairController> PhotoButtonPairController, AudioButtonPairController;
  Ref<LinkedPlacemarkPreviewController> LinkedPlacemarkPreview;
  Ref<Button> SubmitButton;

  void ShowPhoto(const TexturePtr& photo);                // none takes it away
  void ShowRecord(const std::optional<double>& seconds);  // the message's length, or none
};

// Hidden at first. The screen should avoid the soft keyboard.
ContentEditingUIContainer& AddContentEditing(SceneObject& screen, std::string title, std::string submitCaption);

// The four types in a row at the top of the list, none chosen.
std::vector<TagToggle> AddTagTypes(SceneObject& list);

}  // namespace plom

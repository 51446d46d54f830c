// The form for a tag or a note. It has a field for the comment, and a row each for a photo, a voice message and a
// linked placemark. It covers only a part of the scene.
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
  Ref<SheetPanel> Panel;  // with the title and the close button
  Ref<SceneObject> List;  // contains the rows of the form; screens can add more
  Ref<InputField> TextNoteInputField;
  Ref<ButtonPairController> PhotoButtonPairController, AudioButtonPairController;
  Ref<LinkedPlacemarkPreviewController> LinkedPlacemarkPreview;
  Ref<Button> SubmitButton;

  void ShowPhoto(const TexturePtr& photo);                      // null removes the photo from the form
  void ShowVoiceMessage(const std::optional<double>& seconds);  // length of the voice message; empty removes it
};

// Adds the form, hidden at first. Set CanvasSafeArea::AvoidsKeyboard on its canvas.
ContentEditingUIContainer& AddContentForm(SceneObject& screen, std::string title, std::string submitCaption);

// Adds a row with the four types of tags at the top of the list. None is selected.
std::vector<TagToggle> AddTagTypeToggles(SceneObject& list);

}  // namespace plom

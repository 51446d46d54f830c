// A row of a form for a photo, a voice message or a link. It shows either a button that adds it, or a preview with a
// button that removes it.
#pragma once

#include "Screens.h"

namespace plom {

class ButtonPairController : public Component {
 public:
  // Button is visible while the row is empty, ButtonPreview while it has content.
  Ref<SceneObject> Button, ButtonPreview;

  Ref<plom::Button> AddMediaButton;               // component of the object Button
  Ref<plom::Button> PreviewButton, RemoveButton;  // the complete ButtonPreview, and the cross at its right edge
  Ref<ImageGraphic> PreviewImage;                 // on ButtonPreview; an icon, unless the form sets a photo
  Ref<TextGraphic> Text;                          // on ButtonPreview

  void SetIsMediaRecorded(bool isRecorded);  // true if the row has content, such as a photo or a link
  bool IsMediaRecorded() const { return ButtonPreview->IsActiveSelf(); }
  void SetActiveButton(bool isActive) { Button->SetActive(isActive); }
  void SetActiveButtonPreview(bool isActive) { ButtonPreview->SetActive(isActive); }
};

// Adds an empty row to a list on a sheet. The caption says what its AddMediaButton adds.
ButtonPairController& AddButtonPair(SceneObject& list, std::string name, std::string_view icon, std::string caption);

}  // namespace plom

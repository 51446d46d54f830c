// A row of a form for a photo, a voice message or a link. It shows either a button that adds it, or a preview with a
// button that removes it.
#pragma once

#include "Screens.h"

namespace plom {

class ButtonPairController : public Component {
 public:
  Ref<SceneObject> Button, ButtonPreview;  // without and with content; only one of them is visible

  Ref<plom::Button> AddButton;                    // component of the object Button
  Ref<plom::Button> PreviewButton, RemoveButton;  // component of ButtonPreview; cross at its right edge
  Ref<ImageGraphic> PreviewImage;                 // on ButtonPreview; an icon, unless the form sets a photo
  Ref<TextGraphic> Text;                          // on ButtonPreview

  void SetIsMediaRecorded(bool isRecorded);
  bool IsMediaRecorded() const { return ButtonPreview->IsActiveSelf(); }
  void SetActiveButton(bool isActive) { Button->SetActive(isActive); }
  void SetActiveButtonPreview(bool isActive) { ButtonPreview->SetActive(isActive); }
};

// Adds a row to a list on a sheet. At first, the row shows the button that adds something.
ButtonPairController& AddButtonPair(SceneObject& list, std::string name, std::string_view icon, std::string caption);

}  // namespace plom

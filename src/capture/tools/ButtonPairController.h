// One line of a form: the button that adds something, or what was added, with a cross that removes it.
#pragma once

#include "Screens.h"

namespace plom {

class ButtonPairController : public Component {
 public:
  Ref<SceneObject> Button, ButtonPreview;  // one of them is shown

  // On them; the middle of what was added can be clicked, too.
  Ref<plom::Button> AddButton, PreviewButton, RemoveButton;
  Ref<ImageGraphic> Picture;  // an icon, until it gets a picture of its own
  Ref<TextGraphic> Text;

  void SetIsMediaRecorded(bool isRecorded);
  bool IsMediaRecorded() const { return ButtonPreview->IsActiveSelf(); }
  void SetActiveButton(bool isActive) { Button->SetActive(isActive); }
  void SetActiveButtonPreview(bool isActive) { ButtonPreview->SetActive(isActive); }
};

// On a list of a sheet; with nothing added yet.
ButtonPairController& AddButtonPair(SceneObject& list, std::string name, std::string_view icon, std::string caption);

}  // namespace plom

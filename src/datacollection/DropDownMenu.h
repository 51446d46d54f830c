// A group of buttons that a button unfolds, and that folds away by itself.
#pragma once

#include "Button.h"
#include "FillingTimerController.h"

namespace plom {

class DropDownMenu : public Component {
 public:
  Ref<Button> OpenButton;
  Ref<SceneObject> ButtonsContainer;
  Ref<FillingTimerController> Timer;

  void OnButtonClick() { Show(!ButtonsContainer->IsActiveSelf()); }
  void Collapse() { Show(false); }
  void OnCreated() override;

 private:
  void Show(bool isShown);
};

}  // namespace plom

// A group of buttons that another button shows and hides. It also hides by itself after some time.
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

// A group of buttons that another button shows and hides. The group also hides after some time without a click.
#pragma once

#include "Button.h"
#include "FillingTimerController.h"

namespace plom {

class DropDownMenu : public Component {
 public:
  Ref<Button> OpenButton;
  Ref<SceneObject> ButtonsContainer;
  Ref<FillingTimerController> AutoHideTimer;

  void OnButtonClick() { SetExpanded(!ButtonsContainer->IsActiveSelf()); }
  void Collapse() { SetExpanded(false); }
  void OnCreated() override;

 private:
  void SetExpanded(bool isExpanded);
};

}  // namespace plom

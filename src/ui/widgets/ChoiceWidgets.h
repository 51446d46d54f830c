// Small parts of lists and dialogs.
#pragma once

#include "Button.h"
#include "Routine.h"
#include "Toggle.h"
#include "TypedEvents.h"

namespace plom {

// Keeps exactly one of two toggles on: if one of them changes, the other one changes, too.
class ToggleGroupController : public Component {
 public:
  Ref<Toggle> DistanceToggle, RotationToggle;
  void OnValueChangedMove() { RotationToggle->SetOn(!DistanceToggle->IsOn()); }
  void OnValueChangedRotation() { DistanceToggle->SetOn(!RotationToggle->IsOn()); }
  void OnCreated() override;
};

// One entry of a drop-down list.
class DropDownVariantButton : public Component {
 public:
  StringEvent OnValueSelected;
  void Init(std::string index, std::string value);
  void OnCreated() override;

 private:
  std::string _index;
};

// Shows a dialog's close button if the dialog is so high that the user can hardly tap outside it to close it.
class DialogContentSizeValidator : public Component {
 public:
  Ref<RectTransform> ContentWithElements, ViewPort;
  float AcceptableOffset = 0;  // the free height that the user needs for taps outside the dialog, in canvas units
  Ref<SceneObject> CloseButton;

  bool IsContentOffsetViewport() const { return ContentWithElements->Size().y > ViewPort->Size().y - AcceptableOffset; }
  Routine ShowCloseWhenContentOversizeScreen();
};

}  // namespace plom

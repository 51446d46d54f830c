// Small parts of lists and dialogs.
#pragma once

#include "Button.h"
#include "Routine.h"
#include "Toggle.h"
#include "TypedEvents.h"

namespace plom {

// Keeps exactly one of two toggles on: when one toggle switches, the other toggle switches, too.
class ToggleGroupController : public Component {
 public:
  Ref<Toggle> DistanceToggle, RotationToggle;
  void OnValueChangedMove() { RotationToggle->SetOn(!DistanceToggle->IsOn()); }
  void OnValueChangedRotation() { DistanceToggle->SetOn(!RotationToggle->IsOn()); }
  void OnCreated() override;
};

// One entry of a drop-down list. Shows a value, and reports its index when the user taps the entry.
class DropDownVariantButton : public Component {
 public:
  StringEvent OnValueSelected;
  void Init(std::string index, std::string value);
  void OnCreated() override;

 private:
  std::string _index;
};

// Shows the close button of a high dialog. Lower dialogs need no button, because a tap outside the dialog closes them.
class DialogContentSizeValidator : public Component {
 public:
  Ref<RectTransform> ContentWithElements, ViewPort;
  float AcceptableOffset = 0;  // free height that is enough for taps outside the dialog, in canvas units
  Ref<SceneObject> CloseButton;

  bool IsContentOffsetViewport() const { return ContentWithElements->Size().y > ViewPort->Size().y - AcceptableOffset; }
  Routine ShowCloseWhenContentOversizeScreen();
};

}  // namespace plom

// A dialog with a list of choices, in which the current choice is marked. An event reports the choice that the user
// taps.
#pragma once

#include <functional>

#include "ChoiceWidgets.h"
#include "WidgetEvents.h"

namespace plom {

// One choice in the dialog's list. Raises an event with its value when the user taps it.
class DialogField : public Component {
 public:
  OnValueChangeDropdownEvent OnValueChangeEvent;
  void Init(std::string fieldName, int value);
  void OnButtonClickDown() { OnValueChangeEvent.Invoke(_value); }
  void OnCreated() override;

 private:
  int _value = 0;
};

class DialogWindowController : public Component {
 public:
  using RowTemplate = std::function<DialogField&(SceneObject& content)>;
  using SeparatorTemplate = std::function<SceneObject&(SceneObject& content)>;

  bool CloseDialogAfterSelection = true;
  bool UseSeparator = true;
  Ref<SceneObject> Content;
  RowTemplate CreateRow;
  SeparatorTemplate CreateSeparator;
  Ref<DialogContentSizeValidator> ContentSizeValidator;  // optional
  OnValueChangeDialogEvent OnValueChangeEvent;

  void OpenDialog(Choices fieldsName, int activeValue, DialogType dialogType);
  void CloseDialog();
  // Returns the state of the dialog. After a rotation, the screen for the new orientation uses this state to open the
  // same dialog again.
  DialogDataDto GetActualData() const { return _dialogData; }

 private:
  void FieldValueChanged(int value);
  static Routine BringToFrontAndScroll(Ref<SceneObject> dialog, Ref<SceneObject> currentChoiceRow);

  DialogDataDto _dialogData;
};

// Keeps a dialog's grid cells as wide as its canvas.
class DialogFieldsScaler : public Component {
 public:
  void OnCreated() override { OnEveryFrame(); }
  void OnEveryFrame() override;
};

}  // namespace plom

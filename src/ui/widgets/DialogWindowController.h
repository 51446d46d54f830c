// A list of named choices, one of them marked, that reports the chosen one.
#pragma once

#include <functional>

#include "ChoiceWidgets.h"
#include "WidgetEvents.h"

namespace plom {

// One row of the dialog.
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
  RowTemplate Row;
  SeparatorTemplate Separator;
  Ref<DialogContentSizeValidator> ContentSizeValidator;  // optional
  OnValueChangeDialogEvent OnValueChangeEvent;

  void OpenDialog(Choices fieldsName, int activeValue, DialogType dialogType);
  void CloseDialog();
  // To open it again on the screen of the other orientation.
  DialogDataDto GetActualData() const { return _data; }

 private:
  void FieldValueChanged(int value);
  static Routine ComeToFront(Ref<SceneObject> dialog, Ref<SceneObject> active);

  DialogDataDto _data;
};

// Keeps a dialog's grid cells as wide as its canvas.
class DialogFieldsScaler : public Component {
 public:
  void OnCreated() override { OnEveryFrame(); }
  void OnEveryFrame() override;
};

}  // namespace plom

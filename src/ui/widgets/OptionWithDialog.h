// A row that shows the active choice by name and opens a dialog to change it. Several rows may share one dialog.
#pragma once

#include "DialogWindowController.h"

namespace plom {

class OptionWithDialog : public Component {
 public:
  Ref<DialogWindowController> Dialog;
  Ref<TextGraphic> ChoiceText;
  OnValueChangeDropdownEvent OnValueChangeEvent;
  Event<DialogType, DialogWindowController&> DialogEnabledEvent;

  void Init(Choices fieldsName, int activeObjectNumber, DialogType dialogType);  // fieldsName: the dialog's choices
  void EnableDialog();  // opens the dialog; called when the user taps the row
  void UpdateActiveStateName(int value);
  std::string GetActiveFieldName() const;  // empty if no choice has the active value

  void OnCreated() override;
  void OnEnabled() override;

 private:
  void OnValueChange(DialogType type, int value);

  DialogType _dialogType = DialogType::None;
  Choices _fieldsNames;         // the choices in the dialog
  int _activeObjectNumber = 0;  // value of the active choice
};

}  // namespace plom

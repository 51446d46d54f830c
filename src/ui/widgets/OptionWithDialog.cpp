#include "OptionWithDialog.h"

namespace plom {

void OptionWithDialog::OnCreated() {
  // Subscribes here, because EnableDialog() would add another listener each time the dialog opens.
  Dialog->OnValueChangeEvent.AddListener(this, &OptionWithDialog::OnValueChange);
  if (auto* button = Object().Get<Button>()) button->Clicked.AddListener(this, &OptionWithDialog::EnableDialog);
}

// When a hidden screen appears again, closes the dialog if it is still open. The dialog is not closed earlier, because
// after a rotation, the screen for the new orientation reads the dialog's state.
void OptionWithDialog::OnEnabled() {
  if (!Dialog) return;
  const DialogDataDto dialogData = Dialog->GetActualData();
  if (dialogData.IsDialogEnabled && dialogData.DialogType == _dialogType) Dialog->CloseDialog();
}

void OptionWithDialog::Init(Choices fieldsName, int activeObjectNumber, DialogType dialogType) {
  _fieldsNames = std::move(fieldsName);
  _dialogType = dialogType;
  UpdateActiveStateName(activeObjectNumber);
}

void OptionWithDialog::EnableDialog() {
  UpdateActiveStateName(_activeObjectNumber);
  Dialog->OpenDialog(_fieldsNames, _activeObjectNumber, _dialogType);
  DialogEnabledEvent.Invoke(_dialogType, *Dialog);
}

void OptionWithDialog::OnValueChange(DialogType type, int value) {
  if (type != _dialogType) return;
  const Ref<OptionWithDialog> self(this);
  OnValueChangeEvent.Invoke(value);
  if (self) UpdateActiveStateName(value);  // a listener may have destroyed the whole screen
}

void OptionWithDialog::UpdateActiveStateName(int value) {
  _activeObjectNumber = value;
  ChoiceText->SetText(GetActiveFieldName());
}

std::string OptionWithDialog::GetActiveFieldName() const {
  for (const auto& [name, value] : _fieldsNames)
    if (value == _activeObjectNumber) return name;
  return {};
}

}  // namespace plom

#include "OptionWithDialog.h"

namespace plom {

void OptionWithDialog::OnCreated() {
  Dialog->OnValueChangeEvent.AddListener(this, &OptionWithDialog::OnValueChange);  // once, not at each opening
  if (auto* button = Object().Get<Button>()) button->Clicked.AddListener(this, &OptionWithDialog::EnableDialog);
}

// Closes the dialog if it was open when the screen was hidden. A hidden screen keeps its dialog open, because after a
// rotation, the screen for the other orientation reads the dialog's data.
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
  StateName->SetText(GetActiveFieldName());
}

std::string OptionWithDialog::GetActiveFieldName() const {
  for (const auto& [name, value] : _fieldsNames)
    if (value == _activeObjectNumber) return name;
  return {};
}

}  // namespace plom

#include "OptionWithDialog.h"

namespace plom {

void OptionWithDialog::OnCreated() {
  Dialog->OnValueChangeEvent.AddListener(this, &OptionWithDialog::OnValueChange);  // once, however often it opens
  if (auto* button = Object().Get<Button>()) button->Clicked.AddListener(this, &OptionWithDialog::EnableDialog);
}

// A dialog that was open when its screen was hidden is not found open again. While hidden its data stay, so that a
// screen of the other orientation can take it over.
void OptionWithDialog::OnEnabled() {
  if (!Dialog) return;
  const DialogDataDto data = Dialog->GetActualData();
  if (data.IsDialogEnabled && data.DialogType == _dialogType) Dialog->CloseDialog();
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
  if (self) UpdateActiveStateName(value);  // unless the whole screen is gone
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

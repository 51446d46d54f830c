#include "FocusInputField.h"

#include "EngineLog.h"
#include "SceneExtensions.h"

namespace plom {

void FocusInputField::OnCreated() {
  Focused.AddListener(this, &FocusInputField::OnSelect);
  EditEnded.AddListener(this, [this](const std::string&) { OnDeselect(); });
}

void FocusInputField::OnSelect() {
  ShowLine(HIGHLIGHT_LINE_HEX_COLOR, true);
  WriteLog(LogKind::Info, " Inputfield selected ");
  OnSelectEvent.Invoke(RectOf(Object()));
}

void FocusInputField::OnDeselect() {
  ShowLine(START_LINE_HEX_COLOR, false);
  WriteLog(LogKind::Info, " Inputfield deselected ");
  OnDeselectEvent.Invoke();
}

void FocusInputField::ShowLine(const char* colour, bool wraps) const {
  if (const SceneObject* underline = FindDeepChild(Object(), "Line"))
    underline->Get<ImageGraphic>()->SetTint(*ParseColour(colour));
  if (!TextArea) return;
  TextFormat format = TextArea->Format();
  format.Wrap = wraps;
  TextArea->SetFormat(format);
}

void EditInputFieldCotroller::OnCreated() {
  InputField->EditEnded.AddListener(this, [this](const std::string&) { EndEditInputField(); });
}

void EditInputFieldCotroller::SetValue(std::string value) {
  _value = value;
  InputField->SetText(std::move(value));
}

void EditInputFieldCotroller::EndEditInputField() {
  if (InputField->Text() == _value) return;
  _value = InputField->Text();
  EndEditInputFieldEvent.Invoke(Key->Text(), _value);
}

void InputfieldClearButton::OnFirstFrame() {
  auto* field = Object().Get<InputField>();
  field->ValueChanged.AddListener(this, &InputfieldClearButton::UpdateClearButtonState);
  ClearButton->Clicked.AddListener(this, &InputfieldClearButton::ClearInputfield);
}

void InputfieldClearButton::UpdateClearButtonState(const std::string& fieldText) {
  ClearButton->Object().SetActive(!Trim(fieldText).empty());
}

void InputfieldClearButton::ClearInputfield() { Object().Get<InputField>()->SetText(""); }

}  // namespace plom

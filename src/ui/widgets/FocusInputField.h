// The text field of forms: underlined while it is edited, and telling its place so that the form can be lifted.
#pragma once

#include "Button.h"
#include "InputField.h"
#include "WidgetEvents.h"

namespace plom {

class FocusInputField : public InputField {
 public:
  static constexpr const char* HIGHLIGHT_LINE_HEX_COLOR = "#0077EE";
  static constexpr const char* START_LINE_HEX_COLOR = "#FFFFFF33";
  SceneEventOnSelected OnSelectEvent;
  Event<> OnDeselectEvent;

  void OnCreated() override;

 private:
  void OnSelect();
  void OnDeselect();
  void ShowLine(const char* colour, bool wraps) const;  // on the child "Line"; the text wraps while it is edited
};

// A field with a caption that reports a finished edit once.
class EditInputFieldCotroller : public Component {
 public:
  Ref<TextGraphic> Key;
  Ref<FocusInputField> InputField;
  Event<const std::string& /*key*/, const std::string& /*value*/> EndEditInputFieldEvent;

  void SetKey(std::string key) { Key->SetText(std::move(key)); }
  void SetValue(std::string value);
  void EndEditInputField();
  void OnCreated() override;

 private:
  std::string _value;
};

// A cross that empties a field while there is something in it.
class InputfieldClearButton : public Component {
 public:
  Ref<Button> ClearButton;
  void UpdateClearButtonState(const std::string& fieldText);
  void ClearInputfield();
  void OnFirstFrame() override;
};

}  // namespace plom

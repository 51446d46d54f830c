// A text field for forms. The line below the text is blue while the user edits the text. An event reports the field's
// rectangle, so that the form can move above the keyboard.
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
  void ShowLine(const char* colour, bool wraps) const;  // colours the underline, and sets whether the text wraps
};

// A text field with a caption. When the user finishes an edit that has changed the text, an event reports the new text.
class EditInputFieldCotroller : public Component {
 public:
  Ref<TextGraphic> Key;  // the caption
  Ref<FocusInputField> InputField;
  Event<const std::string& /*key*/, const std::string& /*value*/> EndEditInputFieldEvent;

  void SetKey(std::string key) { Key->SetText(std::move(key)); }
  void SetValue(std::string value);
  void EndEditInputField();
  void OnCreated() override;

 private:
  std::string _value;
};

// A button that clears a text field. When the text becomes blank, the button disappears until the field has a text
// again.
class InputfieldClearButton : public Component {
 public:
  Ref<Button> ClearButton;
  void UpdateClearButtonState(const std::string& fieldText);
  void ClearInputfield();
  void OnFirstFrame() override;
};

}  // namespace plom

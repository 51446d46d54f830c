// The fields of a form, one for each attribute: text, typed values, coded ones, dates, and those that are not shown.
#pragma once

#include "DatePicker.h"
#include "DropDownWindow.h"
#include "FieldTypeComparer.h"
#include "InputField.h"
#include "PlacemarkCreationDto.h"
#include "RectTransform.h"

namespace plom {

enum class FieldType { Dropdown, DatePicker, Inputfield, DefaultField };
using RectTransformEvent = Event<RectTransform&>;

class IAttributeField {
 public:
  virtual ~IAttributeField() = default;

  // With the field's rectangle, when the user begins to edit it and when that has ended.
  RectTransformEvent FieldSelected, FieldDeselected;

  virtual FieldType Kind() const = 0;
  virtual bool IsContentValid() const = 0;
  virtual AttributeFieldDto GetAttributeData() const = 0;
  virtual void Initialize(const AttributeFieldViewModel& attributeField) = 0;  // once
};

// What those that are seen have in common: a caption, a line that tells the state, and what is wrong.
class VisibleAttributeField : public Component, public IAttributeField {
 public:
  Colour SelectedLineColor, DeselectedLineColor, InvalidValueLineColor;
  Ref<TextGraphic> Label, InvalidValueTitle;
  Ref<ImageGraphic> Line;

  void Initialize(const AttributeFieldViewModel& attributeField) override;

 protected:
  virtual void ShowInitialValue() = 0;
  virtual bool IsValid(const std::string& text) const;  // that is not empty
  bool IsAcceptable(const std::string& text) const {
    return text.empty() ? Model().AttributeInfo.IsNullable : IsValid(text);
  }
  void BeginEditing();
  void EndEditing();
  const AttributeFieldViewModel& Model() const { return _model; }
  // The limits of a range as it has them, or none.
  std::optional<std::pair<std::string, std::string>> Range() const;
  bool IsWithinRange(const std::string& text, FieldTypeComparer::FieldType type) const;
  AttributeFieldDto Data(std::string shown, std::string kept) const;

 private:
  void ShowContentStateOnUI(bool isValid);

  AttributeFieldViewModel _model;
};

// Of an attribute that is not described.
class AttributeField : public VisibleAttributeField {
 public:
  Ref<InputField> Input;

  plom::FieldType Kind() const override { return plom::FieldType::DefaultField; }
  bool IsContentValid() const override { return IsAcceptable(Input->Text()); }
  AttributeFieldDto GetAttributeData() const override { return Data(Input->Text(), Input->Text()); }
  void OnCreated() override;

 protected:
  void ShowInitialValue() override;
};

class PredefinedInputfield : public AttributeField {
 public:
  plom::FieldType Kind() const override { return plom::FieldType::Inputfield; }
  bool IsContentValid() const override { return IsAcceptable(Value()); }
  AttributeFieldDto GetAttributeData() const override { return Data(Value(), Value()); }

 protected:
  void ShowInitialValue() override;
  bool IsValid(const std::string& text) const override;

 private:
  std::string Value() const { return FieldTypeComparer::ToStoredFormat(Input->Text(), _type); }
  FieldTypeComparer::FieldType _type = FieldTypeComparer::FieldType::String;
};

class PredefinedDropDownButton : public VisibleAttributeField {
 public:
  Ref<Button> OpenButton;
  Ref<TextGraphic> Value;
  Ref<DropDownWindow> Window;  // shared by all of a form

  plom::FieldType Kind() const override { return plom::FieldType::Dropdown; }
  bool IsContentValid() const override { return IsAcceptable(_selectedKey); }
  AttributeFieldDto GetAttributeData() const override { return Data(Value->Text(), _selectedKey); }
  void Select();
  void OnCreated() override;

 protected:
  void ShowInitialValue() override;

 private:
  void UpdateValue(const std::string& key);
  void Deselect();
  std::string _selectedKey;
};

class PredefinedDateTimeField : public VisibleAttributeField {
 public:
  Ref<Button> OpenButton;
  Ref<TextGraphic> Value;
  Ref<DatePicker> Picker;  // shared by all of a form

  plom::FieldType Kind() const override { return plom::FieldType::DatePicker; }
  bool IsContentValid() const override { return IsAcceptable(_date); }
  AttributeFieldDto GetAttributeData() const override { return Data(_date, _date); }
  void Select();
  void OnCreated() override;

 protected:
  void ShowInitialValue() override;
  bool IsValid(const std::string& text) const override;

 private:
  void SetPickedDate(std::chrono::year_month_day date);
  void Deselect();
  std::string _date;  // milliseconds since 1970, or a text that is none
};

// Keeps a value that nobody sees.
class HiddenAttributeField : public Component, public IAttributeField {
 public:
  plom::FieldType Kind() const override { return plom::FieldType::DefaultField; }
  bool IsContentValid() const override { return true; }
  AttributeFieldDto GetAttributeData() const override;
  void Initialize(const AttributeFieldViewModel& attributeField) override { _model = attributeField; }

 private:
  AttributeFieldViewModel _model;
};

// Builds the field that suits an attribute.
class AttributeFieldFactory {
 public:
  AttributeFieldFactory(const JsonMap<AttributeInfoViewModel>& attributesInfos, SceneObject& container,
                        DropDownWindow& dropDownWindow, DatePicker& datePicker)
      : _attributesInfos(attributesInfos),
        _container(&container),
        _dropDownWindow(&dropDownWindow),
        _datePicker(&datePicker) {}

  // An unknown type is an std::invalid_argument, and nothing is built.
  Ref<IAttributeField> Create(const AttributeFieldViewModel& attributeField) const;

 private:
  const JsonMap<AttributeInfoViewModel>& _attributesInfos;
  const Ref<SceneObject> _container;
  const Ref<DropDownWindow> _dropDownWindow;
  const Ref<DatePicker> _datePicker;
};

}  // namespace plom

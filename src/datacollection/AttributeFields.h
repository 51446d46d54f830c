// The fields of an object's form, one for each attribute. The attribute's description decides which kind of field it
// has.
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

  // Raised with the field's rectangle when the user starts or ends editing.
  RectTransformEvent FieldSelected, FieldDeselected;

  virtual FieldType FieldKind() const = 0;
  virtual bool IsContentValid() const = 0;
  virtual AttributeFieldDto GetAttributeData() const = 0;
  virtual void Initialize(const AttributeFieldViewModel& attributeField) = 0;  // call it once
};

// Base class of the visible fields. Each has a caption, a line whose colour shows if the field is selected or invalid,
// and a message for invalid values.
class VisibleAttributeField : public Component, public IAttributeField {
 public:
  Colour SelectedLineColor, DeselectedLineColor, InvalidValueLineColor;
  Ref<TextGraphic> Label, InvalidValueTitle;
  Ref<ImageGraphic> Line;

  void Initialize(const AttributeFieldViewModel& attributeField) override;

 protected:
  virtual void ShowInitialValue() = 0;
  virtual bool IsValid(const std::string& text) const;  // called only if the text is not empty
  // Like IsValid(), but also accepts an empty text if the attribute is nullable.
  bool IsTextAcceptable(const std::string& text) const {
    return text.empty() ? Model().AttributeInfo.IsNullable : IsValid(text);
  }
  void BeginEditing();
  void EndEditing();
  const AttributeFieldViewModel& Model() const { return _fieldModel; }
  // Returns the minimum and the maximum as texts. std::nullopt if the attribute is not a range.
  std::optional<std::pair<std::string, std::string>> Range() const;
  bool IsWithinRange(const std::string& text, FieldTypeComparer::FieldType type) const;
  AttributeFieldDto CreateAttributeData(std::string displayText, std::string storedValue) const;

 private:
  void ShowContentStateOnUI(bool isValid);

  AttributeFieldViewModel _fieldModel;
};

// A text field for an attribute without a description.
class AttributeField : public VisibleAttributeField {
 public:
  Ref<InputField> Input;

  plom::FieldType FieldKind() const override { return plom::FieldType::DefaultField; }
  bool IsContentValid() const override { return IsTextAcceptable(Input->Text()); }
  AttributeFieldDto GetAttributeData() const override { return CreateAttributeData(Input->Text(), Input->Text()); }
  void OnCreated() override;

 protected:
  void ShowInitialValue() override;
};

class PredefinedInputfield : public AttributeField {
 public:
  plom::FieldType FieldKind() const override { return plom::FieldType::Inputfield; }
  bool IsContentValid() const override { return IsTextAcceptable(Value()); }
  AttributeFieldDto GetAttributeData() const override { return CreateAttributeData(Value(), Value()); }

 protected:
  void ShowInitialValue() override;
  bool IsValid(const std::string& text) const override;

 private:
  std::string Value() const { return FieldTypeComparer::ToStoredFormat(Input->Text(), _fieldType); }
  FieldTypeComparer::FieldType _fieldType = FieldTypeComparer::FieldType::String;
};

class PredefinedDropDownButton : public VisibleAttributeField {
 public:
  Ref<Button> OpenButton;
  Ref<TextGraphic> Value;
  Ref<DropDownWindow> ValueListWindow;  // shared by all fields of a form

  plom::FieldType FieldKind() const override { return plom::FieldType::Dropdown; }
  bool IsContentValid() const override { return IsTextAcceptable(_selectedValueKey); }
  AttributeFieldDto GetAttributeData() const override { return CreateAttributeData(Value->Text(), _selectedValueKey); }
  void Select();
  void OnCreated() override;

 protected:
  void ShowInitialValue() override;

 private:
  void UpdateValue(const std::string& key);
  void Deselect();
  std::string _selectedValueKey;
};

class PredefinedDateTimeField : public VisibleAttributeField {
 public:
  Ref<Button> OpenButton;
  Ref<TextGraphic> Value;
  Ref<DatePicker> Calendar;  // shared by all fields of a form

  plom::FieldType FieldKind() const override { return plom::FieldType::DatePicker; }
  bool IsContentValid() const override { return IsTextAcceptable(_fieldValue); }
  AttributeFieldDto GetAttributeData() const override { return CreateAttributeData(_fieldValue, _fieldValue); }
  void Select();
  void OnCreated() override;

 protected:
  void ShowInitialValue() override;
  bool IsValid(const std::string& text) const override;

 private:
  void SetPickedDate(std::chrono::year_month_day date);
  void Deselect();
  std::string _fieldValue;  // milliseconds since 1970; any other text of the record stays unchanged
};

// An invisible field: only holds the value of an attribute that the form does not display.
class HiddenAttributeField : public Component, public IAttributeField {
 public:
  plom::FieldType FieldKind() const override { return plom::FieldType::DefaultField; }
  bool IsContentValid() const override { return true; }
  AttributeFieldDto GetAttributeData() const override;
  void Initialize(const AttributeFieldViewModel& attributeField) override { _fieldModel = attributeField; }

 private:
  AttributeFieldViewModel _fieldModel;
};

// Creates the field that fits an attribute's type.
class AttributeFieldFactory {
 public:
  AttributeFieldFactory(const JsonMap<AttributeInfoViewModel>& attributesInfos, SceneObject& container,
                        DropDownWindow& dropDownWindow, DatePicker& datePicker)
      : _attributesInfos(attributesInfos),
        _container(&container),
        _dropDownWindow(&dropDownWindow),
        _datePicker(&datePicker) {}

  // Throws std::invalid_argument if the type is unknown. In this case, no field is created.
  Ref<IAttributeField> Create(const AttributeFieldViewModel& attributeField) const;

 private:
  const JsonMap<AttributeInfoViewModel>& _attributesInfos;
  const Ref<SceneObject> _container;
  const Ref<DropDownWindow> _dropDownWindow;
  const Ref<DatePicker> _datePicker;
};

}  // namespace plom

// The form with an object's attributes, and its header with symbol, name and location.
#pragma once

#include "AboveKeyboardField.h"
#include "AttributeFields.h"
#include "Screens.h"

namespace plom {

class InfoCardAttributesControlle : public Component {
 public:
  Event<> EditingBegan;
  BooleanEvent ValidateFieldsContentEvent;  // raised after each edit, with true if all values are valid
  Ref<SceneObject> FieldsContainer;
  Ref<plom::DropDownWindow> DropDownWindow;
  Ref<plom::DatePicker> DatePicker;
  Ref<plom::AboveKeyboardField> AboveKeyboardField;

  // Adds a field for each attribute. If an attribute has an unknown type, throws std::invalid_argument and shows no
  // fields. In the form of an existing object, unchanged values always count as valid.
  void ShowTemplateDataFields(const PlacemarkFullDataViewModel& templteFullViewModel,
                              const JsonMap<AttributeInfoViewModel>& attributesInfos, bool isExistingObject);
  bool IsValidateFieldsContent() const { return !FindInvalidField(); }
  // Returns the caption of the first field whose value is missing or invalid, or an empty text.
  std::string CaptionOfInvalidField() const;
  void ScrollToInvalidField() const;
  std::vector<AttributeFieldDto> GetAttributes() const;  // including hidden fields
  void Dispose();

 private:
  void SubscribeToField(IAttributeField& field);
  const IAttributeField* FindInvalidField() const;  // null if all values are valid
  void ValidateFieldsContent() { ValidateFieldsContentEvent.Invoke(IsValidateFieldsContent()); }

  std::vector<Ref<IAttributeField>> _fields;
  std::vector<AttributeFieldDto> _initialAttributes;  // the result of GetAttributes() right after the fields were added
  bool _isExistingObject = false;
};

class PreviewHeader : public Component {
 public:
  Ref<ImageGraphic> ColouredCircle, GisSymbol, DefaultSymbol;
  Ref<TextGraphic> TemplateName, Location;
  Ref<TextGraphic> Warning;  // shown instead of the location; null if the header has no warnings

  // Shows the object's location, name and symbol. The colour is hexadecimal. The symbol may be null.
  void WriteInfoIntoHeader(const GeoCoordinate& location, const std::string& templateMainColor,
                           const std::string& templateName, const TexturePtr& gisSymbol);
  void UpdateLocationInfo(const GeoCoordinate& location);
  void ShowWarning(const std::string& text);  // an empty text shows the location again
};

// Adds a row with symbol, name and location.
PreviewHeader& AddPreviewHeader(SceneObject& parent, Background background);
// Like AddPreviewHeader(), but the row is a button that opens the form.
PreviewHeader& AddOpenFormButton(SceneObject& parent);
// Returns the image of the record's symbol, or null.
TexturePtr GisSymbolOf(const PlacemarkFullDataViewModel& placemark);

}  // namespace plom

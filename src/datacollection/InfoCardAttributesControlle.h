// The form with a placemark's attributes, and the heading that tells what and where it is.
#pragma once

#include "AboveKeyboardField.h"
#include "AttributeFields.h"
#include "Screens.h"

namespace plom {

class InfoCardAttributesControlle : public Component {
 public:
  Event<> EditingBegan;
  BooleanEvent ValidateFieldsContentEvent;  // whether all is valid, after each edit
  Ref<SceneObject> FieldsContainer;
  Ref<plom::DropDownWindow> DropDownWindow;
  Ref<plom::DatePicker> DatePicker;
  Ref<plom::AboveKeyboardField> AboveKeyboardField;

  // One field for each attribute, in their order. An unknown type is an std::invalid_argument, and nothing is shown.
  // What is on record and untouched is valid, whatever it is.
  void ShowTemplateDataFields(const PlacemarkFullDataViewModel& templteFullViewModel,
                              const JsonMap<AttributeInfoViewModel>& attributesInfos, bool isExistingObject);
  bool IsValidateFieldsContent() const { return !FirstFault(); }
  std::string FirstInvalidField() const;  // of the first field that is missing or wrong; empty without one
  void ScrollToInvalidField() const;      // brings that field into view
  std::vector<AttributeFieldDto> GetAttributes() const;  // also those that are not shown
  void Dispose();

 private:
  void ListenTo(IAttributeField& field);
  const IAttributeField* FirstFault() const;  // or none
  void ValidateFieldsContent() { ValidateFieldsContentEvent.Invoke(IsValidateFieldsContent()); }

  std::vector<Ref<IAttributeField>> _fields;
  std::vector<AttributeFieldDto> _opening;  // what the fields gave then, in their order
  bool _isExistingObject = false;
};

class PreviewHeader : public Component {
 public:
  Ref<ImageGraphic> ColouredCircle, GisSymbol, DefaultSymbol;
  Ref<TextGraphic> TemplateName, Location;
  Ref<TextGraphic> Warning;  // in place of the location; on a form's own heading none

  // The colour is a hex text; the symbol may be none.
  void WriteInfoIntoHeader(const GeoCoordinate& location, const std::string& templateMainColor,
                           const std::string& templateName, const TexturePtr& gisSymbol);
  void UpdateLocationInfo(const GeoCoordinate& location);
  void ShowWarning(const std::string& text);  // empty: none
};

// Symbol, name and place in a row.
PreviewHeader& AddPreviewHeader(SceneObject& parent, Background background);
// The same as a button that opens the form.
PreviewHeader& AddFormOpener(SceneObject& parent);
// The picture of a record's symbol, or none.
TexturePtr GisSymbolOf(const PlacemarkFullDataViewModel& placemark);

}  // namespace plom

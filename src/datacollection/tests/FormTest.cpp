#include "DataCollectionUtils.h"
#include "DisplayOrientation.h"
#include "ExistingObject.h"
#include "InfoCardAttributesControlle.h"
#include "PlomTest.h"
#include "Screens.h"

namespace plom {
namespace {

TEST(FieldTypeTest, ConvertsAndChecksNumbers) {
  const struct {
    const char *Type, *Entered, *Stored;
    bool IsValid, IsBetween0And10;
  } cases[] = {{"int16", "32767", "32767", true, false},
               {"INT16", "32768", "32768", false, false},
               {"int32", "9", "9", true, true},
               {"int32", "10", "10", true, false},
               {"int32", "0", "0", true, false},
               {"int32", "9.5", "9.5", false, false},
               {"int64", "4000000001", "4000000001", true, false},
               {"double", "2,5", "2.5", true, true},
               {"double", "2.5", "2.5", true, true},
               {"double", "1.234,5", "1234.5", true, false},
               {"double", "1,234.5", "1234.5", true, false},
               {"double", "-1.234.567,25", "-1234567.25", true, false},
               {"single", "1,234,567", "1234567", true, false},
               {"double", "1.234", "1.234", true, true},
               {"double", "1..5", "1..5", false, false},
               {"double", "2,5,1", "2,5,1", false, false},
               {"double", "1,5.2", "1,5.2", false, false},
               {"double", "1.234,567.8", "1.234,567.8", false, false},
               {"single", "1e39", "1e39", false, false},
               {"string", "a, b", "a, b", true, true}};
  for (const auto& [typeName, enteredText, storedText, isTextValid, isWithinRange] : cases) {
    const auto fieldType = FieldTypeComparer::GetFieldValueType(typeName);
    const std::string storedValue = FieldTypeComparer::ToStoredFormat(enteredText, fieldType);
    EXPECT_EQ(storedValue, storedText);
    EXPECT_EQ(FieldTypeComparer::IsInputfieldValueValid(storedValue, fieldType), isTextValid)
        << typeName << " " << enteredText;
    EXPECT_EQ(FieldTypeComparer::IsRangeValueValid(storedValue, "0", "10", fieldType), isWithinRange)
        << typeName << " " << enteredText;
  }
}

TEST(CaptionTest, MatchesAttributesByOrderOrKey) {
  const JsonMap<AttributeInfoViewModel> attributeInfos{{"OWN_NM", {}}, {"Inspected", {}}, {"Remarks", {}}};
  const AttributeValues attributeValues{{"OWN_NM", "City"}, {"Inspected", "May"}, {"Remarks", "Dry"}};
  const std::pair<std::vector<KeyValue>, std::string> cases[] = {
      {{{"Pipe owner", "City"}, {"Inspected", "May"}, {"Notes", "Dry"}},
       "Pipe owner: OWN_NM=City, Inspected: Inspected=May, Notes: Remarks=Dry"},
      {{{"Pipe owner", "City"}, {"Remarks", "Dry"}, {"Inspected", "May"}},
       "OWN_NM: OWN_NM=City, Inspected: Inspected=May, Remarks: Remarks=Dry"},
      {{{"Inspected", "May"}, {"Remarks", "Dry"}},
       "OWN_NM: OWN_NM=City, Inspected: Inspected=May, Remarks: Remarks=Dry"},
      {{}, ""}};
  for (const auto& [captions, expectedFields] : cases) {
    PlacemarkFullDataViewModel placemark;
    placemark.DescriptionData = captions;
    placemark.DynamicProperties = attributeValues;
    std::vector<std::string> fields;
    for (const AttributeFieldViewModel& field : DataCollectionUtils::GetAttributeFields(placemark, attributeInfos))
      fields.push_back(field.Name + ": " + field.Alias + "=" + *field.InitialValue);
    EXPECT_EQ(Join(fields, ", "), expectedFields);
  }
}

class FormTest : public PlomTest {
 protected:
  FormTest() {
    const auto canvas = SceneObject::Create("Canvas");
    canvas->Add<Canvas>();
    SceneObject& sheet = AddRectangle(*canvas, "Sheet");
    Form = &sheet.Add<InfoCardAttributesControlle>();
    Form->FieldsContainer = &AddRectangle(sheet, "Fields");
    Form->DropDownWindow = &AddDropDownWindow(*canvas);
    Form->DatePicker = &AddDatePicker(*canvas);
    Form->AboveKeyboardField = &sheet.Add<AboveKeyboardField>();
  }

  void AddAttribute(const char* key, const char* type, std::optional<std::string> value,
                    AttributeInfoViewModel attributeInfo = {}) {
    attributeInfo.FieldType = type;
    attributeInfo.IsDisplayable = true;
    AttributeInfos.emplace_back(key, attributeInfo);
    Record.DescriptionData.push_back({std::string("The ") + key, value});
    Record.DynamicProperties.emplace_back(key, value);
  }
  Button& FindOpenButton(const char* key) const {
    return *Form->FieldsContainer->FindChild(key)->GetInChildren<Button>();
  }
  InputField& FindInputField(const char* key) const {
    return *Form->FieldsContainer->FindChild(key)->GetInChildren<InputField>();
  }
  std::string FormatChanges() const {
    std::vector<std::string> changes;
    for (const AttributeFieldDto& attribute : ChangedAttributes(InitialAttributes, Form->GetAttributes()))
      changes.push_back(attribute.Name + "=" + attribute.DescriptionValue + "/" +
                        attribute.DynamicPropertyValue.value_or("null"));
    return Join(changes, " ");
  }

  Ref<InfoCardAttributesControlle> Form;
  std::vector<AttributeFieldDto> InitialAttributes;
  PlacemarkFullDataViewModel Record;
  JsonMap<AttributeInfoViewModel> AttributeInfos;
};

TEST_F(FormTest, ReturnsOnlyValuesChangedByUser) {
  const AttributeInfoViewModel codedInfo{.Type = AttributeType::CodedValue,
                                         .DefaultValueKey = "1",
                                         .Values = {{"1", "Steel"}, {"2", "PVC"}},
                                         .IsNullable = true};
  AddAttribute("empty", "string", "", {.DefaultValueKey = "default", .IsNullable = true});
  AddAttribute("none", "string", std::nullopt, {.IsNullable = true});
  AddAttribute("date", "datetime", "last spring", {.IsNullable = true});
  AddAttribute("code", "string", "7", codedInfo);
  AddAttribute("material", "string", "1", codedInfo);
  AddAttribute("number", "double", "1.5", {.IsNullable = true});
  AddAttribute("secret", "guid", std::nullopt);
  Form->ShowTemplateDataFields(Record, AttributeInfos, true);
  InitialAttributes = Form->GetAttributes();
  EXPECT_EQ(Form->GetAttributes().back().DynamicPropertyValue, "00000000-0000-0000-0000-000000000000");

  std::vector<bool> validationResults;
  Form->ValidateFieldsContentEvent.AddListener(&*RoutineHost,
                                               [&](bool isValid) { validationResults.push_back(isValid); });
  FindOpenButton("material").Click();
  Form->DropDownWindow->List->Content->Object().FindChild("PVC")->Get<Button>()->Click();
  FindInputField("number").Focus();
  FindInputField("number").SetText("2,5");
  FindInputField("number").Unfocus();
  EXPECT_EQ(FormatChanges(), "The material=PVC/2 The number=2.5/2.5");
  FindOpenButton("date").Click();
  Form->DatePicker->Cancel();
  EXPECT_EQ(FormatChanges(), "The material=PVC/2 The number=2.5/2.5");
  FindOpenButton("date").Click();
  Form->DatePicker->DatePicked.Invoke(std::chrono::year(2021) / 3 / 5);
  EXPECT_EQ(Form->FieldsContainer->FindChild("date")->FindByPath("Value/Text")->Get<TextGraphic>()->Text(),
            "2021-03-05");
  EXPECT_EQ(validationResults, std::vector<bool>(4, true));
}

TEST_F(FormTest, FindsFirstMissingOrInvalidValue) {
  AddAttribute("serial", "string", "");
  AddAttribute("size", "int32", "", {.Type = AttributeType::Range, .Values = {{"0", "0"}, {"10", "10"}}});
  Form->ShowTemplateDataFields(Record, AttributeInfos, false);
  EXPECT_FALSE(Form->IsValidateFieldsContent());
  EXPECT_EQ(Form->CaptionOfInvalidField(), "The serial");
  EXPECT_EQ(FindInputField("size").Placeholder->Text(), "0 - 10");
  FindInputField("serial").SetText("A1");
  FindInputField("size").SetText("10");
  EXPECT_FALSE(Form->IsValidateFieldsContent());
  EXPECT_EQ(Form->CaptionOfInvalidField(), "The size");
  FindInputField("size").SetText("9");
  EXPECT_TRUE(Form->IsValidateFieldsContent());
  EXPECT_EQ(Form->CaptionOfInvalidField(), "");
}

// A recorded value may be invalid, or empty although it is required now. It is accepted until the user changes it.
TEST_F(FormTest, AcceptsInvalidRecordedValuesUntilChanged) {
  AddAttribute("serial", "string", "");
  AddAttribute("size", "int32", "10", {.Type = AttributeType::Range, .Values = {{"0", "0"}, {"10", "10"}}});
  Form->ShowTemplateDataFields(Record, AttributeInfos, true);
  EXPECT_TRUE(Form->IsValidateFieldsContent());
  FindInputField("size").SetText("11");
  EXPECT_FALSE(Form->IsValidateFieldsContent());
  FindInputField("size").SetText("10");
  EXPECT_TRUE(Form->IsValidateFieldsContent());
}

TEST_F(FormTest, FitsLongValueListToRotatedScreen) {
  RoutineHost->Object().Add<DisplayOrientation>();
  JsonMap<std::string> years;
  for (int year = 2000; year < 2020; ++year) years.emplace_back(std::to_string(year), std::to_string(year));
  Form->DropDownWindow->OpenDropDown(years, "2003");
  for (const auto orientation : {ScreenOrientation::Portrait, ScreenOrientation::LandscapeLeft}) {
    Phone.Screen->Turn(orientation);
    Rig.Wait(0.4);
    const Rectangle listRectangle = RectOf(Form->DropDownWindow->List->Object()).ScreenRectangle();
    EXPECT_GT(listRectangle.Minimum.y, 0);
    EXPECT_LT(listRectangle.Maximum.y, ScreenSize().y);
    const SceneObject& chosenRow = *Form->DropDownWindow->List->Content->Object().FindChild("2003");
    EXPECT_NEAR(chosenRow.Get<RectTransform>()->ScreenRectangle().Maximum.y, listRectangle.Maximum.y, 1);
  }
}

TEST_F(FormTest, EnlargesFieldForLongValue) {
  RectOf(*Form->FieldsContainer).SetSizeDelta({300, 600});
  Form->FieldsContainer->Add<ListLayout>();
  std::string longValue;
  for (int i = 0; i < 20; ++i) longValue += "ductile iron ";
  AddAttribute("material", "string", "1",
               {.Type = AttributeType::CodedValue, .Values = {{"1", "PVC"}, {"2", longValue}}});
  Form->ShowTemplateDataFields(Record, AttributeInfos, false);
  Rig.RunFrames(2);
  const RectTransform& valueField = RectOf(FindOpenButton("material").Object());
  EXPECT_EQ(valueField.Size().y, TOUCH_TARGET_SIZE);
  FindOpenButton("material").Click();
  Form->DropDownWindow->OnValueChanged.Invoke("2");
  LayOutNow(*Form->FieldsContainer);
  EXPECT_GT(valueField.Size().y, valueField.Object().GetInChildren<TextGraphic>()->PreferredSize().y);
}

TEST_F(FormTest, RejectsFormWithUnknownFieldType) {
  AddAttribute("known", "string", "");
  AddAttribute("strange", "blob", "");
  EXPECT_EQ(ExceptionMessageOf([&] { Form->ShowTemplateDataFields(Record, AttributeInfos, false); }),
            "[FieldTypeComparer]: Object with type blob is not supported");
  Rig.RunFrames();
  EXPECT_EQ(Form->FieldsContainer->ChildCount(), 0u);
  EXPECT_TRUE(Form->GetAttributes().empty());
}

}  // namespace
}  // namespace plom

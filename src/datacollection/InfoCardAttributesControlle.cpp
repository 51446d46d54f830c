/*
 * Builds a form from a record's attributes, checks its values and lays out the header row with
 * symbol and texts. ShowTemplateDataFields() creates the fields and remembers their first values;
 * from then on, each deselected field triggers a validation of the whole form, whose result goes
 * out as an event. AddPreviewHeader() and AddOpenFormButton() set the references that
 * WriteInfoIntoHeader() and ShowWarning() rely on. Dispose() empties the form and has to come
 * before it is filled again.
 */
#include "InfoCardAttributesControlle.h"

#include "DataCollectionUtils.h"
#include "IPlacemarksManager.h"
#include "ScrollView.h"
#include "SymbolsCache.h"

namespace plom {

void InfoCardAttributesControlle::ShowTemplateDataFields(const PlacemarkFullDataViewModel& templteFullViewModel,
                                                         const JsonMap<AttributeInfoViewModel>& attributesInfos,
                                                         bool isExistingObject) {
  _isExistingObject = isExistingObject;
  const AttributeFieldFactory fieldFactory(attributesInfos, *FieldsContainer, *DropDownWindow, *DatePicker);
  try {
    for (const AttributeFieldViewModel& fieldModel :
         DataCollectionUtils::GetAttributeFields(templteFullViewModel, attributesInfos)) {
      _fields.push_back(fieldFactory.Create(fieldModel));
      SubscribeToField(*_fields.back());
    }
  } catch (...) {
    // The failing field may follow others that already exist, so these are removed before the
    // exception goes on to the caller.
    Dispose();
    throw;
  }
  // Read back from the fields rather than from the record, so that a value which a field presents
  // differently doesn't count as edited. The entries have the same order as _fields.
  _initialAttributes = GetAttributes();
}

// Validates the form after each edit of this field. Keeps a text field above the keyboard while the user edits it.
void InfoCardAttributesControlle::SubscribeToField(IAttributeField& field) {
  const bool isTextField = field.FieldKind() == FieldType::Inputfield || field.FieldKind() == FieldType::DefaultField;
  field.FieldSelected.AddListener(this, [this, isTextField](RectTransform& rectangle) {
    EditingBegan.Invoke();
    if (isTextField) AboveKeyboardField->PlaceFieldAboveKeyboard(&rectangle);
  });
  field.FieldDeselected.AddListener(this, [this, isTextField](RectTransform&) {
    if (isTextField) AboveKeyboardField->ReplaceFieldToDefaultPosition();
    ValidateFieldsContent();
  });
}

const IAttributeField* InfoCardAttributesControlle::FindInvalidField() const {
  for (std::size_t i = 0; i < _fields.size(); ++i) {
    // Index i denotes the same field in both lists. In an existing object, a stored value that
    // breaks a rule doesn't block the form until the user alters it; in a new object it does at
    // once.
    const bool isUnchanged = _isExistingObject && _fields[i]->GetAttributeData() == _initialAttributes[i];
    if (!isUnchanged && !_fields[i]->IsContentValid()) return &*_fields[i];
  }
  return nullptr;
}

std::string InfoCardAttributesControlle::CaptionOfInvalidField() const {
  const IAttributeField* invalidField = FindInvalidField();
  // A field named Tree_height is reported as "Tree height".
  return invalidField ? Replace(invalidField->GetAttributeData().Name, "_", " ") : "";
}

void InfoCardAttributesControlle::ScrollToInvalidField() const {
  // The cast of a null pointer yields null, so a form without invalid values doesn't scroll.
  const auto* field = dynamic_cast<const Component*>(FindInvalidField());
  auto* scrollView = FieldsContainer->GetInParents<ScrollView>();
  if (field && scrollView) scrollView->ScrollTo(RectOf(field->Object()));
}

std::vector<AttributeFieldDto> InfoCardAttributesControlle::GetAttributes() const {
  std::vector<AttributeFieldDto> attributes;
  for (const auto& field : _fields) attributes.push_back(field->GetAttributeData());
  return attributes;
}

void InfoCardAttributesControlle::Dispose() {
  // The references go first, so that none is left to a destroyed field. All children of the
  // container are destroyed, so it must hold nothing but fields.
  _fields.clear();
  _initialAttributes.clear();
  if (FieldsContainer) DestroyChildren(*FieldsContainer);
}

void PreviewHeader::WriteInfoIntoHeader(const GeoCoordinate& location, const std::string& templateMainColor,
                                        const std::string& templateName, const TexturePtr& gisSymbol) {
  UpdateLocationInfo(location);
  const Colour templateColour = HexToColor(templateMainColor);
  TemplateName->SetText(templateName);
  ColouredCircle->SetTint(templateColour);
  // Exactly one of the two symbols is visible, as both occupy the same place in the row. Only the
  // default one takes the template's colour; a record's own symbol keeps the colours of its image.
  GisSymbol->Object().SetActive(gisSymbol != nullptr);
  DefaultSymbol->Object().SetActive(gisSymbol == nullptr);
  GisSymbol->SetTexture(gisSymbol);
  DefaultSymbol->SetTint(templateColour);
}

void PreviewHeader::UpdateLocationInfo(const GeoCoordinate& location) {
  Location->SetText(Format("{0:F6}   {1:F6}", location.Latitude, location.Longitude));
}

// Needs a header from AddOpenFormButton(), because AddPreviewHeader() leaves Warning null.
void PreviewHeader::ShowWarning(const std::string& text) {
  Location->Object().SetActive(text.empty());
  Warning->Object().SetActive(!text.empty());
  Warning->SetText(text);
}

PreviewHeader& AddPreviewHeader(SceneObject& parent, Background background) {
  constexpr float CIRCLE_SIZE = 10, SYMBOL_SIZE = ICON_SIZE;
  SceneObject& row = AddRectangle(parent, "Header");
  row.Add<LayoutElement>().PreferredSize = {-1, TOUCH_TARGET_SIZE};
  auto& header = row.Add<PreviewHeader>();
  const auto addSymbol = [&](const char* name, TexturePtr texture) {
    auto& symbolImage = AddImage(row, name, WHITE, std::move(texture));
    symbolImage.IsHittable = false;
    symbolImage.SetPreserveAspect(true);
    RectOf(symbolImage.Object()).PlaceAtAnchor({0, 0.5f}, Vector2(SYMBOL_SIZE), {SCREEN_SPACING, 0});
    return &symbolImage;
  };
  header.GisSymbol = addSymbol("GisSymbol", nullptr);
  header.DefaultSymbol = addSymbol("DefaultSymbol", IconTexture(ICON_MAP_PIN));
  header.ColouredCircle = &AddImage(row, "Colour", WHITE);
  header.ColouredCircle->SetSprite(DiscSprite());
  header.ColouredCircle->IsHittable = false;
  RectOf(header.ColouredCircle->Object())
      .PlaceAtAnchor({0, 0.5f}, Vector2(CIRCLE_SIZE), {SCREEN_SPACING + SYMBOL_SIZE + 4, 0});

  SceneObject& textContainer = AddRectangle(row, "Texts");
  // The left inset makes room for the symbol, the circle and the gaps around them, so it has to
  // grow with either size.
  RectOf(textContainer).FillParent(SYMBOL_SIZE + CIRCLE_SIZE + 3 * SCREEN_SPACING, 0, SCREEN_SPACING, 0);
  textContainer.Add<ListLayout>().ChildAlignment = TextAlignment::Left;  // at the left, and vertically centred
  const auto addTextLine = [&](const char* name, TextRole role) {
    TextFormat textFormat = FormatOf(role, background);
    textFormat.Wrap = false;
    textFormat.Overflow = TextFormat::TextOverflow::Ellipsis;
    return &AddText(textContainer, name, "", textFormat);
  };
  header.TemplateName = addTextLine("Name", TextRole::Heading);
  header.Location = addTextLine("Location", TextRole::Note);
  return header;
}

PreviewHeader& AddOpenFormButton(SceneObject& parent) {
  auto& header = AddPreviewHeader(parent, Background::Glass);
  SceneObject& row = header.Object();
  auto& background = row.Add<ImageGraphic>();  // the whole row can be tapped
  background.SetSprite(RoundedSprite());
  background.SetTint(GLASS_FIELD_COLOUR);
  row.Add<Button>();
  auto& openArrow = AddIcon(row, "Open", ICON_UP, FormatOf(TextRole::Body, Background::Glass).Tint);
  RectOf(openArrow.Object()).PlaceAtAnchor({1, 0.5f}, Vector2(ICON_SIZE), {-SCREEN_SPACING, 0});

  SceneObject& textContainer = *header.Location->Object().Parent();
  // Moves the right edge of the texts inward, so that a long name ends before the arrow.
  RectOf(textContainer).SetOffsetMax({-(ICON_SIZE + 2 * SCREEN_SPACING), 0});
  // The warning takes the location's place in the list and its format, but wraps instead of
  // staying on one line.
  TextFormat textFormat = header.Location->Format();
  textFormat.Tint = GLASS_WARNING_COLOUR;
  textFormat.Wrap = true;
  header.Warning = &AddText(textContainer, "Warning", "", textFormat);
  return header;
}

TexturePtr GisSymbolOf(const PlacemarkFullDataViewModel& placemark) {
  TexturePtr gisSymbol;
  if (!placemark.GISSymbolHash.empty())
    gisSymbol = SingletonOf<IPlacemarksManager>().GetPlacemarkGisSymbol(placemark.GISSymbolHash);
  // The embedded Base64 image is used only if the hash is empty or yields no image.
  if (!gisSymbol && !placemark.GISSymbol.empty()) SymbolsCache::TryGetSymbolFromBase64(placemark.GISSymbol, gisSymbol);
  return gisSymbol;
}

}  // namespace plom

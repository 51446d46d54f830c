/*
 * Builds and runs the sheet that shows a placemark's photo and attributes. AddInfoCard creates the
 * inactive card and sets its references, Init fills it with data, and EnableInfocard then shows
 * it. The height follows from the orientation, from whether there is a photo, and from whether the
 * user has expanded the sheet; TargetSheetArea combines these for both the animated and the
 * instant changes. Closing, editing and deleting end in events, so the listeners do the actual
 * work.
 */
#include "InfoCard.h"

#include "Constants.h"
#include "Culture.h"
#include "DisplayOrientation.h"
#include "LocalDate.h"
#include "Localisation.h"
#include "Screens.h"
#include "SheetWidthLimiter.h"
#include "SmallDisplays.h"
#include "SymbolsCache.h"

namespace plom {
namespace {

constexpr float PHOTO_HEIGHT = 180, BAR_HEIGHT = 56;
constexpr float LANDSCAPE_WIDTH_RATIO = 0.5f;  // the sheet's width relative to the screen

// Adds one attribute and, except after the last one, a separator. A web address gets a parent of
// its own with a button, so that only the value reacts to taps and not the whole row.
void AddInfoRow(SceneObject& rowList, const std::string& key, const std::string& value, bool isLast) {
  auto& background = AddImage(rowList, key, SHEET_COLOUR);
  auto& layout = background.Object().Add<ListLayout>();
  layout.InnerPadding = {0, 0, SCREEN_SPACING / 2, SCREEN_SPACING / 2};
  auto& row = background.Object().Add<InfoRowController>();
  row.KeyText = &AddText(background.Object(), "Key", "", FormatOf(TextRole::Note));
  SceneObject* valueParent = &background.Object();
  const bool isLink = Hyperlink::IsWebAddress(value);
  if (isLink) {
    valueParent = &AddImage(background.Object(), "Link", TRANSPARENT).Object();
    valueParent->Add<ListLayout>();
    valueParent->Add<Button>();
  }
  row.ValueText = &AddText(*valueParent, "Value", "", FormatOf(TextRole::Body));
  row.SetKey(key);
  row.SetValue(value);
  // This comes last, so the button and the final text already exist when the Hyperlink is created.
  if (isLink) valueParent->Add<Hyperlink>();
  if (isLast) return;
  auto& separator = AddImage(rowList, "Separator", SEPARATOR_COLOUR);
  separator.Object().Add<LayoutElement>().PreferredSize = {-1, 1};
}

}  // namespace

void InfoCard::OnCreated() {
  DisplayOrientation::Instance().OrientationChanged.AddListener(this,
                                                                [this](ScreenOrientation) { FitSheetToOrientation(); });
  // Each direction other than down expands the sheet.
  SwipeHandler->SwipeEvent.AddListener(this, [this](SwipeDirection direction) {
    direction == SwipeDirection::Down ? ClosePreview() : ExpandToFullScreen();
  });
  CloseButton->Clicked.AddListener(this, &InfoCard::ClosePreview);
  MenuButton->Clicked.AddListener(this, [this] { ShowMenu(!MenuPanel->IsActiveSelf()); });
  EditButton->Clicked.AddListener(this, [this] {
    ShowMenu(false);
    EditRequested.Invoke();
  });
  DeleteButton->Clicked.AddListener(this, &InfoCard::ShowDeletionDialogue);
  MenuPanel->SetActive(false);
}

// Shows or hides the menu with "Edit" and "Delete". The sheet cannot be swiped while the menu is open.
void InfoCard::ShowMenu(bool isShown) {
  MenuPanel->SetActive(isShown);
  isShown ? SwipeHandler->DisableSwipe() : SwipeHandler->EnableSwipe();
}

// Tells whether the placemark can be edited and deleted from the menu. This needs at least one
// permission and a point or a line. The cast gives null for a missing geometry or one of another
// type, so such a line is refused, while a point is accepted by its type alone.
bool InfoCard::HasPermissions(const PlacemarkFullDataViewModel& model) {
  if (model.Permissions.empty()) return false;
  return model.GeometryType == GeometryType::Point ||
         (model.GeometryType == GeometryType::Line && dynamic_cast<const LineGeometry*>(model.Geometry.get()));
}

// Turns values that look like times in milliseconds into dates, and returns the others unchanged.
// For example, "1700000000123" becomes only a date. "2000000000123" also has 13 digits, but starts
// with 2 and is no multiple of 1000, so the number follows the date in brackets in case it is not
// a time.
std::string InfoCard::FormatValue(const std::string& value) {
  const auto milliseconds = ParseInteger(value);
  // The minus sign does not count towards the maximum length: starts_with gives 1 for it, which is
  // subtracted. A number with a leading zero is more likely a code, so it stays as it is.
  const bool mayBeTimestamp = milliseconds && value.size() >= Constants::UNIX_TIME_MIN_LENGTH &&
                              value.size() - value.starts_with('-') <= Constants::UNIX_TIME_MAX_LENGTH &&
                              !value.starts_with('0');
  if (!mayBeTimestamp) return value;
  const std::string date = LocalDateText(*milliseconds);
  // A number of this length is certainly a timestamp in two cases:
  // - It has no milliseconds, like times that users enter.
  // - It has 13 digits and starts with 1, like all times from September 2001 to 2033.
  const bool isSurelyTimestamp =
      *milliseconds % 1000 == 0 || (value.size() == Constants::UNIX_TIME_MAX_LENGTH && value.starts_with('1'));
  return isSurelyTimestamp ? date : Format("{0} ({1})", date, value);
}

// Call this before EnableInfocard, because _hasImage affects the height of the sheet. A null photo
// is allowed: it hides the image. The menu is offered only for requests from the scene.
void InfoCard::Init(const PlacemarkFullDataViewModel& model, const TexturePtr& placemarkPhoto, bool isSceneRequest) {
  PlacemarkId->SetText(model.ValidateHeaderText());
  PlacemarkLayer->SetText(model.ValidateLayerHeaderText());
  // Without a layer name, the placemark's name gets the full height of the bar.
  if (PlacemarkLayer->Text().empty()) RectOf(PlacemarkId->Object()).SetAnchors({0, 0}, {1, 1});
  Symbol->SetSymbol(model.GISSymbolHash, model.MainColor, model.ObjectType);
  PlacemarkColor->SetTint(HexToColor(model.MainColor));
  _hasImage = placemarkPhoto != nullptr;
  PlacemarkImage->SetTexture(placemarkPhoto);
  PlacemarkImage->Object().SetActive(_hasImage);
  MenuButton->Object().SetActive(isSceneRequest && HasPermissions(model));
  ShowRows(model.DescriptionData);
}

// Replaces the rows of the previous placemark. The attributes are passed by value, because they
// are filtered and sorted here.
void InfoCard::ShowRows(std::vector<KeyValue> descriptionData) {
  SceneObject& rowList = Rows->Content->Object();
  // The loop runs over a copy of the list, so destroying a row cannot disturb it. The photo is in
  // the same list and must survive.
  for (SceneObject* row : std::vector(rowList.Children()))
    if (row != &PlacemarkImage->Object()) Destroy(Ref<SceneObject>(row));
  // This must come before the loop below, which reads each value without a check and needs the
  // final count to omit the last separator.
  std::erase_if(descriptionData, [](const KeyValue& attribute) { return !attribute.Value; });
  // The stable sort keeps attributes with equal keys in their given order.
  std::ranges::stable_sort(descriptionData,
                           [](const KeyValue& a, const KeyValue& b) { return CompareForUser(a.Key, b.Key) < 0; });
  for (std::size_t i = 0; i < descriptionData.size(); ++i)
    AddInfoRow(rowList, descriptionData[i].Key, FormatValue(*descriptionData[i].Value),
               i + 1 == descriptionData.size());
}

// In landscape, the sheet covers only half of the width, so it gets the full height even without a
// swipe.
OccupiedArea InfoCard::TargetSheetArea() const {
  if (_isFullScreen || !DisplayOrientation::Instance().IsPortrait()) return OccupiedArea::FullScreen;
  return _hasImage ? OccupiedArea::SeventyFivePercents : OccupiedArea::HalfOfScreen;
}

void InfoCard::EnableInfocard() {
  Object().SetActive(true);
  // Only a pending slide-in is animated. The exchange clears the flag, so from now on
  // FitSheetToOrientation has an effect.
  if (!std::exchange(_isSlideInPending, false)) return FitSheetToOrientation();
  SheetAnimator->Initialize(true);
  UpdateSheetWidth();
  StartRoutine(SheetAnimator->FadeIn(TargetSheetArea()));
}

void InfoCard::UpdateSheetWidth() {
  RectTransform& sheet = RectOf(SheetAnimator->Object());
  const float widthRatio = DisplayOrientation::Instance().IsPortrait() ? 1 : LANDSCAPE_WIDTH_RATIO;
  // In landscape, the anchors go from 0 to 0.5, so the sheet lies at the left. Both vertical
  // anchors are 0, which leaves the height to the animator.
  sheet.SetAnchors({0, 0}, {widthRatio, 0});
}

// Fits the sheet to the phone's orientation at once, without an animation.
void InfoCard::FitSheetToOrientation() {
  // If the phone is turned before the slide-in, the sheet must not appear early. EnableInfocard
  // computes the width and height later anyway.
  if (_isSlideInPending) return;
  UpdateSheetWidth();
  SheetAnimator->FadeInInstantly(TargetSheetArea());
}

void InfoCard::ExpandToFullScreen() {
  // The flag is kept, so the sheet stays at full height when the phone is turned.
  _isFullScreen = true;
  StartRoutine(SheetAnimator->FadeIn(OccupiedArea::FullScreen));
}

void InfoCard::ClosePreview() { StartRoutine(SlideOut(this)); }

// Holds the card by reference instead of using "this", because the card may be destroyed while the
// sheet slides out. In that case, the event is skipped.
Routine InfoCard::SlideOut(Ref<InfoCard> card) {
  const Routine slideOutRoutine = card->SheetAnimator->FadeIn(OccupiedArea::None);
  co_yield slideOutRoutine;
  if (card) card->OnPreviewClosed.Invoke();
}

void InfoCard::ShowDeletionDialogue() {
  // This also enables swiping again, which the open menu had disabled.
  ShowMenu(false);
  const std::string& layerName = PlacemarkLayer->Text();
  DeleteDialog->Ask(Format(Localise("InfoCard/delete_question"), layerName.empty() ? PlacemarkId->Text() : layerName),
                    Localise("InfoCard/delete"), [this] { DeletionConfirmed.Invoke(); });
}

namespace {

// Adds the bar with the symbol, name, layer and buttons. The bar stays visible while the rows are scrolled.
void AddBar(SceneObject& sheet, InfoCard& card) {
  auto& bar = AddImage(sheet, "Bar", TRANSPARENT);
  RectOf(bar.Object()).SetAnchors({0, 1}, {1, 1}).SetPivot({0.5f, 1}).SetSizeDelta({0, BAR_HEIGHT});
  card.SwipeHandler = &bar.Object().Add<SwipeEventHandler>();
  SceneObject& symbol = AddRectangle(bar.Object(), "Symbol");
  RectOf(symbol).PlaceAtAnchor({0, 0.5f}, Vector2(ICON_SIZE), {SCREEN_MARGIN, 0});
  auto& symbolController = symbol.Add<SymbolController>();
  AddSymbolImages(symbolController);
  card.Symbol = &symbolController;
  card.PlacemarkColor = &AddImage(bar.Object(), "PlacemarkColor", WHITE);
  RectOf(card.PlacemarkColor->Object()).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0}).SetSizeDelta({0, 3});
  // Adds a single line of text between two fractions of the bar's height. With a height of 56, the
  // name gets (0.92 - 0.42) * 56 = 28 units and the layer about 19. The offsets leave room for the
  // symbol at the left and two buttons at the right.
  const auto addTextLine = [&](const char* name, TextRole role, float bottom, float top) {
    TextFormat format = FormatOf(role);
    format.Wrap = false;
    format.Overflow = TextFormat::TextOverflow::Ellipsis;
    auto& text = AddText(bar.Object(), name, "", format);
    RectOf(text.Object())
        .SetAnchors({0, bottom}, {1, top})
        .SetOffsetMin({ICON_SIZE + 2 * SCREEN_MARGIN, 0})
        .SetOffsetMax({-2 * TOUCH_TARGET_SIZE, 0});
    return &text;
  };
  card.PlacemarkId = addTextLine("Id", TextRole::Heading, 0.42f, 0.92f);
  card.PlacemarkLayer = addTextLine("LayerName", TextRole::Note, 0.08f, 0.42f);
  card.CloseButton = &AddIconButton(bar.Object(), "Close", ICON_CLOSE, Background::Sheet);
  RectOf(card.CloseButton->Object()).PlaceAtAnchor({1, 0.5f}, Vector2(TOUCH_TARGET_SIZE));
  card.MenuButton = &AddIconButton(bar.Object(), "Menu", ICON_MORE, Background::Sheet);
  RectOf(card.MenuButton->Object()).PlaceAtAnchor({1, 0.5f}, Vector2(TOUCH_TARGET_SIZE), {-TOUCH_TARGET_SIZE, 0});
}

void AddMenu(SceneObject& sheet, InfoCard& card) {
  SceneObject& menu = AddRoundedPanel(sheet, "MenuButtons", Background::Glass).Object();
  // The height fits two buttons and three gaps: above, between and below them. The menu hangs from
  // the lower edge of the bar.
  RectOf(menu).PlaceAtAnchor({1, 1}, {180, 2 * TOUCH_TARGET_SIZE + 3 * SCREEN_SPACING}, {-SCREEN_SPACING, -BAR_HEIGHT});
  auto& layout = menu.Add<ListLayout>();
  layout.InnerPadding = {SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING};
  layout.Spacing = SCREEN_SPACING;
  card.MenuPanel = &menu;
  card.EditButton = &AddActionButton(menu, "Edit", Localise("InfoCard/edit"), ButtonRole::Other, Background::Glass);
  card.DeleteButton =
      &AddActionButton(menu, "Delete", Localise("InfoCard/delete"), ButtonRole::Danger, Background::Glass);
}

}  // namespace

InfoCard& AddInfoCard(SceneObject& screen, const Ref<DialogScreenController>& dialog) {
  SceneObject& cardObject = AddRectangle(screen, "Preview");
  RectOf(cardObject).FillParent();
  // OnCreated uses the buttons, the swipe handler and the menu, which are set further below. The
  // object is therefore already inactive when the card is added.
  cardObject.SetActive(false);
  auto& card = cardObject.Add<InfoCard>();
  SceneObject& sheet = AddRoundedPanel(cardObject, "Sheet", Background::Sheet).Object();
  RectOf(sheet).FillParent();
  card.SheetAnimator = &sheet.Add<UIAnimator>();
  sheet.Add<SheetWidthLimiter>();

  SceneObject& rows = AddScrollingList(sheet, "Attributes");
  // AddScrollingList returns the content with the rows. The ScrollView belongs to its parent.
  card.Rows = rows.Parent()->Get<ScrollView>();
  RectOf(card.Rows->Object()).FillParent(0, 0, 0, BAR_HEIGHT);
  // The photo is part of the list, so it scrolls away with the rows.
  card.PlacemarkImage = &AddImage(rows, "PlacemarkImage", WHITE);
  card.PlacemarkImage->SetPreserveAspect(true);
  card.PlacemarkImage->Object().Add<LayoutElement>().PreferredSize = {-1, PHOTO_HEIGHT};

  AddBar(sheet, card);
  AddMenu(sheet, card);
  card.DeleteDialog = dialog;
  return card;
}

}  // namespace plom

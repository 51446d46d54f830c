/*
 * Builds rows, cards, dialogs and sheets from images, texts and components, and keeps their layout
 * up to date. The Add functions create the objects first and then connect the components, some of
 * which look up children by name, such as "Handle" and "Footer". Most of the layout is polled: the
 * components compare the current state with the shown state on every frame, and change the objects
 * only if the two differ. Rotation, the keyboard and new content therefore need no events of their
 * own.
 */
#include "Rows.h"

#include "Canvas.h"
#include "Phone.h"
#include "Screen.h"
#include "SheetWidthLimiter.h"

namespace plom {
namespace {

constexpr float SWITCH_WIDTH = 46, SWITCH_HEIGHT = 26;
constexpr float INACTIVE_ALPHA = 0.65f;  // readable even in bright sun
// Limits of a sheet's height in portrait, divided by the screen's height.
constexpr float MIN_SHEET_HEIGHT_RATIO = 0.2f, MAX_SHEET_HEIGHT_RATIO = 0.85f;

// The anchor is 0 for a knob at the left and 1 for a knob at the right. The knob is 26 - 6 = 20
// units high, which leaves 3 units above and below it. The offset (1 - 2 * knobAnchorX) * 3 gives
// +3 at the left and -3 at the right, so the knob moves inwards by the same distance on either
// side.
SceneObject& AddSwitchImage(SceneObject& parent, const char* name, Colour colour, float knobAnchorX) {
  auto& switchTrack = AddImage(parent, name, colour);
  switchTrack.SetSprite(RoundedSprite(SWITCH_HEIGHT / 2));
  switchTrack.IsHittable = false;
  RectOf(switchTrack.Object()).FillParent();
  auto& knob = AddImage(switchTrack.Object(), "Knob", WHITE);
  knob.SetSprite(DiscSprite());
  knob.IsHittable = false;
  RectOf(knob.Object()).PlaceAtAnchor({knobAnchorX, 0.5f}, Vector2(SWITCH_HEIGHT - 6), {(1 - 2 * knobAnchorX) * 3, 0});
  return switchTrack.Object();
}

constexpr float ROW_MARGIN = 4;  // above and below the text

// Adds a row with a caption, an underline, and free space at the right.
SceneObject& AddRow(SceneObject& list, std::string name, std::string caption, float spaceAtRight) {
  auto& row = AddImage(list, std::move(name), SHEET_COLOUR);
  RectOf(row.Object()).SetSizeDelta({0, TOUCH_TARGET_SIZE});
  auto& underline = AddImage(row.Object(), "Underline", SEPARATOR_COLOUR);
  underline.IsHittable = false;
  RectOf(underline.Object()).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0}).SetSizeDelta({0, 1});
  auto& text = AddText(row.Object(), "Caption", std::move(caption), FormatOf(TextRole::Body));
  RectOf(text.Object()).FillParent(0, ROW_MARGIN, spaceAtRight, ROW_MARGIN);
  row.Object().Add<TextRowLayout>().Text = &text;
  return row.Object();
}

DialogField& AddDialogRow(SceneObject& rowList) {
  SceneObject& row = AddActionButton(rowList, "Choice", "", ButtonRole::Other).Object();
  // Keeps the space on both sides that MarkAsSelected needs for its check mark.
  RectOf(row.GetInChildren<TextGraphic>(true)->Object())
      .FillParent(CHECKMARK_SPACE, ROW_MARGIN, CHECKMARK_SPACE, ROW_MARGIN);
  return row.Add<DialogField>();
}

}  // namespace

void ToggleSwitcher::SwitchToggle() {
  const bool isOn = Object().Get<Toggle>()->IsOn();
  SwitchedOnImage->SetActive(isOn);
  SwitchedOffImage->SetActive(!isOn);
  _shownToggleState = isOn;
}

void ToggleSwitcher::OnEveryFrame() {
  // An empty _shownToggleState differs from both true and false, so the images are also set if
  // SwitchToggle has not run yet. Polling also catches changes that other code makes to the
  // toggle.
  if (_shownToggleState != Object().Get<Toggle>()->IsOn()) SwitchToggle();
}

Toggle& AddToggleRow(SceneObject& list, std::string name, std::string caption) {
  SceneObject& row = AddRow(list, std::move(name), std::move(caption), SWITCH_WIDTH + SCREEN_SPACING);
  SceneObject& switchArea = AddRectangle(row, "Switch");
  RectOf(switchArea).PlaceAtAnchor({1, 0.5f}, {SWITCH_WIDTH, SWITCH_HEIGHT});
  auto& toggle = row.Add<Toggle>();
  toggle.DisabledColour = WHITE;  // disabled toggles keep their colour, because SetRowActive() fades the whole row
  auto& switcher = row.Add<ToggleSwitcher>();
  switcher.SwitchedOffImage = &AddSwitchImage(switchArea, "Off", {0.62f, 0.67f, 0.72f, 1}, 0);
  switcher.SwitchedOnImage = &AddSwitchImage(switchArea, "On", ACCENT_COLOUR, 1);
  // Needs both images. Without this call, the "On" and "Off" images would both be active until the
  // next frame.
  switcher.SwitchToggle();
  return toggle;
}

OptionWithDialog& AddChoiceRow(SceneObject& list, std::string name, std::string caption,
                               DialogWindowController& dialog) {
  SceneObject& row = AddRow(list, std::move(name), std::move(caption), ICON_SIZE);
  constexpr float CHOICE_TEXT_HEIGHT = TOUCH_TARGET_SIZE / 2 - 3;
  // Replaces the area that AddRow gave to the caption. The caption now ends where the choice text
  // begins, at CHOICE_TEXT_HEIGHT above the bottom of the row.
  RectOf(*row.FindChild("Caption")).FillParent(0, CHOICE_TEXT_HEIGHT, ICON_SIZE, ROW_MARGIN);
  TextFormat format = FormatOf(TextRole::Note);
  format.Tint = ACCENT_COLOUR;
  format.Wrap = false;
  format.Overflow = TextFormat::TextOverflow::Ellipsis;
  auto& choiceText = AddText(row, "StateName", "", format);
  RectOf(choiceText.Object())
      .SetAnchors({0, 0}, {1, 0})
      .SetOffsetMin({0, ROW_MARGIN})
      .SetOffsetMax({-ICON_SIZE, CHOICE_TEXT_HEIGHT});
  RectOf(AddIcon(row, "More", ICON_FORWARD, HINT_COLOUR).Object()).PlaceAtAnchor({1, 0.5f}, Vector2(ICON_SIZE));
  row.Add<Button>().DisabledColour = WHITE;
  row.SetActive(false);  // delays OnCreated until the fields of OptionWithDialog are set
  auto& option = row.Add<OptionWithDialog>();
  // OptionWithDialog::OnCreated uses Dialog without a null check, so this must be set before the
  // row becomes active again.
  option.Dialog = &dialog;
  option.ChoiceText = &choiceText;
  row.SetActive(true);
  return option;
}

void MarkAsSelected(SceneObject& row) {
  auto* text = row.GetInChildren<TextGraphic>(true);
  TextFormat format = text->Format();
  format.Tint = ACCENT_COLOUR;
  format.Style = FontStyle::Bold;
  text->SetFormat(format);
  auto& checkMark = AddIcon(row, "Tick", ICON_CHECK_MARK, ACCENT_COLOUR);
  // The mark is 32 - 2 * 4 = 24 units wide, and starts 4 units from the left edge. This leaves 4
  // of the 32 reserved units free before the text.
  RectOf(checkMark.Object()).PlaceAtAnchor({0, 0.5f}, Vector2(CHECKMARK_SPACE - 2 * ROW_MARGIN), {ROW_MARGIN, 0});
}

void SetRowActive(SceneObject& row, bool isActive) {
  // Reuses an existing CanvasGroup, so the function can be called repeatedly for the same row.
  auto& canvasGroup = row.GetOrAdd<CanvasGroup>();
  canvasGroup.Interactable = isActive;
  canvasGroup.SetAlpha(isActive ? 1 : INACTIVE_ALPHA);
}

DialogWindowController& AddChoiceDialog(SceneObject& screenRoot) {
  auto& dialogBackground = AddImage(screenRoot, "Dialog", DIMMING_COLOUR);
  RectOf(dialogBackground.Object()).FillParent();
  // Hidden before the components are added. As in AddChoiceRow, this delays OnCreated, so the
  // fields below are set by the time the dialog first becomes active.
  dialogBackground.Object().SetActive(false);
  SceneObject& rowList = AddScrollingCard(dialogBackground.Object(), "Window");
  // Catches taps between the choices. Otherwise, these taps would reach the background, and close the dialog.
  dialogBackground.Object().FindChild("Window")->Add<TapGesture>();
  auto& dialog = dialogBackground.Object().Add<DialogWindowController>();
  dialog.Content = &rowList;
  dialog.CreateRow = AddDialogRow;
  dialog.UseSeparator = false;
  dialogBackground.Object().Add<Button>().Clicked.AddListener(&dialog, &DialogWindowController::CloseDialog);
  return dialog;
}

void ContentHeightFitter::OnEveryFrame() {
  const auto* parentRect = Object().Parent()->Get<RectTransform>();
  RectTransform& fittedRect = RectOf(Object());
  // The part of the height that the list does not occupy, such as a title. If the object is 300
  // units high and its list 260, this is 40. Content of 500 units then asks for 540, unless the
  // parent's height without its two margins is smaller.
  const float heightWithoutList = fittedRect.Size().y - RectOf(*Content->Object().Parent()).Size().y;
  const float fittedHeight = std::min(Content->Size().y + heightWithoutList, parentRect->Size().y - 2 * SCREEN_MARGIN);
  if (fittedRect.SizeDelta().y != fittedHeight) fittedRect.SetSizeDelta({fittedRect.SizeDelta().x, fittedHeight});
}

SceneObject& AddScrollingCard(SceneObject& screen, std::string name, Background background) {
  constexpr float CARD_WIDTH = 304;
  SceneObject& card = AddRoundedPanel(screen, std::move(name), background).Object();
  // The height of 0 is only a start value, because ContentHeightFitter sets the real height.
  RectOf(card).SetSizeDelta({CARD_WIDTH, 0});
  SceneObject& rowList = AddScrollingList(card, "List");
  RectOf(*rowList.Parent()).FillParent();
  rowList.Get<ListLayout>()->InnerPadding.Top = SCREEN_MARGIN;
  card.Add<ContentHeightFitter>().Content = &RectOf(rowList);
  return rowList;
}

// While the user types, hides the footer if the keyboard leaves too little height for the sheet, as in landscape.
void FocusedFieldScroller::ShowFooterIfItFits(bool isTyping) const {
  constexpr float MIN_HEIGHT_WITH_FOOTER = 4 * TOUCH_TARGET_SIZE;
  SceneObject& sheet = *Object().Parent();
  SceneObject* footer = sheet.FindChild("Footer");
  const bool isFooterVisible = !isTyping || RectOf(sheet).Size().y > MIN_HEIGHT_WITH_FOOTER;
  if (!footer || footer->IsActiveSelf() == isFooterVisible) return;
  footer->SetActive(isFooterVisible);
  // Without a footer, the list extends to the bottom of the sheet. When the footer returns, the
  // list must end above it again.
  RectOf(Object()).SetOffsetMin({0, isFooterVisible ? RectOf(*footer).Size().y : 0});
}

void FocusedFieldScroller::OnEveryFrame() {
  const bool isTyping = CurrentPhone().Screen->IsKeyboardShown();
  ShowFooterIfItFits(isTyping);
  if (!isTyping) return;
  const auto& scrollView = *Object().Get<ScrollView>();
  for (const auto* field : Object().GetAllInChildren<InputField>()) {
    if (!field->IsFocused()) continue;
    const Rectangle visibleArea = scrollView.Viewport->ScreenRectangle();
    Rectangle editedArea = RectOf(field->Object()).ScreenRectangle();
    // A field that is higher than the visible area can never fit, so the line with the caret is
    // kept visible instead.
    if (editedArea.Size().y > visibleArea.Size().y && field->Caret)
      editedArea = RectOf(field->Caret->Object()).ScreenRectangle();
    // Positive if the lower edge of the field lies below the visible area, since y points upwards.
    // With edges at 900 and 840, 60 pixels are hidden. At a scale factor of 3, the content moves
    // up by 20 units. In later frames the difference is no longer positive, and the scrolling
    // stops.
    const float hiddenPixels = visibleArea.Minimum.y - editedArea.Minimum.y;
    if (hiddenPixels > 0) {
      const Vector2 contentPosition = scrollView.Content->AnchoredPosition();
      scrollView.Content->SetAnchoredPosition(
          {contentPosition.x, contentPosition.y + hiddenPixels / CanvasOf(Object())->ScaleFactor()});
    }
  }
}

void SheetPanel::OnCreated() {
  // The child "Handle" must exist before this component is created, so AddSheetPanel adds it
  // first.
  auto* flickArea = Object().FindChild("Handle");
  flickArea->GetOrAdd<SwipeEventHandler>().SwipeEvent.AddListener(this, &SheetPanel::HandleFlick);
  // Sets the anchors at once, so that the sheet does not first appear in the size that it was
  // created with.
  OnEveryFrame();
}

float SheetPanel::PortraitHeightRatio() const {
  if (_isFullHeight) return 1;
  // With a parent of 800 units, a needed height of 400 gives 0.5. A needed height of 100 gives
  // 0.125, which is raised to 0.2.
  const float neededHeightRatio = NeededHeight / RectOf(*Object().Parent()).Size().y;
  return NeededHeight > 0 ? std::clamp(neededHeightRatio, MIN_SHEET_HEIGHT_RATIO, MAX_SHEET_HEIGHT_RATIO)
                          : MAX_SHEET_HEIGHT_RATIO;
}

// A sheet whose content needs more than the maximum counts as high, because its ratio is clamped
// to exactly that maximum. At full height the ratio is 1, so a flick down closes the sheet and
// does not return it to the maximum ratio.
void SheetPanel::HandleFlick(SwipeDirection direction) {
  const bool isLowSheet = PortraitHeightRatio() < MAX_SHEET_HEIGHT_RATIO;
  if (direction == SwipeDirection::Down && !isLowSheet) CloseRequested.Invoke();
  if (direction == SwipeDirection::Up && !isLowSheet) _isFullHeight = true;
}

void SheetPanel::OnEveryFrame() {
  constexpr float LANDSCAPE_WIDTH_RATIO = 0.6f;
  const Vector2 screenSize = ScreenSize();
  const Vector2 topRightAnchor =
      screenSize.y > screenSize.x ? Vector2(1, PortraitHeightRatio()) : Vector2(LANDSCAPE_WIDTH_RATIO, 1);
  RectTransform& sheetRect = RectOf(Object());
  if (sheetRect.AnchorMax() != topRightAnchor) sheetRect.SetAnchors({0, 0}, topRightAnchor);
}

SheetPanel& AddSheetPanel(SceneObject& screenRoot, SceneObject& screen, std::string name, std::string title) {
  auto& areaBehindSheet = AddImage(screenRoot, "Beside", TRANSPARENT);
  RectOf(areaBehindSheet.Object()).FillParent();
  // Puts the area behind the other children of screenRoot, so that it gets only the taps that miss
  // them.
  areaBehindSheet.Object().SetAsFirstSibling();
  SceneObject& sheet = AddRoundedPanel(screen, std::move(name), Background::Sheet).Object();
  RectOf(sheet).FillParent();
  auto& flickArea = AddImage(sheet, "Handle", TRANSPARENT);
  RectOf(flickArea.Object()).SetAnchors({0, 1}, {1, 1}).SetPivot({0.5f, 1}).SetSizeDelta({0, TOUCH_TARGET_SIZE});
  auto& panel = sheet.Add<SheetPanel>();
  sheet.Add<SheetWidthLimiter>();
  AddTitle(sheet, std::move(title));
  const auto requestClose = [&panel] { panel.CloseRequested.Invoke(); };
  AddCloseButton(sheet).Clicked.AddListener(&panel, requestClose);
  areaBehindSheet.Object().Add<Button>().Clicked.AddListener(&panel, requestClose);
  return panel;
}

}  // namespace plom

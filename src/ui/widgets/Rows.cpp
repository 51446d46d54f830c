#include "Rows.h"

#include "Canvas.h"
#include "Phone.h"
#include "Screen.h"
#include "SheetWidthLimiter.h"

namespace plom {
namespace {

constexpr float SWITCH_WIDTH = 46, SWITCH_HEIGHT = 26;
constexpr float INACTIVE_ALPHA = 0.65f;                             // readable even in bright sun
constexpr float MIN_SHEET_HEIGHT = 0.2f, MAX_SHEET_HEIGHT = 0.85f;  // ratios of the screen in portrait

SceneObject& AddSwitchImage(SceneObject& parent, const char* name, Colour colour, float side) {
  auto& pill = AddImage(parent, name, colour);
  pill.SetSprite(RoundedSprite(SWITCH_HEIGHT / 2));
  pill.IsHittable = false;
  RectOf(pill.Object()).Stretch();
  auto& knob = AddImage(pill.Object(), "Knob", WHITE);
  knob.SetSprite(DiscSprite());
  knob.IsHittable = false;
  RectOf(knob.Object()).Place({side, 0.5f}, Vector2(SWITCH_HEIGHT - 6), {(1 - 2 * side) * 3, 0});
  return pill.Object();
}

constexpr float ROW_MARGIN = 4;  // above and below the text

// Adds a row with a caption, a line below it, and free space at the right.
SceneObject& AddRow(SceneObject& list, std::string name, std::string caption, float spaceAtRight) {
  auto& row = AddImage(list, std::move(name), SHEET_COLOUR);
  RectOf(row.Object()).SetSizeDelta({0, TOUCH_SIZE});
  auto& line = AddImage(row.Object(), "Underline", LINE_COLOUR);
  line.IsHittable = false;
  RectOf(line.Object()).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0}).SetSizeDelta({0, 1});
  auto& text = AddText(row.Object(), "Caption", std::move(caption), FormatOf(TextRole::Body));
  RectOf(text.Object()).Stretch(0, ROW_MARGIN, spaceAtRight, ROW_MARGIN);
  row.Object().Add<TextRowLayout>().Text = &text;
  return row.Object();
}

DialogField& AddDialogRow(SceneObject& content) {
  SceneObject& row = AddAction(content, "Choice", "", ButtonRole::Other).Object();
  RectOf(row.GetInChildren<TextGraphic>(true)->Object())
      .Stretch(CHECKMARK_SPACE, ROW_MARGIN, CHECKMARK_SPACE, ROW_MARGIN);
  return row.Add<DialogField>();
}

}  // namespace

void ToggleSwitcher::SwitchToggle() {
  const bool isOn = Object().Get<Toggle>()->IsOn();
  OnToggle->SetActive(isOn);
  OffToggle->SetActive(!isOn);
  _shownState = isOn;
}

void ToggleSwitcher::OnEveryFrame() {
  if (_shownState != Object().Get<Toggle>()->IsOn()) SwitchToggle();
}

Toggle& AddToggleRow(SceneObject& list, std::string name, std::string caption) {
  SceneObject& row = AddRow(list, std::move(name), std::move(caption), SWITCH_WIDTH + SCREEN_SPACING);
  SceneObject& switchArea = AddRectangle(row, "Switch");
  RectOf(switchArea).Place({1, 0.5f}, {SWITCH_WIDTH, SWITCH_HEIGHT});
  auto& toggle = row.Add<Toggle>();
  toggle.DisabledColour = WHITE;  // SetRowActive fades the whole row
  auto& switcher = row.Add<ToggleSwitcher>();
  switcher.OffToggle = &AddSwitchImage(switchArea, "Off", {0.62f, 0.67f, 0.72f, 1}, 0);
  switcher.OnToggle = &AddSwitchImage(switchArea, "On", ACCENT_COLOUR, 1);
  switcher.SwitchToggle();
  return toggle;
}

OptionWithDialog& AddChoiceRow(SceneObject& list, std::string name, std::string caption,
                               DialogWindowController& dialog) {
  SceneObject& row = AddRow(list, std::move(name), std::move(caption), ICON_SIZE);
  constexpr float STATE_HEIGHT = TOUCH_SIZE / 2 - 3;
  RectOf(*row.FindChild("Caption")).Stretch(0, STATE_HEIGHT, ICON_SIZE, ROW_MARGIN);
  TextFormat format = FormatOf(TextRole::Note);
  format.Tint = ACCENT_COLOUR;
  format.Wrap = false;
  format.Overflow = TextFormat::TextOverflow::Ellipsis;
  auto& state = AddText(row, "StateName", "", format);
  RectOf(state.Object())
      .SetAnchors({0, 0}, {1, 0})
      .SetOffsetMin({0, ROW_MARGIN})
      .SetOffsetMax({-ICON_SIZE, STATE_HEIGHT});
  RectOf(AddIcon(row, "More", ICON_FORWARD, HINT_COLOUR).Object()).Place({1, 0.5f}, Vector2(ICON_SIZE));
  row.Add<Button>().DisabledColour = WHITE;
  row.SetActive(false);  // so that OptionWithDialog gets its fields before OnCreated runs
  auto& option = row.Add<OptionWithDialog>();
  option.Dialog = &dialog;
  option.StateName = &state;
  row.SetActive(true);
  return option;
}

void MarkAsSelected(SceneObject& row) {
  auto* text = row.GetInChildren<TextGraphic>(true);
  TextFormat format = text->Format();
  format.Tint = ACCENT_COLOUR;
  format.Style = FontStyle::Bold;
  text->SetFormat(format);
  auto& tick = AddIcon(row, "Tick", ICON_TICK, ACCENT_COLOUR);
  RectOf(tick.Object()).Place({0, 0.5f}, Vector2(CHECKMARK_SPACE - 2 * ROW_MARGIN), {ROW_MARGIN, 0});
}

void SetRowActive(SceneObject& row, bool isActive) {
  auto& group = row.GetOrAdd<CanvasGroup>();
  group.Interactable = isActive;
  group.SetAlpha(isActive ? 1 : INACTIVE_ALPHA);
}

DialogWindowController& AddChoiceDialog(SceneObject& screenRoot) {
  auto& shade = AddImage(screenRoot, "Dialog", SHADE_COLOUR);
  RectOf(shade.Object()).Stretch();
  shade.Object().SetActive(false);
  SceneObject& content = AddScrollingCard(shade.Object(), "Window");
  shade.Object().FindChild("Window")->Add<TapGesture>();  // taps between the choices must not close the dialog
  auto& dialog = shade.Object().Add<DialogWindowController>();
  dialog.Content = &content;
  dialog.Row = AddDialogRow;
  dialog.UseSeparator = false;
  shade.Object().Add<Button>().Clicked.AddListener(&dialog, &DialogWindowController::CloseDialog);
  return dialog;
}

void ContentHeightFitter::OnEveryFrame() {
  const auto* parent = Object().Parent()->Get<RectTransform>();
  RectTransform& rect = RectOf(Object());
  const float otherHeight = rect.Size().y - RectOf(*Content->Object().Parent()).Size().y;  // everything except the list
  const float height = std::min(Content->Size().y + otherHeight, parent->Size().y - 2 * SCREEN_MARGIN);
  if (rect.SizeDelta().y != height) rect.SetSizeDelta({rect.SizeDelta().x, height});
}

SceneObject& AddScrollingCard(SceneObject& screen, std::string name, Background background) {
  constexpr float WIDTH = 304;
  SceneObject& card = AddRoundedPanel(screen, std::move(name), background).Object();
  RectOf(card).SetSizeDelta({WIDTH, 0});
  SceneObject& content = AddScrollingList(card, "List");
  RectOf(*content.Parent()).Stretch();
  content.Get<ListLayout>()->Inside.Top = SCREEN_MARGIN;
  card.Add<ContentHeightFitter>().Content = &RectOf(content);
  return content;
}

// Hides the footer's buttons while the user types, if the sheet above the keyboard is too low, as in landscape.
void FocusedFieldScroller::ShowFooterIfItFits(bool isTyping) const {
  constexpr float MIN_HEIGHT_WITH_FOOTER = 4 * TOUCH_SIZE;
  SceneObject& sheet = *Object().Parent();
  SceneObject* footer = sheet.FindChild("Footer");
  const bool isVisible = !isTyping || RectOf(sheet).Size().y > MIN_HEIGHT_WITH_FOOTER;
  if (!footer || footer->IsActiveSelf() == isVisible) return;
  footer->SetActive(isVisible);
  RectOf(Object()).SetOffsetMin({0, isVisible ? RectOf(*footer).Size().y : 0});
}

void FocusedFieldScroller::OnEveryFrame() {
  const bool isTyping = CurrentPhone().Screen->IsKeyboardShown();
  ShowFooterIfItFits(isTyping);
  if (!isTyping) return;
  const auto& view = *Object().Get<ScrollView>();
  for (const auto* field : Object().GetAllInChildren<InputField>()) {
    if (!field->IsFocused()) continue;
    const Rectangle window = view.Viewport->ScreenRectangle();
    Rectangle editedArea = RectOf(field->Object()).ScreenRectangle();
    if (editedArea.Size().y > window.Size().y && field->Caret)
      editedArea = RectOf(field->Caret->Object()).ScreenRectangle();
    const float hiddenPixels = window.Minimum.y - editedArea.Minimum.y;
    if (hiddenPixels > 0) {
      const Vector2 position = view.Content->AnchoredPosition();
      view.Content->SetAnchoredPosition({position.x, position.y + hiddenPixels / CanvasOf(Object())->ScaleFactor()});
    }
  }
}

void SheetPanel::OnCreated() {
  auto* handle = Object().FindChild("Handle");
  handle->GetOrAdd<SwipeEventHandler>().SwipeEvent.AddListener(this, &SheetPanel::Flicked);
  OnEveryFrame();
}

float SheetPanel::PortraitHeight() const {
  if (_isFullHeight) return 1;
  const float needed = NeededHeight / RectOf(*Object().Parent()).Size().y;
  return NeededHeight > 0 ? std::clamp(needed, MIN_SHEET_HEIGHT, MAX_SHEET_HEIGHT) : MAX_SHEET_HEIGHT;
}

void SheetPanel::Flicked(SwipeDirection direction) {
  const bool isLowSheet = PortraitHeight() < MAX_SHEET_HEIGHT;
  if (direction == SwipeDirection::Down && !isLowSheet) CloseRequested.Invoke();
  if (direction == SwipeDirection::Up && !isLowSheet) _isFullHeight = true;
}

void SheetPanel::OnEveryFrame() {
  constexpr float WIDTH = 0.6f;  // as a ratio of the screen
  const Vector2 screen = ScreenSize();
  const Vector2 corner = screen.y > screen.x ? Vector2(1, PortraitHeight()) : Vector2(WIDTH, 1);
  RectTransform& rect = RectOf(Object());
  if (rect.AnchorMax() != corner) rect.SetAnchors({0, 0}, corner);
}

SheetPanel& AddSheetPanel(SceneObject& screenRoot, SceneObject& screen, std::string name, std::string title) {
  auto& sceneArea = AddImage(screenRoot, "Beside", CLEAR);
  RectOf(sceneArea.Object()).Stretch();
  sceneArea.Object().SetAsFirstSibling();
  SceneObject& sheet = AddRoundedPanel(screen, std::move(name), Background::Sheet).Object();
  RectOf(sheet).Stretch();
  auto& handle = AddImage(sheet, "Handle", CLEAR);
  RectOf(handle.Object()).SetAnchors({0, 1}, {1, 1}).SetPivot({0.5f, 1}).SetSizeDelta({0, TOUCH_SIZE});
  auto& panel = sheet.Add<SheetPanel>();
  sheet.Add<SheetWidthLimiter>();
  AddTitle(sheet, std::move(title));
  const auto close = [&panel] { panel.CloseRequested.Invoke(); };
  AddCloseButton(sheet).Clicked.AddListener(&panel, close);
  sceneArea.Object().Add<Button>().Clicked.AddListener(&panel, close);
  return panel;
}

}  // namespace plom

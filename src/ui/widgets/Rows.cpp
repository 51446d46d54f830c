#include "Rows.h"

#include "Canvas.h"
#include "Phone.h"
#include "Screen.h"
#include "SheetWidthLimiter.h"

namespace plom {
namespace {

constexpr float SWITCH_WIDTH = 46, SWITCH_HEIGHT = 26;
constexpr float INACTIVE_ALPHA = 0.65f;                      // still to be read, also in the sun
constexpr float LOWEST_SHEET = 0.2f, HIGHEST_SHEET = 0.85f;  // shares of an upright screen

SceneObject& AddSwitchLook(SceneObject& place, const char* name, Colour colour, float side) {
  auto& pill = AddImage(place, name, colour);
  pill.SetSprite(RoundedSprite(SWITCH_HEIGHT / 2));
  pill.IsHittable = false;
  RectOf(pill.Object()).Stretch();
  auto& knob = AddImage(pill.Object(), "Knob", WHITE);
  knob.SetSprite(DiscSprite());
  knob.IsHittable = false;
  RectOf(knob.Object()).Place({side, 0.5f}, Vector2(SWITCH_HEIGHT - 6), {(1 - 2 * side) * 3, 0});
  return pill.Object();
}

constexpr float ROW_MARGIN = 4;  // above and below its text

// A row with room at its right, a line below it, and its caption.
SceneObject& AddRow(SceneObject& list, std::string name, std::string caption, float roomAtTheRight) {
  auto& row = AddImage(list, std::move(name), SHEET_COLOUR);
  RectOf(row.Object()).SetSizeDelta({0, TOUCH_SIZE});
  auto& line = AddImage(row.Object(), "Underline", LINE_COLOUR);
  line.IsHittable = false;
  RectOf(line.Object()).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0}).SetSizeDelta({0, 1});
  auto& text = AddText(row.Object(), "Caption", std::move(caption), FormatOf(TextRole::Body));
  RectOf(text.Object()).Stretch(0, ROW_MARGIN, roomAtTheRight, ROW_MARGIN);
  row.Object().Add<TextRowLayout>().Text = &text;
  return row.Object();
}

DialogField& AddDialogRow(SceneObject& content) {
  SceneObject& row = AddAction(content, "Choice", "", ButtonRole::Other).Object();
  RectOf(row.GetInChildren<TextGraphic>(true)->Object()).Stretch(TICK_ROOM, ROW_MARGIN, TICK_ROOM, ROW_MARGIN);
  return row.Add<DialogField>();
}

}  // namespace

void ToggleSwitcher::SwitchToggle() {
  const bool isOn = Object().Get<Toggle>()->IsOn();
  OnToggle->SetActive(isOn);
  OffToggle->SetActive(!isOn);
  _shown = isOn;
}

void ToggleSwitcher::OnEveryFrame() {
  if (_shown != Object().Get<Toggle>()->IsOn()) SwitchToggle();
}

Toggle& AddToggleRow(SceneObject& list, std::string name, std::string caption) {
  SceneObject& row = AddRow(list, std::move(name), std::move(caption), SWITCH_WIDTH + SCREEN_SPACING);
  SceneObject& place = AddRectangle(row, "Switch");
  RectOf(place).Place({1, 0.5f}, {SWITCH_WIDTH, SWITCH_HEIGHT});
  auto& toggle = row.Add<Toggle>();
  toggle.DisabledColour = WHITE;  // SetRowActive greys all of it
  auto& look = row.Add<ToggleSwitcher>();
  look.OffToggle = &AddSwitchLook(place, "Off", {0.62f, 0.67f, 0.72f, 1}, 0);
  look.OnToggle = &AddSwitchLook(place, "On", ACCENT_COLOUR, 1);
  look.SwitchToggle();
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
  row.SetActive(false);  // complete before it is created
  auto& option = row.Add<OptionWithDialog>();
  option.Dialog = &dialog;
  option.StateName = &state;
  row.SetActive(true);
  return option;
}

void MarkAsChosen(SceneObject& row) {
  auto* text = row.GetInChildren<TextGraphic>(true);
  TextFormat format = text->Format();
  format.Tint = ACCENT_COLOUR;
  format.Style = FontStyle::Bold;
  text->SetFormat(format);
  auto& tick = AddIcon(row, "Tick", ICON_TICK, ACCENT_COLOUR);
  RectOf(tick.Object()).Place({0, 0.5f}, Vector2(TICK_ROOM - 2 * ROW_MARGIN), {ROW_MARGIN, 0});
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
  shade.Object().FindChild("Window")->Add<TapGesture>();  // beside a choice; only taps on the shade close the dialog
  auto& dialog = shade.Object().Add<DialogWindowController>();
  dialog.Content = &content;
  dialog.Row = AddDialogRow;
  dialog.UseSeparator = false;
  shade.Object().Add<Button>().Clicked.AddListener(&dialog, &DialogWindowController::CloseDialog);
  return dialog;
}

void ContentHeightFitter::OnEveryFrame() {
  const auto* room = Object().Parent()->Get<RectTransform>();
  RectTransform& rect = RectOf(Object());
  const float beside = rect.Size().y - RectOf(*Content->Object().Parent()).Size().y;  // as a header above the list
  const float height = std::min(Content->Size().y + beside, room->Size().y - 2 * SCREEN_MARGIN);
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

// Above the keyboard of a lying phone there is no room for buttons, too.
void FocusedFieldScroller::MakeRoom(bool isTyping) const {
  constexpr float CROWDED = 4 * TOUCH_SIZE;
  SceneObject& sheet = *Object().Parent();
  SceneObject* footer = sheet.FindChild("Footer");
  const bool hasRoom = !isTyping || RectOf(sheet).Size().y > CROWDED;
  if (!footer || footer->IsActiveSelf() == hasRoom) return;
  footer->SetActive(hasRoom);
  RectOf(Object()).SetOffsetMin({0, hasRoom ? RectOf(*footer).Size().y : 0});
}

void FocusedFieldScroller::OnEveryFrame() {
  const bool isTyping = CurrentPhone().Screen->IsKeyboardShown();
  MakeRoom(isTyping);
  if (!isTyping) return;
  const auto& view = *Object().Get<ScrollView>();
  for (const auto* field : Object().GetAllInChildren<InputField>()) {
    if (!field->IsFocused()) continue;
    const Rectangle seen = view.Viewport->ScreenRectangle();
    Rectangle edited = RectOf(field->Object()).ScreenRectangle();
    if (edited.Size().y > seen.Size().y && field->Caret) edited = RectOf(field->Caret->Object()).ScreenRectangle();
    const float hidden = seen.Minimum.y - edited.Minimum.y;
    if (hidden > 0) {
      const Vector2 place = view.Content->AnchoredPosition();
      view.Content->SetAnchoredPosition({place.x, place.y + hidden / CanvasOf(Object())->ScaleFactor()});
    }
  }
}

void SheetPanel::OnCreated() {
  auto* handle = Object().FindChild("Handle");
  handle->GetOrAdd<SwipeEventHandler>().SwipeEvent.AddListener(this, &SheetPanel::Flicked);
  OnEveryFrame();
}

float SheetPanel::UprightHeight() const {
  if (_isWhole) return 1;
  const float needed = NeededHeight / RectOf(*Object().Parent()).Size().y;
  return NeededHeight > 0 ? std::clamp(needed, LOWEST_SHEET, HIGHEST_SHEET) : HIGHEST_SHEET;
}

void SheetPanel::Flicked(SwipeDirection direction) {
  const bool isLow = UprightHeight() < HIGHEST_SHEET;
  if (direction == SwipeDirection::Down && !isLow) CloseRequested.Invoke();
  if (direction == SwipeDirection::Up && !isLow) _isWhole = true;
}

void SheetPanel::OnEveryFrame() {
  constexpr float WIDTH = 0.6f;  // share of the screen
  const Vector2 screen = ScreenSize();
  const Vector2 corner = screen.y > screen.x ? Vector2(1, UprightHeight()) : Vector2(WIDTH, 1);
  RectTransform& rect = RectOf(Object());
  if (rect.AnchorMax() != corner) rect.SetAnchors({0, 0}, corner);
}

SheetPanel& AddSheetPanel(SceneObject& screenRoot, SceneObject& screen, std::string name, std::string title) {
  auto& beside = AddImage(screenRoot, "Beside", CLEAR);
  RectOf(beside.Object()).Stretch();
  beside.Object().SetAsFirstSibling();
  SceneObject& sheet = AddRoundedPanel(screen, std::move(name), Background::Sheet).Object();
  RectOf(sheet).Stretch();
  auto& handle = AddImage(sheet, "Handle", CLEAR);
  RectOf(handle.Object()).SetAnchors({0, 1}, {1, 1}).SetPivot({0.5f, 1}).SetSizeDelta({0, TOUCH_SIZE});
  auto& panel = sheet.Add<SheetPanel>();
  sheet.Add<SheetWidthLimiter>();
  AddTitle(sheet, std::move(title));
  const auto close = [&panel] { panel.CloseRequested.Invoke(); };
  AddCloseButton(sheet).Clicked.AddListener(&panel, close);
  beside.Object().Add<Button>().Clicked.AddListener(&panel, close);
  return panel;
}

}  // namespace plom

#include "DropDownWindow.h"

#include "Canvas.h"
#include "DisplayOrientation.h"
#include "Rows.h"
#include "TapGesture.h"

namespace plom {
namespace {

constexpr float WINDOW_WIDTH = 304;

Button& AddValueRow(SceneObject& rowContainer, const std::string& valueText, bool isSelected) {
  auto& row = AddButton(rowContainer, valueText, valueText);
  row.Object().Get<ImageGraphic>()->SetTint(SHEET_COLOUR);
  auto* caption = row.Object().GetInChildren<TextGraphic>(true);
  caption->SetFormat(FormatOf(TextRole::Body));
  RectOf(caption->Object()).FillParent(CHECKMARK_SPACE, 4, 4, 4);
  if (isSelected) MarkAsSelected(row.Object());
  return row;
}

}  // namespace

void DropDownWindow::OnCreated() {
  DisplayOrientation::Instance().OrientationChanged.AddListener(this,
                                                                [this](ScreenOrientation) { FitWindowToScreen(); });
}

void DropDownWindow::OpenDropDown(const JsonMap<std::string>& variants, const std::string& selectedItemKey) {
  Object().SetActive(true);
  Object().SetAsLastSibling();
  SceneObject& rowContainer = List->Content->Object();
  DestroyChildren(rowContainer, true);
  _selectedRow = nullptr;
  for (const auto& [valueKey, valueText] : variants) {
    const bool isSelected = EqualsIgnoreCase(valueKey, selectedItemKey);
    auto& row = AddValueRow(rowContainer, valueText, isSelected);
    if (isSelected) _selectedRow = &row.Object();
    row.Clicked.AddListener(this, [this, valueKey = valueKey] {
      OnValueChanged.Invoke(valueKey);
      CloseDialog();
    });
  }
  FitWindowToScreen();
}

void DropDownWindow::FitWindowToScreen() {
  if (!Object().IsActive()) return;
  LayOutNow(Object());
  const float contentHeight = List->Content->Size().y + 2 * SCREEN_SPACING;
  const float maxHeight = CanvasOf(Object())->SizeInUnits().y - 2 * TOUCH_TARGET_SIZE;
  RectOf(*Object().FindChild("Card")).SetSizeDelta({WINDOW_WIDTH, std::min(contentHeight, maxHeight)});
  if (_selectedRow) List->ScrollTo(RectOf(*_selectedRow));
}

void DropDownWindow::CloseDialog() {
  Object().SetActive(false);
  OnCloseRequested.Invoke();
}

Button& AddShadedCard(SceneObject& screenRoot, std::string name, const Vector2& cardSize) {
  auto& shade = AddImage(screenRoot, std::move(name), DIMMING_COLOUR);
  RectOf(shade.Object()).FillParent();
  shade.Object().SetActive(false);
  auto& button = shade.Object().Add<Button>();
  button.PressedColour = WHITE;
  auto& card = AddRoundedPanel(shade.Object(), "Card", Background::Sheet);
  card.Object().Add<TapGesture>();  // handles taps on the card, which must not close the window
  RectOf(card.Object()).SetSizeDelta(cardSize);
  return button;
}

DropDownWindow& AddDropDownWindow(SceneObject& screenRoot) {
  Button& shade = AddShadedCard(screenRoot, "DropDownWindow", {WINDOW_WIDTH, 0});
  auto& window = shade.Object().Add<DropDownWindow>();
  auto& valueList = AddScrollView(*shade.Object().FindChild("Card"), "List");
  RectOf(valueList.Object()).FillParent(SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING);
  valueList.Object().Get<ImageGraphic>()->SetTint(TRANSPARENT);
  window.List = &valueList;
  shade.Clicked.AddListener(&window, &DropDownWindow::CloseDialog);
  return window;
}

}  // namespace plom

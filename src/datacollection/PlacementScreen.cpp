// Builds the placement screen. The controls are at the lower edge, so that the scene stays visible. The form slides up
// in front of the scene. In landscape, it covers only the left half.
#include "Canvas.h"
#include "DisplayOrientation.h"
#include "Localisation.h"
#include "PlaceIcons.h"
#include "PlacemarkCreationMenuController.h"
#include "Screens.h"
#include "SheetWidthLimiter.h"
#include "TapGuard.h"

namespace plom {
namespace {

constexpr float PANEL_WIDTH = 344, PANEL_HEIGHT = 2 * TOUCH_SIZE + 3 * SCREEN_SPACING;
constexpr float SLIDING_SECONDS = 0.3f;
constexpr std::string_view ICON_UNDO = "9 19 4 14 9 9, 4 14 14 14, a 14 9.5 4.5 -90 90, 14 5 9 5";
constexpr std::string_view ICON_REDO = "15 19 20 14 15 9, 20 14 10 14, a 10 9.5 4.5 90 270, 10 5 15 5";
constexpr std::string_view ICON_MOVE =
    "12 3 12 21, 3 12 21 12, 9 6 12 3 15 6, 9 18 12 21 15 18, 6 9 3 12 6 15, 18 9 21 12 18 15";

SceneObject& AddRow(SceneObject& parent, const char* name) {
  SceneObject& row = AddRectangle(parent, name);
  row.Add<LayoutElement>().PreferredSize = {-1, TOUCH_SIZE};
  row.Add<ListLayout>().IsVertical = false;
  return row;
}

SceneObject& AddTouchArea(SceneObject& placement) {
  auto& area = AddImage(placement, "TouchArea", CLEAR);
  RectOf(area.Object()).Stretch();
  area.Object().Add<PointerGesture>();
  area.Object().Add<TapGesture>();
  area.Object().Add<TransformGesture>().Kinds = TRANSFORM_TRANSLATION;
  return area.Object();
}

// Adds an animation for each orientation, in which the sheet slides up from below the screen.
void AddScenarios(SwipeUpScreen& swipe, const Ref<RectTransform>& sheet) {
  const struct {
    const char* Name;
    float Height, Width;  // ratios to the screen
  } scenarios[] = {{"Preview_Portrait", 0.7f, 1}, {"Placement_Portrait", 0.7f, 1}, {"Landscape", 1, 0.5f}};
  for (const auto& [name, height, width] : scenarios) {
    const auto slide = [&, height = height, width = width](const char* direction, float from, float to) {
      const auto move = [sheet, height, width](float top) { sheet->SetAnchors({0, top - height}, {width, top}); };
      return AnimationClip{.Name = std::string(name) + direction,
                           .Tracks = {{move, {{0, from}, {SLIDING_SECONDS, to}}}}};
    };
    for (const bool isSwiped : {false, true}) {
      AnimationScenario scenario(
          {{SwipeDirection::Up, slide("Up", 0, height)}, {SwipeDirection::Down, slide("Down", height, 0)}},
          std::string(name) + (isSwiped ? "_Swiped" : ""), isSwiped ? SwipeDirection::Up : SwipeDirection::Down);
      const float top = isSwiped ? height : 0;
      scenario.DefaultPositionPreset = {.AnchorMin = {0, top - height}, .AnchorMax = {width, top}};
      swipe.Scenarios.push_back(std::move(scenario));
    }
  }
}

void AddSheet(SceneObject& canvasRoot, SceneObject& placement, PlacemarkCreationMenuController& menu) {
  auto& blocker = AddImage(placement, "Blocker", CLEAR);
  RectOf(blocker.Object()).Stretch();
  blocker.Object().SetActive(false);
  auto& outsideForm = AddImage(placement, "OutsideForm", CLEAR);
  RectOf(outsideForm.Object()).Stretch();
  outsideForm.Object().SetActive(false);
  menu.OutsideForm = &outsideForm.Object();

  SceneObject& sheet = AddRoundedPanel(placement, "Sheet", Background::Sheet).Object();
  sheet.Add<SheetWidthLimiter>();
  auto& attributes = sheet.Add<InfoCardAttributesControlle>();
  attributes.FieldsContainer = &AddScrollingList(sheet, "Attributes");
  attributes.DropDownWindow = &AddDropDownWindow(canvasRoot);
  attributes.DatePicker = &AddDatePicker(canvasRoot);
  auto& aboveKeyboard = sheet.Add<AboveKeyboardField>();
  aboveKeyboard.ScreenRect = &RectOf(sheet);
  aboveKeyboard.MainCanvasRect = &RectOf(canvasRoot);
  aboveKeyboard.InteractionBlocker = &blocker.Object();
  attributes.AboveKeyboardField = &aboveKeyboard;
  menu.Attributes = &attributes;
  menu.AboveKeyboardField = &aboveKeyboard;

  menu.Header = &AddPreviewHeader(sheet, Background::Sheet);
  RectOf(menu.Header->Object())
      .SetAnchors({0, 1}, {1, 1})
      .SetPivot({0.5f, 1})
      .SetOffsetMin({0, -TOUCH_SIZE})
      .SetOffsetMax({-TOUCH_SIZE, 0});
  auto& closeButton = AddIconButton(sheet, "Lower", ICON_DOWN, Background::Sheet);
  RectOf(closeButton.Object()).Place({1, 1}, Vector2(TOUCH_SIZE));

  auto& swipe = sheet.Add<SwipeUpScreen>();
  swipe.SwipeableScreen = &RectOf(sheet);
  swipe.InteractionBlocker = &blocker.Object();
  AddScenarios(swipe, &RectOf(sheet));
  closeButton.Clicked.AddListener(&swipe, &SwipeUpScreen::Swipe);
  menu.Sheet = &swipe;
  menu.PointerPlacementController->Form = &RectOf(sheet);
}

// Adds a button that is highlighted while the pointer follows the camera.
HighlightButtonController& AddFreeFlow(SceneObject& row) {
  auto& freeFlow = AddIconButton(row, "FreeFlow", ICON_CAMERA, Background::Glass);
  auto& highlight = AddImage(freeFlow.Object(), "Active", ACCENT_COLOUR);
  highlight.SetSprite(RoundedSprite());
  highlight.IsHittable = false;
  RectOf(highlight.Object()).Stretch(2, 2, 2, 2);
  highlight.Object().SetAsFirstSibling();
  highlight.Object().SetActive(false);
  auto& state = freeFlow.Object().Add<HighlightButtonController>();
  state.ActiveStateButtonImage = &highlight;
  return state;
}

// Adds the menu that the button with three dots opens.
void AddMoreMenu(SceneObject& placement, SceneObject& panel, Button& moreButton,
                 PlacemarkCreationMenuController& menu) {
  SceneObject& menuPanel = AddRoundedPanel(placement, "Menu", Background::Glass).Object();
  menuPanel.Add<ListLayout>().IsVertical = false;
  menuPanel.Add<ContentFitter>().FitsWidth = true;
  auto& history = menuPanel.Add<UndoRedoMenu>();
  history.UndoButton = &AddIconButton(menuPanel, "Undo", ICON_UNDO, Background::Glass);
  history.RedoButton = &AddIconButton(menuPanel, "Redo", ICON_REDO, Background::Glass);
  menu.UndoRedo = &history;
  menu.LineButtons.push_back(&AddIconButton(menuPanel, "MovePoint", ICON_MOVE, Background::Glass));
  menu.LineButtons.push_back(&AddIconButton(menuPanel, "DeletePoint", ICON_DELETE, Background::Glass));

  auto& timer = AddCountdown(moreButton.Object(), ACCENT_COLOUR.WithAlpha(0.5f));
  RectOf(timer.Object()).Stretch(4, 4, 4, 4);
  auto& dropDown = panel.Add<DropDownMenu>();
  dropDown.OpenButton = &moreButton;
  dropDown.ButtonsContainer = &menuPanel;
  dropDown.Timer = &timer;
  menu.Menu = &dropDown;
}

// Gives the button the width that the others in its row leave free.
void FillRemainingWidth(Button& button) {
  auto& layout = button.Object().Add<LayoutElement>();
  layout.PreferredSize = {0, -1};
  layout.FlexibleSize = {1, -1};
  TextGraphic& text = *button.Object().GetInChildren<TextGraphic>(true);
  TextFormat format = text.Format();
  format.Size = 15;  // a long word must fit on a narrow phone
  text.SetFormat(format);
  RectOf(text.Object()).Stretch(2, 2, 2, 2);
}

void AddPanel(SceneObject& placement, PlacemarkCreationMenuController& menu) {
  SceneObject& panel = AddRoundedPanel(placement, "Panel", Background::Glass).Object();
  menu.Panel = &RectOf(panel);
  auto& list = panel.Add<ListLayout>();
  list.Inside = {SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING};
  list.Spacing = SCREEN_SPACING;
  panel.Add<ContentFitter>();

  menu.FormButton = &AddFormButton(panel);

  SceneObject& row = AddRow(panel, "Buttons");
  menu.GnssButton = &AddIconButton(row, "Gnss", ICON_FIX, Background::Glass);
  menu.AimButton = &AddFreeFlow(row);
  menu.LineButtons.push_back(&AddIconButton(row, "AddPoint", ICON_PLUS, Background::Glass));
  auto& moreButton = AddIconButton(row, "More", ICON_MORE, Background::Glass);
  menu.DoneButton = &AddAction(row, "Done", Localise("DataCollection/done"));
  FillRemainingWidth(*menu.DoneButton);

  AddMoreMenu(placement, panel, moreButton, menu);
  for (const auto& button : menu.LineButtons) button->Object().GetOrAdd<TapGuard>().GuardsRepeatedTaps = true;
}

PlacementControlHintsManager& AddHints(SceneObject& placement) {
  SceneObject& panel = AddRoundedPanel(placement, "Hint", Background::Glass).Object();
  panel.Get<ImageGraphic>()->IsHittable = false;
  panel.Add<ListLayout>().Inside = {SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING};
  panel.Add<ContentFitter>();
  auto& text = AddText(panel, "Text", "", FormatOf(TextRole::Body, Background::Glass, TextAlignment::Centre));
  auto& hints = panel.Add<PlacementControlHintsManager>();
  hints.Text = &text;
  return hints;
}

}  // namespace

// In landscape, the controls are on the right, beside the form.
void PlacemarkCreationMenuController::ArrangeForOrientation() const {
  constexpr float MENU_BOTTOM = PANEL_HEIGHT + 2 * SCREEN_SPACING;
  const bool isPortrait = DisplayOrientation::Instance().IsPortrait();
  const float hintWidth = isPortrait ? 280 : 256;
  const float width = std::min(PANEL_WIDTH, CanvasOf(Object())->UnitSize().x - 2 * SCREEN_SPACING);
  const float side = isPortrait ? 0.5f : 1;
  const float right = isPortrait ? width / 2 : -SCREEN_SPACING;
  Panel->Place({side, 0}, {width, PANEL_HEIGHT}, {isPortrait ? 0 : right, SCREEN_SPACING});
  RectOf(*Menu->ButtonsContainer)
      .SetAnchors({side, 0}, {side, 0})
      .SetPivot({1, 0})
      .SetAnchoredPosition({right, MENU_BOTTOM});
  RectOf(Hints->Object())
      .Place({0.5f, 0}, {hintWidth, TOUCH_SIZE},
             isPortrait ? Vector2(0, MENU_BOTTOM + TOUCH_SIZE + 2 * SCREEN_SPACING)
                        : Vector2(-(width + SCREEN_SPACING) / 2, SCREEN_SPACING));
}

PlacemarkCreationMenuController& AddPlacementScreen(SceneObject& canvasRoot, SceneObject& screen) {
  SceneObject& placement = AddRectangle(screen, "Placement");
  RectOf(placement).Stretch();
  placement.SetActive(false);
  auto& menu = placement.Add<PlacemarkCreationMenuController>();

  auto& pointerPlacement = placement.Add<PointerPlacementController>();
  pointerPlacement.TouchArea = &AddTouchArea(placement);
  auto& distance = AddText(placement, "Distance", "", FormatOf(TextRole::Heading, Background::Glass));
  RectOf(distance.Object()).SetAnchors({0, 0}, {0, 0}).SetPivot({-0.2f, 0.5f}).SetSizeDelta({80, 24});
  pointerPlacement.HorizontalDistance = &distance;
  menu.PointerPlacementController = &pointerPlacement;

  AddPanel(placement, menu);
  menu.Hints = &AddHints(placement);
  AddSheet(canvasRoot, placement, menu);
  menu.Dialog = pointerPlacement.Dialog = &AddConfirmationDialog(canvasRoot);
  return menu;
}

}  // namespace plom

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

constexpr float PANEL_WIDTH = 344, PANEL_HEIGHT = 2 * TOUCH_TARGET_SIZE + 3 * SCREEN_SPACING;
constexpr float SLIDING_SECONDS = 0.3f;
constexpr std::string_view ICON_UNDO = "9 19 4 14 9 9, 4 14 14 14, a 14 9.5 4.5 -90 90, 14 5 9 5";
constexpr std::string_view ICON_REDO = "15 19 20 14 15 9, 20 14 10 14, a 10 9.5 4.5 90 270, 10 5 15 5";
constexpr std::string_view ICON_MOVE =
    "12 3 12 21, 3 12 21 12, 9 6 12 3 15 6, 9 18 12 21 15 18, 6 9 3 12 6 15, 18 9 21 12 18 15";

SceneObject& AddRow(SceneObject& parent, const char* name) {
  SceneObject& row = AddRectangle(parent, name);
  row.Add<LayoutElement>().PreferredSize = {-1, TOUCH_TARGET_SIZE};
  row.Add<ListLayout>().IsVertical = false;
  return row;
}

SceneObject& AddTouchArea(SceneObject& placementRoot) {
  auto& touchArea = AddImage(placementRoot, "TouchArea", TRANSPARENT);
  RectOf(touchArea.Object()).FillParent();
  touchArea.Object().Add<PointerGesture>();
  touchArea.Object().Add<TapGesture>();
  touchArea.Object().Add<TransformGesture>().AllowedKinds = TRANSFORM_TRANSLATION;
  return touchArea.Object();
}

// Adds the animations that slide the sheet up from below the screen and down again, for each layout.
void AddScenarios(SwipeUpScreen& swipeScreen, const Ref<RectTransform>& sheet) {
  const struct {
    const char* Name;
    float Height, Width;  // as ratios of the screen's size
  } scenarios[] = {{"Preview_Portrait", 0.7f, 1}, {"Placement_Portrait", 0.7f, 1}, {"Landscape", 1, 0.5f}};
  for (const auto& [name, height, width] : scenarios) {
    const auto createSlideClip = [&, height = height, width = width](const char* direction, float from, float to) {
      const auto setSheetTop = [sheet, height, width](float top) {
        sheet->SetAnchors({0, top - height}, {width, top});
      };
      return AnimationClip{.Name = std::string(name) + direction,
                           .Tracks = {{setSheetTop, {{0, from}, {SLIDING_SECONDS, to}}}}};
    };
    for (const bool isSwiped : {false, true}) {
      AnimationScenario scenario({{SwipeDirection::Up, createSlideClip("Up", 0, height)},
                                  {SwipeDirection::Down, createSlideClip("Down", height, 0)}},
                                 std::string(name) + (isSwiped ? "_Swiped" : ""),
                                 isSwiped ? SwipeDirection::Up : SwipeDirection::Down);
      const float top = isSwiped ? height : 0;
      scenario.DefaultPositionPreset = {.AnchorMin = {0, top - height}, .AnchorMax = {width, top}};
      swipeScreen.Scenarios.push_back(std::move(scenario));
    }
  }
}

void AddSheet(SceneObject& canvasRoot, SceneObject& placementRoot, PlacemarkCreationMenuController& controller) {
  auto& interactionBlocker = AddImage(placementRoot, "Blocker", TRANSPARENT);
  RectOf(interactionBlocker.Object()).FillParent();
  interactionBlocker.Object().SetActive(false);
  auto& outsideFormBlocker = AddImage(placementRoot, "OutsideForm", TRANSPARENT);
  RectOf(outsideFormBlocker.Object()).FillParent();
  outsideFormBlocker.Object().SetActive(false);
  controller.OutsideFormBlocker = &outsideFormBlocker.Object();

  SceneObject& sheet = AddRoundedPanel(placementRoot, "Sheet", Background::Sheet).Object();
  sheet.Add<SheetWidthLimiter>();
  auto& attributesForm = sheet.Add<InfoCardAttributesControlle>();
  attributesForm.FieldsContainer = &AddScrollingList(sheet, "Attributes");
  attributesForm.DropDownWindow = &AddDropDownWindow(canvasRoot);
  attributesForm.DatePicker = &AddDatePicker(canvasRoot);
  auto& aboveKeyboard = sheet.Add<AboveKeyboardField>();
  aboveKeyboard.ScreenRect = &RectOf(sheet);
  aboveKeyboard.MainCanvasRect = &RectOf(canvasRoot);
  aboveKeyboard.InteractionBlocker = &interactionBlocker.Object();
  attributesForm.AboveKeyboardField = &aboveKeyboard;
  controller.Attributes = &attributesForm;
  controller.AboveKeyboardField = &aboveKeyboard;

  controller.Header = &AddPreviewHeader(sheet, Background::Sheet);
  RectOf(controller.Header->Object())
      .SetAnchors({0, 1}, {1, 1})
      .SetPivot({0.5f, 1})
      .SetOffsetMin({0, -TOUCH_TARGET_SIZE})
      .SetOffsetMax({-TOUCH_TARGET_SIZE, 0});
  auto& closeButton = AddIconButton(sheet, "Lower", ICON_DOWN, Background::Sheet);
  RectOf(closeButton.Object()).PlaceAtAnchor({1, 1}, Vector2(TOUCH_TARGET_SIZE));

  auto& swipeScreen = sheet.Add<SwipeUpScreen>();
  swipeScreen.SwipeableScreen = &RectOf(sheet);
  swipeScreen.InteractionBlocker = &interactionBlocker.Object();
  AddScenarios(swipeScreen, &RectOf(sheet));
  closeButton.Clicked.AddListener(&swipeScreen, &SwipeUpScreen::Swipe);
  controller.Sheet = &swipeScreen;
  controller.PointerPlacementController->FormRectangle = &RectOf(sheet);
}

// Adds a button that is highlighted while the pointer follows the camera.
HighlightButtonController& AddAimButton(SceneObject& row) {
  auto& aimButton = AddIconButton(row, "FreeFlow", ICON_CAMERA, Background::Glass);
  auto& highlight = AddImage(aimButton.Object(), "Active", ACCENT_COLOUR);
  highlight.SetSprite(RoundedSprite());
  highlight.IsHittable = false;
  RectOf(highlight.Object()).FillParent(2, 2, 2, 2);
  highlight.Object().SetAsFirstSibling();
  highlight.Object().SetActive(false);
  auto& highlightController = aimButton.Object().Add<HighlightButtonController>();
  highlightController.ActiveStateButtonImage = &highlight;
  return highlightController;
}

// Adds the menu that the button with three dots opens.
void AddMoreMenu(SceneObject& placementRoot, SceneObject& panel, Button& moreButton,
                 PlacemarkCreationMenuController& controller) {
  SceneObject& menuPanel = AddRoundedPanel(placementRoot, "Menu", Background::Glass).Object();
  menuPanel.Add<ListLayout>().IsVertical = false;
  menuPanel.Add<ContentFitter>().FitsWidth = true;
  auto& undoRedoMenu = menuPanel.Add<UndoRedoMenu>();
  undoRedoMenu.UndoButton = &AddIconButton(menuPanel, "Undo", ICON_UNDO, Background::Glass);
  undoRedoMenu.RedoButton = &AddIconButton(menuPanel, "Redo", ICON_REDO, Background::Glass);
  controller.UndoRedo = &undoRedoMenu;
  controller.VertexButtons.push_back(&AddIconButton(menuPanel, "MovePoint", ICON_MOVE, Background::Glass));
  controller.VertexButtons.push_back(&AddIconButton(menuPanel, "DeletePoint", ICON_DELETE, Background::Glass));

  auto& hideTimer = AddCountdown(moreButton.Object(), ACCENT_COLOUR.WithAlpha(0.5f));
  RectOf(hideTimer.Object()).FillParent(4, 4, 4, 4);
  auto& dropDownMenu = panel.Add<DropDownMenu>();
  dropDownMenu.OpenButton = &moreButton;
  dropDownMenu.ButtonsContainer = &menuPanel;
  dropDownMenu.HideTimer = &hideTimer;
  controller.Menu = &dropDownMenu;
}

// Gives the button the width that the other buttons in its row leave free.
void FillRemainingWidth(Button& button) {
  auto& layout = button.Object().Add<LayoutElement>();
  layout.PreferredSize = {0, -1};
  layout.FlexibleSize = {1, -1};
  TextGraphic& text = *button.Object().GetInChildren<TextGraphic>(true);
  TextFormat format = text.Format();
  format.Size = 15;  // a long word must fit on a narrow phone
  text.SetFormat(format);
  RectOf(text.Object()).FillParent(2, 2, 2, 2);
}

void AddButtonPanel(SceneObject& placementRoot, PlacemarkCreationMenuController& controller) {
  SceneObject& panel = AddRoundedPanel(placementRoot, "Panel", Background::Glass).Object();
  controller.ButtonPanel = &RectOf(panel);
  auto& panelLayout = panel.Add<ListLayout>();
  panelLayout.InnerPadding = {SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING};
  panelLayout.Spacing = SCREEN_SPACING;
  panel.Add<ContentFitter>();

  controller.FormButton = &AddFormButton(panel);

  SceneObject& row = AddRow(panel, "Buttons");
  controller.GnssButton = &AddIconButton(row, "Gnss", ICON_GNSS_POSITION, Background::Glass);
  controller.AimButton = &AddAimButton(row);
  controller.VertexButtons.push_back(&AddIconButton(row, "AddPoint", ICON_PLUS, Background::Glass));
  auto& moreButton = AddIconButton(row, "More", ICON_MORE, Background::Glass);
  controller.DoneButton = &AddActionButton(row, "Done", Localise("DataCollection/done"));
  FillRemainingWidth(*controller.DoneButton);

  AddMoreMenu(placementRoot, panel, moreButton, controller);
  for (const auto& button : controller.VertexButtons) button->Object().GetOrAdd<TapGuard>().GuardsRepeatedTaps = true;
}

PlacementControlHintsManager& AddHints(SceneObject& placementRoot) {
  SceneObject& panel = AddRoundedPanel(placementRoot, "Hint", Background::Glass).Object();
  panel.Get<ImageGraphic>()->IsHittable = false;
  panel.Add<ListLayout>().InnerPadding = {SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING};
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
  const float panelWidth = std::min(PANEL_WIDTH, CanvasOf(Object())->SizeInUnits().x - 2 * SCREEN_SPACING);
  const float horizontalAnchor = isPortrait ? 0.5f : 1;
  const float rightOffset = isPortrait ? panelWidth / 2 : -SCREEN_SPACING;
  ButtonPanel->PlaceAtAnchor({horizontalAnchor, 0}, {panelWidth, PANEL_HEIGHT},
                             {isPortrait ? 0 : rightOffset, SCREEN_SPACING});
  RectOf(*Menu->ButtonsContainer)
      .SetAnchors({horizontalAnchor, 0}, {horizontalAnchor, 0})
      .SetPivot({1, 0})
      .SetAnchoredPosition({rightOffset, MENU_BOTTOM});
  RectOf(Hints->Object())
      .PlaceAtAnchor({0.5f, 0}, {hintWidth, TOUCH_TARGET_SIZE},
                     isPortrait ? Vector2(0, MENU_BOTTOM + TOUCH_TARGET_SIZE + 2 * SCREEN_SPACING)
                                : Vector2(-(panelWidth + SCREEN_SPACING) / 2, SCREEN_SPACING));
}

PlacemarkCreationMenuController& AddPlacementScreen(SceneObject& canvasRoot, SceneObject& screen) {
  SceneObject& placementRoot = AddRectangle(screen, "Placement");
  RectOf(placementRoot).FillParent();
  placementRoot.SetActive(false);
  auto& controller = placementRoot.Add<PlacemarkCreationMenuController>();

  auto& pointerPlacement = placementRoot.Add<PointerPlacementController>();
  pointerPlacement.TouchArea = &AddTouchArea(placementRoot);
  auto& distanceLabel = AddText(placementRoot, "Distance", "", FormatOf(TextRole::Heading, Background::Glass));
  RectOf(distanceLabel.Object()).SetAnchors({0, 0}, {0, 0}).SetPivot({-0.2f, 0.5f}).SetSizeDelta({80, 24});
  pointerPlacement.DistanceLabel = &distanceLabel;
  controller.PointerPlacementController = &pointerPlacement;

  AddButtonPanel(placementRoot, controller);
  controller.Hints = &AddHints(placementRoot);
  AddSheet(canvasRoot, placementRoot, controller);
  controller.Dialog = pointerPlacement.Dialog = &AddConfirmationDialog(canvasRoot);
  return controller;
}

}  // namespace plom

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
void AddScenarios(SwipeUpScreen& swipeScreen, const Ref<RectTransform>& formSheet) {
  const struct {
    const char* Name;
    float Height, Width;  // as ratios of the screen's size
  } scenarios[] = {{"Preview_Portrait", 0.7f, 1}, {"Placement_Portrait", 0.7f, 1}, {"Landscape", 1, 0.5f}};
  for (const auto& [scenarioName, heightRatio, widthRatio] : scenarios) {
    const auto createSlideClip = [&, heightRatio = heightRatio, widthRatio = widthRatio](const char* direction,
                                                                                         float from, float to) {
      const auto setSheetTop = [formSheet, heightRatio, widthRatio](float sheetTop) {
        formSheet->SetAnchors({0, sheetTop - heightRatio}, {widthRatio, sheetTop});
      };
      return AnimationClip{.Name = std::string(scenarioName) + direction,
                           .Tracks = {{setSheetTop, {{0, from}, {SLIDING_SECONDS, to}}}}};
    };
    for (const bool isSwiped : {false, true}) {
      AnimationScenario scenario({{SwipeDirection::Up, createSlideClip("Up", 0, heightRatio)},
                                  {SwipeDirection::Down, createSlideClip("Down", heightRatio, 0)}},
                                 std::string(scenarioName) + (isSwiped ? "_Swiped" : ""),
                                 isSwiped ? SwipeDirection::Up : SwipeDirection::Down);
      const float sheetTop = isSwiped ? heightRatio : 0;
      scenario.DefaultPositionPreset = {.AnchorMin = {0, sheetTop - heightRatio}, .AnchorMax = {widthRatio, sheetTop}};
      swipeScreen.Scenarios.push_back(std::move(scenario));
    }
  }
}

void AddSheet(SceneObject& canvasRoot, SceneObject& placementRoot, PlacemarkCreationMenuController& placementScreen) {
  auto& interactionBlocker = AddImage(placementRoot, "Blocker", TRANSPARENT);
  RectOf(interactionBlocker.Object()).FillParent();
  interactionBlocker.Object().SetActive(false);
  auto& outsideFormBlocker = AddImage(placementRoot, "OutsideForm", TRANSPARENT);
  RectOf(outsideFormBlocker.Object()).FillParent();
  outsideFormBlocker.Object().SetActive(false);
  placementScreen.OutsideFormBlocker = &outsideFormBlocker.Object();

  SceneObject& formSheet = AddRoundedPanel(placementRoot, "Sheet", Background::Sheet).Object();
  formSheet.Add<SheetWidthLimiter>();
  auto& attributesForm = formSheet.Add<InfoCardAttributesControlle>();
  attributesForm.FieldsContainer = &AddScrollingList(formSheet, "Attributes");
  attributesForm.DropDownWindow = &AddDropDownWindow(canvasRoot);
  attributesForm.DatePicker = &AddDatePicker(canvasRoot);
  auto& aboveKeyboardField = formSheet.Add<AboveKeyboardField>();
  aboveKeyboardField.ScreenRect = &RectOf(formSheet);
  aboveKeyboardField.MainCanvasRect = &RectOf(canvasRoot);
  aboveKeyboardField.InteractionBlocker = &interactionBlocker.Object();
  attributesForm.AboveKeyboardField = &aboveKeyboardField;
  placementScreen.Attributes = &attributesForm;
  placementScreen.AboveKeyboardField = &aboveKeyboardField;

  placementScreen.Header = &AddPreviewHeader(formSheet, Background::Sheet);
  RectOf(placementScreen.Header->Object())
      .SetAnchors({0, 1}, {1, 1})
      .SetPivot({0.5f, 1})
      .SetOffsetMin({0, -TOUCH_TARGET_SIZE})
      .SetOffsetMax({-TOUCH_TARGET_SIZE, 0});
  auto& closeButton = AddIconButton(formSheet, "Lower", ICON_DOWN, Background::Sheet);
  RectOf(closeButton.Object()).PlaceAtAnchor({1, 1}, Vector2(TOUCH_TARGET_SIZE));

  auto& swipeScreen = formSheet.Add<SwipeUpScreen>();
  swipeScreen.SwipeableScreen = &RectOf(formSheet);
  swipeScreen.InteractionBlocker = &interactionBlocker.Object();
  AddScenarios(swipeScreen, &RectOf(formSheet));
  closeButton.Clicked.AddListener(&swipeScreen, &SwipeUpScreen::Swipe);
  placementScreen.FormSheet = &swipeScreen;
  placementScreen.PointerPlacementController->FormRectangle = &RectOf(formSheet);
}

// Adds a button that is highlighted while the pointer follows the camera.
HighlightButtonController& AddAimButton(SceneObject& row) {
  auto& aimButton = AddIconButton(row, "FreeFlow", ICON_CAMERA, Background::Glass);
  auto& highlightImage = AddImage(aimButton.Object(), "Active", ACCENT_COLOUR);
  highlightImage.SetSprite(RoundedSprite());
  highlightImage.IsHittable = false;
  RectOf(highlightImage.Object()).FillParent(2, 2, 2, 2);
  highlightImage.Object().SetAsFirstSibling();
  highlightImage.Object().SetActive(false);
  auto& highlightController = aimButton.Object().Add<HighlightButtonController>();
  highlightController.ActiveStateButtonImage = &highlightImage;
  return highlightController;
}

// Adds the menu that the button with three dots opens.
void AddMoreMenu(SceneObject& placementRoot, SceneObject& buttonPanel, Button& moreButton,
                 PlacemarkCreationMenuController& placementScreen) {
  SceneObject& menuPanel = AddRoundedPanel(placementRoot, "Menu", Background::Glass).Object();
  menuPanel.Add<ListLayout>().IsVertical = false;
  menuPanel.Add<ContentFitter>().FitsWidth = true;
  auto& undoRedoMenu = menuPanel.Add<UndoRedoMenu>();
  undoRedoMenu.UndoButton = &AddIconButton(menuPanel, "Undo", ICON_UNDO, Background::Glass);
  undoRedoMenu.RedoButton = &AddIconButton(menuPanel, "Redo", ICON_REDO, Background::Glass);
  placementScreen.UndoRedo = &undoRedoMenu;
  placementScreen.VertexButtons.push_back(&AddIconButton(menuPanel, "MovePoint", ICON_MOVE, Background::Glass));
  placementScreen.VertexButtons.push_back(&AddIconButton(menuPanel, "DeletePoint", ICON_DELETE, Background::Glass));

  auto& autoHideTimer = AddCountdown(moreButton.Object(), ACCENT_COLOUR.WithAlpha(0.5f));
  RectOf(autoHideTimer.Object()).FillParent(4, 4, 4, 4);
  auto& dropDownMenu = buttonPanel.Add<DropDownMenu>();
  dropDownMenu.OpenButton = &moreButton;
  dropDownMenu.ButtonsContainer = &menuPanel;
  dropDownMenu.AutoHideTimer = &autoHideTimer;
  placementScreen.Menu = &dropDownMenu;
}

// Gives the button the width that the other buttons in its row leave free.
void FillRemainingWidth(Button& button) {
  auto& layoutElement = button.Object().Add<LayoutElement>();
  layoutElement.PreferredSize = {0, -1};
  layoutElement.FlexibleSize = {1, -1};
  TextGraphic& buttonText = *button.Object().GetInChildren<TextGraphic>(true);
  TextFormat textFormat = buttonText.Format();
  textFormat.Size = 15;  // a long word must fit on a narrow phone
  buttonText.SetFormat(textFormat);
  RectOf(buttonText.Object()).FillParent(2, 2, 2, 2);
}

void AddButtonPanel(SceneObject& placementRoot, PlacemarkCreationMenuController& placementScreen) {
  SceneObject& buttonPanel = AddRoundedPanel(placementRoot, "Panel", Background::Glass).Object();
  placementScreen.ButtonPanel = &RectOf(buttonPanel);
  auto& panelLayout = buttonPanel.Add<ListLayout>();
  panelLayout.InnerPadding = {SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING};
  panelLayout.Spacing = SCREEN_SPACING;
  buttonPanel.Add<ContentFitter>();

  placementScreen.FormButton = &AddOpenFormButton(buttonPanel);

  SceneObject& buttonRow = AddRow(buttonPanel, "Buttons");
  placementScreen.GnssButton = &AddIconButton(buttonRow, "Gnss", ICON_GNSS_POSITION, Background::Glass);
  placementScreen.AimButton = &AddAimButton(buttonRow);
  placementScreen.VertexButtons.push_back(&AddIconButton(buttonRow, "AddPoint", ICON_PLUS, Background::Glass));
  auto& moreButton = AddIconButton(buttonRow, "More", ICON_MORE, Background::Glass);
  placementScreen.DoneButton = &AddActionButton(buttonRow, "Done", Localise("DataCollection/done"));
  FillRemainingWidth(*placementScreen.DoneButton);

  AddMoreMenu(placementRoot, buttonPanel, moreButton, placementScreen);
  for (const auto& button : placementScreen.VertexButtons)
    button->Object().GetOrAdd<TapGuard>().GuardsRepeatedTaps = true;
}

PlacementControlHintsManager& AddHints(SceneObject& placementRoot) {
  SceneObject& hintPanel = AddRoundedPanel(placementRoot, "Hint", Background::Glass).Object();
  hintPanel.Get<ImageGraphic>()->IsHittable = false;
  hintPanel.Add<ListLayout>().InnerPadding = {SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING};
  hintPanel.Add<ContentFitter>();
  auto& hintText = AddText(hintPanel, "Text", "", FormatOf(TextRole::Body, Background::Glass, TextAlignment::Centre));
  auto& hints = hintPanel.Add<PlacementControlHintsManager>();
  hints.Text = &hintText;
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
  // The input is the first component, so that each frame handles it before the pointer moves.
  auto& input = placementRoot.Add<PlacementInput>();
  auto& placementScreen = placementRoot.Add<PlacemarkCreationMenuController>();

  auto& pointerPlacement = placementRoot.Add<PointerPlacementController>();
  pointerPlacement.Input = &input;
  pointerPlacement.TouchArea = &AddTouchArea(placementRoot);
  auto& distanceLabel = AddText(placementRoot, "Distance", "", FormatOf(TextRole::Heading, Background::Glass));
  RectOf(distanceLabel.Object()).SetAnchors({0, 0}, {0, 0}).SetPivot({-0.2f, 0.5f}).SetSizeDelta({80, 24});
  pointerPlacement.DistanceLabel = &distanceLabel;
  placementScreen.PointerPlacementController = &pointerPlacement;

  AddButtonPanel(placementRoot, placementScreen);
  placementScreen.Hints = &AddHints(placementRoot);
  AddSheet(canvasRoot, placementRoot, placementScreen);
  placementScreen.Dialog = pointerPlacement.Dialog = input.Dialog = &AddConfirmationDialog(canvasRoot);
  return placementScreen;
}

}  // namespace plom

#include "AdjustCalibrationControlController.h"
#include "BorderLayout.h"
#include "Canvas.h"
#include "CanvasSafeArea.h"
#include "DisplayOrientation.h"
#include "LoaderController.h"
#include "MapManager.h"
#include "MapMarkers.h"
#include "PlaceIcons.h"
#include "Tiles.h"

namespace plom {
namespace {

constexpr float TOUCH_AREA_SIZE = 6000;  // map units; larger than the visible part of the map at any scale
constexpr float PIN_HEIGHT = 34;

// Returns a width at which three buttons fit between those in the lower corners of the screen.
float BubbleButtonWidth(const SceneObject& toolbar) {
  constexpr float MAX_BUTTON_WIDTH = 64, CORNER_BUTTONS_WIDTH = 2 * (SCREEN_MARGIN + TOUCH_TARGET_SIZE + 4);
  const Vector2 canvasSize = CanvasOf(toolbar)->SizeInUnits();
  return std::min(MAX_BUTTON_WIDTH, (std::min(canvasSize.x, canvasSize.y) - CORNER_BUTTONS_WIDTH) / 3);
}
constexpr std::string_view ICON_STREET = "4 3 10 21, 20 3 14 21, 12 4 12 8, 12 11 12 14, 12 17 12 19";

void OnClick(Button& button, MapManager& map, void (MapManager::*action)()) {
  button.Clicked.AddListener(&map, action);
}

// ---- the map ----

// Adds an object to the map whose size on the screen does not change when the map is zoomed.
SceneObject& AddFixedSizeObject(SceneObject& movedMap, SceneObject& scaledMap, const char* name) {
  SceneObject& object = AddRectangle(movedMap, name);
  object.Add<ScaleController>().Initialize(0, scaledMap, ScaleController::X | ScaleController::Y, true, 1);
  return object;
}

// Adds the marker of the user's position. Its white border makes it visible on symbols of any colour.
void AddUserMarker(SceneObject& parent) {
  const auto addArrow = [&](const char* name, float halfWidth, float tipY, Colour colour) {
    const auto vertexAt = [](float x, float y) { return CanvasVertex{{x, y, 0}, {}, WHITE}; };
    auto& headingArrow = AddRectangle(parent, name).Add<MeshGraphic>();
    headingArrow.SetTriangles({vertexAt(-halfWidth, 6), vertexAt(0, tipY), vertexAt(halfWidth, 6)}, {0, 1, 2});
    headingArrow.SetTint(colour);
    headingArrow.IsHittable = false;
  };
  addArrow("HeadingBorder", 17, 38, WHITE);
  addArrow("Heading", 12, 31, USER_MARKER_COLOUR);
  AddUserDot(parent, "Dot");
}

// Adds the pin whose tip marks the selected place. The pin stays upright when the map is rotated. It also shows the
// place's name, unless the search bar does.
void AddPin(SceneObject& parent) {
  constexpr float PLACE_NAME_WIDTH = 170;
  SceneObject& uprightPin = *SceneObject::Create("Pin", &parent);
  uprightPin.Add<RotationCare>();
  auto& pinIcon = AddIcon(uprightPin, "Icon", "f 12 2 6 13 6.6 17 9 20 12 21 15 20 17.4 17 18 13", DANGER_COLOUR);
  RectOf(pinIcon.Object()).SetSizeDelta(Vector2(PIN_HEIGHT)).SetPivot({0.5f, 0.08f});
  uprightPin.SetLocalPosition({});

  SceneObject& placeNameLabel = AddRoundedPanel(uprightPin, "Name", Background::Glass).Object();
  placeNameLabel.Get<ImageGraphic>()->IsHittable = false;
  RectOf(placeNameLabel).SetPivot({0.5f, 0}).SetSizeDelta({PLACE_NAME_WIDTH, 0});
  placeNameLabel.SetLocalPosition({0, PIN_HEIGHT, 0});
  placeNameLabel.Add<ListLayout>().InnerPadding = {SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING / 2,
                                                   SCREEN_SPACING / 2};
  placeNameLabel.Add<ContentFitter>();
  AddText(placeNameLabel, "Text", "", FormatOf(TextRole::Note, Background::Glass, TextAlignment::Centre));
}

// Adds the controls for an adjustment: the user moves and rotates the map below a fixed marker that points up. This
// corrects the position and rotation of the scene.
void AddAdjustmentControls(SceneObject& mapMask, MapManager& map) {
  constexpr float HINT_WIDTH = 220;
  SceneObject& adjustmentScreen = AddRectangle(mapMask, "Adjustment");
  RectOf(adjustmentScreen).FillParent();
  AddUserMarker(AddRectangle(adjustmentScreen, "User"));
  auto& rotationSlider = AddEndlessSlider(adjustmentScreen, "Slider", SliderControl::Orientation::Horizontal, 10, 720);
  const float sliderHeight = RectOf(rotationSlider.Object()).Size().y;
  RectOf(rotationSlider.Object()).PlaceAtAnchor({0.5f, 0}, {260, sliderHeight}, {0, 3 * SCREEN_MARGIN});
  auto& rotationPanel = AddRoundedPanel(adjustmentScreen, "Value", Background::Glass);
  rotationPanel.IsHittable = false;
  RectOf(rotationPanel.Object())
      .PlaceAtAnchor({0.5f, 0}, {90, 34}, {0, 3 * SCREEN_MARGIN + sliderHeight + SCREEN_SPACING});
  auto& rotationText = AddText(rotationPanel.Object(), "Text", "",
                               FormatOf(TextRole::Heading, Background::Glass, TextAlignment::Centre));
  RectOf(rotationText.Object()).FillParent();

  // Tells the user that moving the map also moves the scene. Otherwise a user who only wants to see the next street
  // would move the scene by mistake.
  SceneObject& adjustmentHint = AddRoundedPanel(adjustmentScreen, "Hint", Background::Glass).Object();
  adjustmentHint.Get<ImageGraphic>()->IsHittable = false;
  RectOf(adjustmentHint).PlaceAtAnchor({0, 1}, {HINT_WIDTH, 0}, {SCREEN_MARGIN, -3 * SCREEN_MARGIN});
  adjustmentHint.Add<ListLayout>().InnerPadding = {SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING};
  adjustmentHint.Add<ContentFitter>();
  ShowLocalisedText(AddText(adjustmentHint, "Text", "", FormatOf(TextRole::Body, Background::Glass)),
                    "Calibration/place_hint");

  auto& doneButton = AddIconButton(adjustmentScreen, "Done", ICON_CHECK_MARK, Background::Glass);
  auto& doneButtonBackground = *doneButton.Object().Get<ImageGraphic>();
  doneButtonBackground.SetSprite(DiscSprite());
  doneButtonBackground.SetTint(GLASS_COLOUR);
  RectOf(doneButton.Object()).PlaceAtAnchor({1, 1}, Vector2(TOUCH_TARGET_SIZE), {-SCREEN_MARGIN, -3 * SCREEN_MARGIN});
  OnClick(doneButton, map, &MapManager::CloseAdjustCalibrationButtonClicked);
  map.CloseButtonFillingTimerController = &AddCountdown(doneButton.Object());
  map.CloseButtonFillingTimerController->Object().SetActive(false);
}

void AddMap(SceneObject& root, MapManager& map) {
  SceneObject& mapMask = AddImage(root, "MapMask", {0.93f, 0.94f, 0.95f, 1}).Object();
  RectOf(mapMask).FillParent();
  mapMask.Add<Mask>();
  SceneObject& scaledMap = AddImage(mapMask, "Transformer", TRANSPARENT).Object();
  RectOf(scaledMap).SetSizeDelta(Vector2(TOUCH_AREA_SIZE));
  scaledMap.Add<TransformGesture>();
  SceneObject& rotatedMap = *SceneObject::Create("Map", &scaledMap);
  SceneObject& movedMap = *SceneObject::Create("Containers", &rotatedMap);
  scaledMap.SetLocalScale(Vector3(5));  // the scale that belongs to the initial zoom level

  auto& mapTransformer = scaledMap.Add<RectTransformer>();
  mapTransformer.ScalingTransform = &scaledMap;
  mapTransformer.RotationTransform = &rotatedMap;
  mapTransformer.TranslationTransform = &movedMap;
  mapTransformer.MinScale = 0.25f;
  auto& tileProvider = scaledMap.Add<TileProvider>();
  tileProvider.RectTransformer = &mapTransformer;
  tileProvider.TileContainer = SceneObject::Create("Tiles", &movedMap);
  auto& placemarkProvider = mapMask.Add<MapPlacemarkProvider>();
  placemarkProvider.RectTransformer = &mapTransformer;
  placemarkProvider.AreaPlacemarksContainer = SceneObject::Create("Areas", &movedMap);
  placemarkProvider.LinePlacemarksContainer = SceneObject::Create("Lines", &movedMap);
  placemarkProvider.PointPlacemarkContainer = SceneObject::Create("Points", &movedMap);
  placemarkProvider.SelectionContainer = SceneObject::Create("Selected", &movedMap);
  map.AdditionalDataContainer = SceneObject::Create("StreetPictures", &movedMap);  // in front: gets taps when visible

  AddPin(AddFixedSizeObject(movedMap, scaledMap, "PositionPin"));
  auto& fixMarker = AddStrokes(AddFixedSizeObject(movedMap, scaledMap, "GnssMarker"), "Ring",
                               {PointsOnArc({}, 9), PointsOnArc({}, 2)}, 4, FIX_MARKER_COLOUR);
  fixMarker.IsHittable = false;
  AddUserMarker(AddFixedSizeObject(movedMap, scaledMap, "PositionMarker"));
  AddAdjustmentControls(mapMask, map);
}

// ---- the buttons ----

Button& AddMenuButton(SceneObject& parent, const char* name, std::string_view icon, const Vector2& corner,
                      const Vector2& offset) {
  auto& menuButton = AddIconButton(parent, name, icon, Background::Glass);
  RectOf(menuButton.Object()).PlaceAtAnchor(corner, Vector2(TOUCH_TARGET_SIZE), offset);
  menuButton.Object().Add<ButtonMapMenu>().Icon = menuButton.Object().FindChild("Icon")->Get<Graphic>();
  return menuButton;
}

template <class Controller>
Controller& SetUpBubbleButton(Button& button, int buttonIndex, const char* term) {
  const float buttonWidth = BubbleButtonWidth(button.Object());
  RectOf(button.Object())
      .PlaceAtAnchor({0, 0}, {buttonWidth, TOUCH_TARGET_SIZE}, {static_cast<float>(buttonIndex) * buttonWidth, 0});
  button.Object().Get<ImageGraphic>()->SetTint(TRANSPARENT);
  auto& buttonCaption = AddCaptionBelowIcon(button, term, buttonWidth < 60 ? 11 : 12);
  auto& buttonController = button.Object().Add<Controller>();
  buttonController.Icon = button.Object().FindChild("Icon")->Get<Graphic>();
  buttonController.Label = &buttonCaption;
  return buttonController;
}

void AddBubbleButtons(SceneObject& toolbar, MapManager& map) {
  SceneObject& bubblePanel = AddRoundedPanel(toolbar, "Bubble", Background::Glass).Object();
  RectOf(bubblePanel).PlaceAtAnchor({0.5f, 0}, {3 * BubbleButtonWidth(toolbar), TOUCH_TARGET_SIZE}, {0, SCREEN_MARGIN});
  auto& bubbleController = bubblePanel.Add<MapBubbleController>();
  auto& streetViewButton = AddIconButton(bubblePanel, "StreetView", ICON_STREET, Background::Glass);
  auto& streetViewController = SetUpBubbleButton<StreetViewButton>(streetViewButton, 0, "Map/street_view");
  auto& streetViewCountdown = AddCountdown(streetViewButton.Object());
  RectOf(streetViewCountdown.Object()).PlaceAtAnchor({0.5f, 0.5f}, Vector2(36), {0, 8});
  // Ends the street view mode 20 seconds after the last gesture. The countdown is visible during the last ten.
  streetViewCountdown.DelayTime = streetViewCountdown.AnimationTime = 10;
  streetViewCountdown.Object().SetActive(false);
  map.StreetViewFillingTimerController = &streetViewCountdown;
  auto& closeIcon = AddIcon(streetViewButton.Object(), "CloseIcon", ICON_CLOSE, WHITE);
  RectOf(closeIcon.Object()).SetAnchoredPosition({0, 8});
  closeIcon.Object().SetActive(false);
  streetViewController.CloseIcon = &closeIcon;
  OnClick(streetViewButton, map, &MapManager::StreetViewButtonClicked);
  bubbleController.StreetViewButton = &streetViewController;

  SceneObject& adjustButton = AddAdjustCalibrationControl(bubblePanel).Object();
  bubbleController.AdjustButton =
      &SetUpBubbleButton<BubbleButtonController>(*adjustButton.Get<Button>(), 1, "Map/adjust");
  auto& layersButton = AddIconButton(bubblePanel, "Layers", ICON_LAYERS, Background::Glass);
  bubbleController.LayersButton = &SetUpBubbleButton<BubbleButtonController>(layersButton, 2, "Map/layers");
  OnClick(layersButton, map, &MapManager::SceneLayersMenuButtonClicked);
}

void AddToolbar(SceneObject& root, MapManager& map) {
  constexpr float EDGE_MARGIN = SCREEN_MARGIN;
  SceneObject& toolbar = AddRectangle(root, "Toolbar");
  RectOf(toolbar).FillParent();
  root.Add<CanvasSafeArea>().SafeAreaRect = &RectOf(toolbar);
  OnClick(AddMenuButton(toolbar, "MainMenuButton", ICON_MENU, {0, 1}, {EDGE_MARGIN, -EDGE_MARGIN}), map,
          &MapManager::MainMenuButtonClicked);
  OnClick(AddMenuButton(toolbar, "SceneButton", ICON_CAMERA, {0, 0}, {EDGE_MARGIN, EDGE_MARGIN}), map,
          &MapManager::SceneButtonClicked);
  OnClick(AddMenuButton(toolbar, "UserPositionButton", ICON_USER_POSITION, {1, 0}, {-EDGE_MARGIN, EDGE_MARGIN}), map,
          &MapManager::UserPositionButtonClicked);
  AddBubbleButtons(toolbar, map);
}

// Builds the sign that rotates while tiles are loading.
void BuildLoadingSign(SceneObject& root) {
  auto& signBackground = root.Add<ImageGraphic>();
  signBackground.SetSprite(DiscSprite());
  signBackground.SetTint(GLASS_COLOUR);
  signBackground.IsHittable = false;
  RectOf(root).FillParent();
  AddStrokes(root, "Valve", {PointsOnArc({}, 9, 0, 270)}, 3, WHITE).IsHittable = false;
  root.Add<MapLoaderContoller>();
}

void AddStatusDisplays(SceneObject& root, MapManager& map) {
  constexpr float EDGE_MARGIN = SCREEN_MARGIN, COMPASS_SIZE = 44, LOADER_SIZE = 32;
  SceneObject& statusDisplays = AddRectangle(root, "Displays");
  RectOf(statusDisplays).FillParent();
  root.Add<CanvasSafeArea>().SafeAreaRect = &RectOf(statusDisplays);
  map.AccuracyBubbles = &AddAccuracyBubbles(statusDisplays);
  RectOf(map.AccuracyBubbles->Object()).PlaceAtAnchor({0.5f, 1}, {116, COMPASS_SIZE}, {0, -EDGE_MARGIN});
  auto& compass = AddImage(statusDisplays, "Compass", GLASS_COLOUR);
  compass.SetSprite(DiscSprite());
  compass.IsHittable = false;
  AddIcon(compass.Object(), "Needle", "f 8 12 12 22 16 12, 8 12 12 2 16 12, 8 12 16 12", WHITE);
  RectOf(compass.Object())
      .PlaceAtAnchor({1, 1}, Vector2(COMPASS_SIZE))
      .SetPivot(Vector2(0.5f))
      .SetAnchoredPosition(
          -Vector2(EDGE_MARGIN + TOUCH_TARGET_SIZE / 2, EDGE_MARGIN + 1.5f * TOUCH_TARGET_SIZE + SCREEN_SPACING));
  map.Compass = &compass.Object();

  SceneObject& loadingSign = AddRectangle(statusDisplays, "Loading");  // on the screen, just above "SceneButton"
  RectOf(loadingSign)
      .PlaceAtAnchor({0, 0}, Vector2(LOADER_SIZE))
      .SetPivot(Vector2(0.5f))
      .SetAnchoredPosition(
          {EDGE_MARGIN + TOUCH_TARGET_SIZE / 2, EDGE_MARGIN + TOUCH_TARGET_SIZE + SCREEN_SPACING + LOADER_SIZE / 2});
  auto& loaderController = loadingSign.Add<LoaderController>();
  loaderController.OverlayTemplate = BuildLoadingSign;
  root.GetInChildren<TileProvider>(true)->Loader = &loaderController;
}

// ---- the search ----

template <bool IS_LAST_ROW>
LocationVariant& AddPlaceRow(SceneObject& placesList) {
  auto& placeRow = AddActionButton(placesList, "Place", "", ButtonRole::Other);
  placeRow.Object().Get<ImageGraphic>()->SetTint(SHEET_COLOUR);
  auto& placeText = *placeRow.Object().GetInChildren<TextGraphic>(true);
  TextFormat textFormat = FormatOf(TextRole::Body);
  textFormat.Overflow = TextFormat::TextOverflow::Ellipsis;
  placeText.SetFormat(textFormat);
  if constexpr (!IS_LAST_ROW) {
    auto& rowSeparator = AddImage(placeRow.Object(), "Line", SEPARATOR_COLOUR);
    rowSeparator.IsHittable = false;
    RectOf(rowSeparator.Object()).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0}).SetSizeDelta({0, 1});
  }
  auto& locationVariant = placeRow.Object().Add<LocationVariant>();
  placeRow.Clicked.AddListener(&locationVariant, &LocationVariant::OnButtonClicked);
  return locationVariant;
}

SceneObject& AddSearchBarPanel(SceneObject& searchBar, const char* name) {
  constexpr float FRAME_WIDTH = 1;
  SceneObject& barPanel = AddRoundedPanel(searchBar, name, Background::Sheet).Object();
  RectOf(barPanel).SetAnchors({0, 1}, {1, 1}).SetPivot({0.5f, 1}).SetSizeDelta({0, TOUCH_TARGET_SIZE});
  auto& innerPanel = AddRoundedPanel(barPanel, "Border", Background::Sheet);
  innerPanel.IsHittable = false;
  RectOf(innerPanel.Object()).FillParent(FRAME_WIDTH, FRAME_WIDTH, FRAME_WIDTH, FRAME_WIDTH);
  barPanel.Add<BorderLayout>();
  return barPanel;
}

Button& AddClearButton(SceneObject& panel, LocationSearchController& searchController) {
  auto& clearButton = AddIconButton(panel, "Clear", ICON_CLOSE, Background::Sheet);
  RectOf(clearButton.Object()).PlaceAtAnchor({1, 0.5f}, Vector2(TOUCH_TARGET_SIZE));
  clearButton.Clicked.AddListener(&searchController, &LocationSearchController::ClearButtonClicked);
  return clearButton;
}

// Arranges the search bar for the screen's orientation. In landscape, the keyboard leaves room for only one row below
// the search bar: the places found are side by side, and the accuracy display is beside the search bar.
void ArrangeSearchBar(SceneObject& searchBar, SceneObject& placesPanel, const MapManager& map) {
  constexpr float LANDSCAPE_BAR_LEFT = SCREEN_MARGIN + TOUCH_TARGET_SIZE + SCREEN_SPACING, LANDSCAPE_BAR_WIDTH = 300,
                  PLACES_WIDTH = 520;
  const bool isPortrait = DisplayOrientation::Instance().IsPortrait();
  if (isPortrait) {
    RectOf(searchBar).SetAnchors({0, 1}, {1, 1}).SetPivot({0.5f, 1});
    RectOf(searchBar)
        .SetOffsetMin({SCREEN_MARGIN, -SCREEN_MARGIN - TOUCH_TARGET_SIZE})
        .SetOffsetMax(Vector2(-SCREEN_MARGIN));
    RectOf(placesPanel).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 1}).SetSizeDelta({0, 0});
  } else {
    RectOf(searchBar).PlaceAtAnchor({0, 1}, {LANDSCAPE_BAR_WIDTH, TOUCH_TARGET_SIZE},
                                    {LANDSCAPE_BAR_LEFT, -SCREEN_SPACING});
    RectOf(placesPanel).SetAnchors({0, 0}, {0, 0}).SetPivot({0, 1}).SetSizeDelta({PLACES_WIDTH, 0});
  }
  RectOf(placesPanel).SetAnchoredPosition({0, -4});
  auto& placesLayout = *placesPanel.FindChild("List")->Get<ListLayout>();
  placesLayout.IsVertical = isPortrait;
  placesLayout.ExpandsWidth = !isPortrait;
  const Vector2 accuracyDisplayAnchor(isPortrait ? 0.5f : 0.72f, 1);
  RectOf(map.AccuracyBubbles->Object()).SetAnchors(accuracyDisplayAnchor, accuracyDisplayAnchor);
}

void AddSearchControls(SceneObject& root, MapManager& map) {
  auto& searchButton = AddMenuButton(root, "SearchButton", ICON_SEARCH, {1, 1}, {-SCREEN_MARGIN, -SCREEN_MARGIN - 24});
  OnClick(searchButton, map, &MapManager::SearchButtonClicked);

  SceneObject& searchArea = AddRectangle(root, "Search");
  RectOf(searchArea).FillParent();
  root.Add<CanvasSafeArea>().SafeAreaRect = &RectOf(searchArea);
  SceneObject& searchBar = AddRectangle(searchArea, "Bar");
  auto& searchController = searchBar.Add<LocationSearchController>();
  SceneObject& typingPanel = AddSearchBarPanel(searchBar, "Typing");
  searchController.TypingBar = &typingPanel;
  auto& inputField = AddInputField(typingPanel, "Field", "");
  ShowLocalisedText(*inputField.Placeholder, "Map/search");
  inputField.Object().Get<ImageGraphic>()->SetTint(TRANSPARENT);
  RectOf(inputField.Object()).FillParent(0, 0, TOUCH_TARGET_SIZE, 0);
  searchController.InputField = &inputField;
  searchController.ClearButton = &AddClearButton(typingPanel, searchController).Object();

  SceneObject& placesPanel = AddRoundedPanel(searchBar, "Places", Background::Sheet).Object();
  placesPanel.Add<ListLayout>().InnerPadding = {4, 4, 4, 4};
  placesPanel.Add<ContentFitter>();
  SceneObject& placesList = AddRectangle(placesPanel, "List");
  placesList.Add<ListLayout>();
  ArrangeSearchBar(searchBar, placesPanel, map);
  DisplayOrientation::Instance().OrientationChanged.AddListener(
      &searchController,
      [&searchBar, &placesPanel, &map](ScreenOrientation) { ArrangeSearchBar(searchBar, placesPanel, map); });
  searchController.VariantBackground = &placesPanel;
  searchController.FoundPlacesList = &placesList;
  searchController.LocationVariantTemplate = AddPlaceRow<false>;
  searchController.LocationVariantFooterTemplate = AddPlaceRow<true>;
  placesPanel.SetActive(false);

  SceneObject& selectedPlacePanel = AddSearchBarPanel(searchBar, "Chosen");
  auto& selectedPlaceRow = AddActionButton(selectedPlacePanel, "Place", "", ButtonRole::Other);
  selectedPlaceRow.Object().Get<ImageGraphic>()->SetTint(TRANSPARENT);
  RectOf(selectedPlaceRow.Object()).FillParent(0, 0, TOUCH_TARGET_SIZE, 0);
  selectedPlaceRow.Clicked.AddListener(&searchController, &LocationSearchController::SearchButtonClicked);
  AddClearButton(selectedPlacePanel, searchController);
  searchController.SelectedPlaceBar = &selectedPlacePanel;
  selectedPlacePanel.SetActive(false);
  searchBar.SetActive(false);
  map.LocationSearchController = &searchController;
}

}  // namespace

void BuildMapScreen(SceneObject& root) {
  auto& canvas = root.Add<Canvas>();
  canvas.Order = static_cast<int>(ScreenLayer::Screen);
  UseScreenUnits(canvas);
  auto& map = root.Add<MapManager>();
  AddMap(root, map);
  AddStatusDisplays(root, map);
  AddToolbar(root, map);
  AddSearchControls(root, map);
}

}  // namespace plom

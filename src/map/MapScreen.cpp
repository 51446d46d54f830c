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

constexpr float TOUCH_AREA = 6000;  // map units; larger than the visible part of the map at any scale
constexpr float PIN_HEIGHT = 34;

// Returns a width at which three buttons fit between those in the lower corners of the screen.
float BubbleButtonWidth(const SceneObject& toolbar) {
  constexpr float MAX_WIDTH = 64, CORNER_BUTTONS_WIDTH = 2 * (SCREEN_MARGIN + TOUCH_SIZE + 4);
  const Vector2 size = CanvasOf(toolbar)->UnitSize();
  return std::min(MAX_WIDTH, (std::min(size.x, size.y) - CORNER_BUTTONS_WIDTH) / 3);
}
constexpr std::string_view ICON_STREET = "4 3 10 21, 20 3 14 21, 12 4 12 8, 12 11 12 14, 12 17 12 19";

void OnClick(Button& button, MapManager& map, void (MapManager::*action)()) {
  button.Clicked.AddListener(&map, action);
}

// ---- the map ----

// Adds an object to the map whose size on the screen does not change when the map is zoomed.
SceneObject& AddFixedSizeMark(SceneObject& pan, SceneObject& scaling, const char* name) {
  SceneObject& mark = AddRectangle(pan, name);
  mark.Add<ScaleController>().Initialize(0, scaling, ScaleController::X | ScaleController::Y, true, 1);
  return mark;
}

// Adds the marker of the user's position. Its white border makes it visible on symbols of any colour.
void AddUserMarker(SceneObject& mark) {
  const auto addArrow = [&](const char* name, float halfWidth, float tip, Colour colour) {
    const auto at = [](float x, float y) { return CanvasVertex{{x, y, 0}, {}, WHITE}; };
    auto& arrow = AddRectangle(mark, name).Add<MeshGraphic>();
    arrow.SetTriangles({at(-halfWidth, 6), at(0, tip), at(halfWidth, 6)}, {0, 1, 2});
    arrow.SetTint(colour);
    arrow.IsHittable = false;
  };
  addArrow("HeadingBorder", 17, 38, WHITE);
  addArrow("Heading", 12, 31, MARK_BLUE);
  AddUserDot(mark, "Dot");
}

// Adds the pin whose tip marks the selected place. The pin stays upright when the map is rotated. After the search has
// ended, it shows the place's name.
void AddPin(SceneObject& mark) {
  constexpr float NAME_WIDTH = 170;
  SceneObject& uprightPin = *SceneObject::Create("Pin", &mark);
  uprightPin.Add<RotationCare>();
  auto& pin = AddIcon(uprightPin, "Icon", "f 12 2 6 13 6.6 17 9 20 12 21 15 20 17.4 17 18 13", DANGER_COLOUR);
  RectOf(pin.Object()).SetSizeDelta(Vector2(PIN_HEIGHT)).SetPivot({0.5f, 0.08f});
  uprightPin.SetLocalPosition({});

  SceneObject& name = AddRoundedPanel(uprightPin, "Name", Background::Glass).Object();
  name.Get<ImageGraphic>()->IsHittable = false;
  RectOf(name).SetPivot({0.5f, 0}).SetSizeDelta({NAME_WIDTH, 0});
  name.SetLocalPosition({0, PIN_HEIGHT, 0});
  name.Add<ListLayout>().Inside = {SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING / 2, SCREEN_SPACING / 2};
  name.Add<ContentFitter>();
  AddText(name, "Text", "", FormatOf(TextRole::Note, Background::Glass, TextAlignment::Centre));
}

// Adds the controls for an adjustment: the user moves and rotates the map below a fixed marker that points up. This
// corrects the position and rotation of the scene.
void AddAdjustment(SceneObject& mask, MapManager& map) {
  constexpr float HINT_WIDTH = 220;
  SceneObject& overlay = AddRectangle(mask, "Adjustment");
  RectOf(overlay).Stretch();
  AddUserMarker(AddRectangle(overlay, "User"));
  auto& slider = AddEndlessSlider(overlay, "Slider", SliderControl::Orientation::Horizontal, 10, 720);
  const float height = RectOf(slider.Object()).Size().y;
  RectOf(slider.Object()).Place({0.5f, 0}, {260, height}, {0, 3 * SCREEN_MARGIN});
  auto& plate = AddRoundedPanel(overlay, "Value", Background::Glass);
  plate.IsHittable = false;
  RectOf(plate.Object()).Place({0.5f, 0}, {90, 34}, {0, 3 * SCREEN_MARGIN + height + SCREEN_SPACING});
  auto& text =
      AddText(plate.Object(), "Text", "", FormatOf(TextRole::Heading, Background::Glass, TextAlignment::Centre));
  RectOf(text.Object()).Stretch();

  // Tells the user that moving the map also moves the scene. Otherwise a user who only wants to see the next street
  // would move the scene by mistake.
  SceneObject& hint = AddRoundedPanel(overlay, "Hint", Background::Glass).Object();
  hint.Get<ImageGraphic>()->IsHittable = false;
  RectOf(hint).Place({0, 1}, {HINT_WIDTH, 0}, {SCREEN_MARGIN, -3 * SCREEN_MARGIN});
  hint.Add<ListLayout>().Inside = {SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING};
  hint.Add<ContentFitter>();
  ShowLocalisedText(AddText(hint, "Text", "", FormatOf(TextRole::Body, Background::Glass)), "Calibration/place_hint");

  auto& doneButton = AddIconButton(overlay, "Done", ICON_TICK, Background::Glass);
  auto& disc = *doneButton.Object().Get<ImageGraphic>();
  disc.SetSprite(DiscSprite());
  disc.SetTint(GLASS_COLOUR);
  RectOf(doneButton.Object()).Place({1, 1}, Vector2(TOUCH_SIZE), {-SCREEN_MARGIN, -3 * SCREEN_MARGIN});
  OnClick(doneButton, map, &MapManager::CloseAdjustCalibrationButtonClicked);
  map.CloseButtonFillingTimerController = &AddCountdown(doneButton.Object());
  map.CloseButtonFillingTimerController->Object().SetActive(false);
}

void AddMap(SceneObject& root, MapManager& map) {
  SceneObject& mask = AddImage(root, "MapMask", {0.93f, 0.94f, 0.95f, 1}).Object();
  RectOf(mask).Stretch();
  mask.Add<Mask>();
  SceneObject& scaledMap = AddImage(mask, "Transformer", CLEAR).Object();
  RectOf(scaledMap).SetSizeDelta(Vector2(TOUCH_AREA));
  scaledMap.Add<TransformGesture>();
  SceneObject& rotatedMap = *SceneObject::Create("Map", &scaledMap);
  SceneObject& movedMap = *SceneObject::Create("Containers", &rotatedMap);
  scaledMap.SetLocalScale(Vector3(5));  // the scale that belongs to the initial zoom level

  auto& transformer = scaledMap.Add<RectTransformer>();
  transformer.ScalingTransform = &scaledMap;
  transformer.RotationTransform = &rotatedMap;
  transformer.TranslationTransform = &movedMap;
  transformer.MinScale = 0.25f;
  auto& tiles = scaledMap.Add<TileProvider>();
  tiles.RectTransformer = &transformer;
  tiles.TileContainer = SceneObject::Create("Tiles", &movedMap);
  auto& placemarks = mask.Add<MapPlacemarkProvider>();
  placemarks.RectTransformer = &transformer;
  placemarks.AreaPlacemarksContainer = SceneObject::Create("Areas", &movedMap);
  placemarks.LinePlacemarksContainer = SceneObject::Create("Lines", &movedMap);
  placemarks.PointPlacemarkContainer = SceneObject::Create("Points", &movedMap);
  placemarks.SelectionContainer = SceneObject::Create("Selected", &movedMap);
  map.AdditionalDataContainer = SceneObject::Create("StreetPictures", &movedMap);  // in front: gets taps when visible

  AddPin(AddFixedSizeMark(movedMap, scaledMap, "PositionPin"));
  auto& fix =
      AddStrokes(AddFixedSizeMark(movedMap, scaledMap, "GnssMarker"), "Ring", {Arc({}, 9), Arc({}, 2)}, 4, MARK_GREEN);
  fix.IsHittable = false;
  AddUserMarker(AddFixedSizeMark(movedMap, scaledMap, "PositionMarker"));
  AddAdjustment(mask, map);
}

// ---- the buttons ----

Button& AddMenuButton(SceneObject& parent, const char* name, std::string_view icon, const Vector2& corner,
                      const Vector2& offset) {
  auto& button = AddIconButton(parent, name, icon, Background::Glass);
  RectOf(button.Object()).Place(corner, Vector2(TOUCH_SIZE), offset);
  button.Object().Add<ButtonMapMenu>().Icon = button.Object().FindChild("Icon")->Get<Graphic>();
  return button;
}

template <class Controller>
Controller& SetUpBubbleButton(Button& button, int place, const char* term) {
  const float width = BubbleButtonWidth(button.Object());
  RectOf(button.Object()).Place({0, 0}, {width, TOUCH_SIZE}, {static_cast<float>(place) * width, 0});
  button.Object().Get<ImageGraphic>()->SetTint(CLEAR);
  auto& label = AddCaptionBelow(button, term, width < 60 ? 11 : 12);
  auto& controller = button.Object().Add<Controller>();
  controller.Icon = button.Object().FindChild("Icon")->Get<Graphic>();
  controller.Label = &label;
  return controller;
}

void AddBubble(SceneObject& toolbar, MapManager& map) {
  SceneObject& bubble = AddRoundedPanel(toolbar, "Bubble", Background::Glass).Object();
  RectOf(bubble).Place({0.5f, 0}, {3 * BubbleButtonWidth(toolbar), TOUCH_SIZE}, {0, SCREEN_MARGIN});
  auto& controller = bubble.Add<MapBubbleController>();
  auto& streetViewButton = AddIconButton(bubble, "StreetView", ICON_STREET, Background::Glass);
  auto& streetView = SetUpBubbleButton<StreetViewButton>(streetViewButton, 0, "Map/street_view");
  auto& timer = AddCountdown(streetViewButton.Object());
  RectOf(timer.Object()).Place({0.5f, 0.5f}, Vector2(36), {0, 8});
  timer.DelayTime = timer.AnimationTime = 10;  // seconds; the user needs time to find a street
  timer.Object().SetActive(false);
  map.StreetViewFillingTimerController = &timer;
  auto& close = AddIcon(streetViewButton.Object(), "CloseIcon", ICON_CLOSE, WHITE);
  RectOf(close.Object()).SetAnchoredPosition({0, 8});
  close.Object().SetActive(false);
  streetView.CloseIcon = &close;
  OnClick(streetViewButton, map, &MapManager::StreetViewButtonClicked);
  controller.StreetViewButton = &streetView;

  SceneObject& adjust = AddAdjustCalibrationControl(bubble).Object();
  controller.AdjustButton = &SetUpBubbleButton<BubbleButtonController>(*adjust.Get<Button>(), 1, "Map/adjust");
  auto& layers = AddIconButton(bubble, "Layers", ICON_LAYERS, Background::Glass);
  controller.LayersButton = &SetUpBubbleButton<BubbleButtonController>(layers, 2, "Map/layers");
  OnClick(layers, map, &MapManager::SceneLayersMenuButtonClicked);
}

void AddToolbar(SceneObject& root, MapManager& map) {
  constexpr float MARGIN = SCREEN_MARGIN;
  SceneObject& toolbar = AddRectangle(root, "Toolbar");
  RectOf(toolbar).Stretch();
  root.Add<CanvasSafeArea>().SafeAreaRect = &RectOf(toolbar);
  OnClick(AddMenuButton(toolbar, "MainMenuButton", ICON_MENU, {0, 1}, {MARGIN, -MARGIN}), map,
          &MapManager::MainMenuButtonClicked);
  OnClick(AddMenuButton(toolbar, "SceneButton", ICON_CAMERA, {0, 0}, {MARGIN, MARGIN}), map,
          &MapManager::SceneButtonClicked);
  OnClick(AddMenuButton(toolbar, "UserPositionButton", ICON_MY_PLACE, {1, 0}, {-MARGIN, MARGIN}), map,
          &MapManager::UserPositionButtonClicked);
  AddBubble(toolbar, map);
}

// Builds the sign that rotates while tiles are loading.
void BuildMapLoader(SceneObject& root) {
  auto& disc = root.Add<ImageGraphic>();
  disc.SetSprite(DiscSprite());
  disc.SetTint(GLASS_COLOUR);
  disc.IsHittable = false;
  RectOf(root).Stretch();
  AddStrokes(root, "Valve", {Arc({}, 9, 0, 270)}, 3, WHITE).IsHittable = false;
  root.Add<MapLoaderContoller>();
}

void AddDisplays(SceneObject& root, MapManager& map) {
  constexpr float MARGIN = SCREEN_MARGIN, COMPASS = 44, LOADER = 32;
  SceneObject& displays = AddRectangle(root, "Displays");
  RectOf(displays).Stretch();
  root.Add<CanvasSafeArea>().SafeAreaRect = &RectOf(displays);
  map.AccuracyBubbles = &AddAccuracyBubbles(displays);
  RectOf(map.AccuracyBubbles->Object()).Place({0.5f, 1}, {116, COMPASS}, {0, -MARGIN});
  auto& compass = AddImage(displays, "Compass", GLASS_COLOUR);
  compass.SetSprite(DiscSprite());
  compass.IsHittable = false;
  AddIcon(compass.Object(), "Needle", "f 8 12 12 22 16 12, 8 12 12 2 16 12, 8 12 16 12", WHITE);
  RectOf(compass.Object())
      .Place({1, 1}, Vector2(COMPASS))
      .SetPivot(Vector2(0.5f))
      .SetAnchoredPosition(-Vector2(MARGIN + TOUCH_SIZE / 2, MARGIN + 1.5f * TOUCH_SIZE + SCREEN_SPACING));
  map.Compass = &compass.Object();

  SceneObject& loadingSign = AddRectangle(displays, "Loading");  // above the button "SceneButton"
  RectOf(loadingSign)
      .Place({0, 0}, Vector2(LOADER))
      .SetPivot(Vector2(0.5f))
      .SetAnchoredPosition({MARGIN + TOUCH_SIZE / 2, MARGIN + TOUCH_SIZE + SCREEN_SPACING + LOADER / 2});
  auto& loader = loadingSign.Add<LoaderController>();
  loader.OverlayTemplate = BuildMapLoader;
  root.GetInChildren<TileProvider>(true)->Loader = &loader;
}

// ---- the search ----

template <bool IS_LAST>
LocationVariant& AddVariant(SceneObject& list) {
  auto& row = AddAction(list, "Place", "", ButtonRole::Other);
  row.Object().Get<ImageGraphic>()->SetTint(SHEET_COLOUR);
  auto& text = *row.Object().GetInChildren<TextGraphic>(true);
  TextFormat format = FormatOf(TextRole::Body);
  format.Overflow = TextFormat::TextOverflow::Ellipsis;
  text.SetFormat(format);
  if constexpr (!IS_LAST) {
    auto& line = AddImage(row.Object(), "Line", LINE_COLOUR);
    line.IsHittable = false;
    RectOf(line.Object()).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0}).SetSizeDelta({0, 1});
  }
  auto& variant = row.Object().Add<LocationVariant>();
  row.Clicked.AddListener(&variant, &LocationVariant::OnButtonClicked);
  return variant;
}

SceneObject& AddBarPanel(SceneObject& bar, const char* name) {
  constexpr float FRAME = 1;
  SceneObject& panel = AddRoundedPanel(bar, name, Background::Sheet).Object();
  RectOf(panel).SetAnchors({0, 1}, {1, 1}).SetPivot({0.5f, 1}).SetSizeDelta({0, TOUCH_SIZE});
  auto& inside = AddRoundedPanel(panel, "Border", Background::Sheet);
  inside.IsHittable = false;
  RectOf(inside.Object()).Stretch(FRAME, FRAME, FRAME, FRAME);
  panel.Add<BorderLayout>();
  return panel;
}

Button& AddClearButton(SceneObject& panel, LocationSearchController& search) {
  auto& clear = AddIconButton(panel, "Clear", ICON_CLOSE, Background::Sheet);
  RectOf(clear.Object()).Place({1, 0.5f}, Vector2(TOUCH_SIZE));
  clear.Clicked.AddListener(&search, &LocationSearchController::ClearButtonClicked);
  return clear;
}

// In landscape, the keyboard leaves room for only one row below the search bar. So the places found are arranged side
// by side, and the accuracy display is beside the search bar.
void ArrangeSearch(SceneObject& bar, SceneObject& places, const MapManager& map) {
  constexpr float LEFT = SCREEN_MARGIN + TOUCH_SIZE + SCREEN_SPACING, LANDSCAPE_WIDTH = 300, PLACES_WIDTH = 520;
  const bool isPortrait = DisplayOrientation::Instance().IsPortrait();
  if (isPortrait) {
    RectOf(bar).SetAnchors({0, 1}, {1, 1}).SetPivot({0.5f, 1});
    RectOf(bar).SetOffsetMin({SCREEN_MARGIN, -SCREEN_MARGIN - TOUCH_SIZE}).SetOffsetMax(Vector2(-SCREEN_MARGIN));
    RectOf(places).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 1}).SetSizeDelta({0, 0});
  } else {
    RectOf(bar).Place({0, 1}, {LANDSCAPE_WIDTH, TOUCH_SIZE}, {LEFT, -SCREEN_SPACING});
    RectOf(places).SetAnchors({0, 0}, {0, 0}).SetPivot({0, 1}).SetSizeDelta({PLACES_WIDTH, 0});
  }
  RectOf(places).SetAnchoredPosition({0, -4});
  auto& list = *places.FindChild("List")->Get<ListLayout>();
  list.IsVertical = isPortrait;
  list.ExpandsWidth = !isPortrait;
  const Vector2 corner(isPortrait ? 0.5f : 0.72f, 1);
  RectOf(map.AccuracyBubbles->Object()).SetAnchors(corner, corner);
}

void AddSearch(SceneObject& root, MapManager& map) {
  auto& button = AddMenuButton(root, "SearchButton", ICON_SEARCH, {1, 1}, {-SCREEN_MARGIN, -SCREEN_MARGIN - 24});
  OnClick(button, map, &MapManager::SearchButtonClicked);

  SceneObject& area = AddRectangle(root, "Search");
  RectOf(area).Stretch();
  root.Add<CanvasSafeArea>().SafeAreaRect = &RectOf(area);
  SceneObject& bar = AddRectangle(area, "Bar");
  auto& search = bar.Add<LocationSearchController>();
  SceneObject& typingPanel = AddBarPanel(bar, "Typing");
  search.SearchState = &typingPanel;
  auto& field = AddInputField(typingPanel, "Field", "");
  ShowLocalisedText(*field.Placeholder, "Map/search");
  field.Object().Get<ImageGraphic>()->SetTint(CLEAR);
  RectOf(field.Object()).Stretch(0, 0, TOUCH_SIZE, 0);
  search.InputField = &field;
  search.ClearButton = &AddClearButton(typingPanel, search).Object();

  SceneObject& backdrop = AddRoundedPanel(bar, "Places", Background::Sheet).Object();
  backdrop.Add<ListLayout>().Inside = {4, 4, 4, 4};
  backdrop.Add<ContentFitter>();
  SceneObject& list = AddRectangle(backdrop, "List");
  list.Add<ListLayout>();
  ArrangeSearch(bar, backdrop, map);
  DisplayOrientation::Instance().OrientationChanged.AddListener(
      &search, [&bar, &backdrop, &map](ScreenOrientation) { ArrangeSearch(bar, backdrop, map); });
  search.VariantBackground = &backdrop;
  search.VariantsContainer = &list;
  search.LocationVariantTemplate = AddVariant<false>;
  search.LocationVariantFooterTemplate = AddVariant<true>;
  backdrop.SetActive(false);

  SceneObject& selectedPlacePanel = AddBarPanel(bar, "Chosen");
  auto& place = AddAction(selectedPlacePanel, "Place", "", ButtonRole::Other);
  place.Object().Get<ImageGraphic>()->SetTint(CLEAR);
  RectOf(place.Object()).Stretch(0, 0, TOUCH_SIZE, 0);
  place.Clicked.AddListener(&search, &LocationSearchController::SearchButtonClicked);
  AddClearButton(selectedPlacePanel, search);
  search.RepresentationState = &selectedPlacePanel;
  selectedPlacePanel.SetActive(false);
  bar.SetActive(false);
  map.LocationSearchController = &search;
}

}  // namespace

void BuildMapScreen(SceneObject& root) {
  auto& canvas = root.Add<Canvas>();
  canvas.Order = static_cast<int>(ScreenLayer::Screen);
  UseScreenUnits(canvas);
  auto& map = root.Add<MapManager>();
  AddMap(root, map);
  AddDisplays(root, map);
  AddToolbar(root, map);
  AddSearch(root, map);
}

}  // namespace plom

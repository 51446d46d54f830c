#include "DisplayOrientation.h"
#include "Localisation.h"
#include "MapMarkers.h"
#include "MobileCalibrationManager.h"
#include "PlaceIcons.h"
#include "Rows.h"
#include "Screens.h"

namespace plom {
namespace {

constexpr float MAIN_BUTTON_WIDTH = 156;  // fits between the round buttons on a narrow phone
constexpr float SKIP_WIDTH = 114, PILL_HEIGHT = 44, DISC_RADIUS = 245;
// distance of the user's marker from the screen's lower edge while the user turns the map, in canvas units
constexpr float MARKER_ABOVE_EDGE = 150, MARKER_ABOVE_EDGE_LANDSCAPE = 44;
constexpr std::string_view ICON_HOME = "3 12 12 20 21 12, 6 14 6 4 18 4 18 14, 10 4 10 10 14 10 14 4";
constexpr std::string_view ICON_WALK =
    "o 13 20 1.8, 12 16 11 10 14 7 15 2, 11 10 8 6 6 2, 12 15 8 13 7 10, 12 15 15 12 18 12";

using Manager = MobileCalibrationManager;

void OnClick(Button& button, Manager& manager, void (Manager::*action)()) {
  button.Clicked.AddListener(&manager, action);
}

// ---- the map ----

TexturePtr DiscMask() {
  constexpr int SIZE = 512;
  Image image(SIZE, SIZE, CLEAR);
  for (int y = 0; y < SIZE; ++y)
    for (int x = 0; x < SIZE; ++x)
      if (glm::length(Vector2(x, y) + 0.5f - SIZE / 2.0f) < SIZE / 2.0f) image.Set(x, y, WHITE);
  return std::make_shared<Texture>(std::move(image));
}

AnimationClip ScaleAnimation(const char* name, float from, float to) {
  return {.Name = name,
          .Placements = {{PlacementPart::Scale, {{0, Vector3(from, from, 1)}, {0.15, Vector3(to, to, 1)}}}}};
}

// Marks the user's position on the map, and keeps its size while the map is zoomed.
void AddMarker(SceneObject& step, SceneObject& scaling, CalibrationMenuController& menu, const Vector2& screen) {
  SceneObject& marks = *SceneObject::Create("Marks", &step);
  marks.Add<ScaleController>().Initialize(0, scaling, ScaleController::X | ScaleController::Y, true, 1);
  auto& directionLine = AddImage(marks, "Gaze", MARK_BLUE);
  directionLine.IsHittable = false;
  RectOf(directionLine.Object()).SetPivot({0.5f, 0});
  auto& animator = AddUserDot(marks, "Marker").Add<Animator>();
  animator.AddClip(ScaleAnimation("Interact", 1, 1.4f));
  animator.AddClip(ScaleAnimation("Rest", 1.4f, 1));

  auto& marker = marks.Add<LocationMarkerVisualAdapter>();
  marker.DirectionVector = &RectOf(directionLine.Object());
  marker.PositionMarkerAnimator = &animator;
  marker.Gesture = menu.TransformManipulatorsRoot->Get<TransformGesture>();
  marker.MapScreenRect = &RectOf(step).SetSizeDelta(screen);
  menu.LocationMarkerAdapter = &marker;
}

// Adds a ring with a tick every ten degrees and an "N". It turns with the map.
SceneObject& AddRotationScale(SceneObject& canvas) {
  SceneObject& circle = AddRectangle(canvas, "TurningCircle");
  std::vector<MapLine> strokes{Arc({}, DISC_RADIUS)};
  for (int degrees = 0; degrees < 360; degrees += 10) {
    const float angle = glm::radians(static_cast<float>(degrees));
    const Vector2 direction(std::sin(angle), std::cos(angle));
    strokes.push_back({direction * (DISC_RADIUS - (degrees % 90 == 0 ? 14.0f : 8.0f)), direction * DISC_RADIUS});
  }
  AddStrokes(circle, "Scale", strokes, 2, WHITE);
  auto& north = AddText(circle, "North", "N", FormatOf(TextRole::Heading, Background::Glass, TextAlignment::Centre));
  RectOf(north.Object()).SetSizeDelta({24, 24}).SetAnchoredPosition({0, DISC_RADIUS - 28});
  return circle;
}

template <class Transformer>
void SetTransforms(Transformer& transformer, SceneObject& scaling, SceneObject& rotation, SceneObject& translation) {
  transformer.ScalingTransform = &scaling;
  transformer.RotationTransform = &rotation;
  transformer.TranslationTransform = &translation;
}

// The map fills the screen while the user chooses their position. While they turn the map, it is a disc round the user.
void AddMapMask(SceneObject& root, SceneObject& object, const Vector2& portraitSize, CalibrationMenuController& menu) {
  auto& mask = root.Add<MapMaskVisualAdapter>();
  mask.MapMaskCanvas = object.Get<Canvas>();
  mask.Transformer = menu.TransformManipulatorsRoot;
  mask.DirectionCalibrationMapMask = DiscMask();
  mask.MaskCanvasSizeOnPositionCalibration = portraitSize;
  mask.MaskCanvasSizeOnDirectionCalibration = Vector2(2 * DISC_RADIUS);
  mask.DirectionMapMaskYPositionPortrait = MARKER_ABOVE_EDGE - portraitSize.y / 2;
  mask.DirectionMapMaskYPositionLandscape = MARKER_ABOVE_EDGE_LANDSCAPE - portraitSize.x / 2;
  mask.DirectionVector = menu.LocationMarkerAdapter->DirectionVector->Object().Parent()->FindChild("Gaze");
  mask.DirectionCircle = &AddRotationScale(object);
  menu.MapMaskAdapter = &mask;
}

void AddMap(SceneObject& root, CalibrationMenuController& menu) {
  SceneObject& object = *SceneObject::Create("Map", &root);
  auto& canvas = object.Add<Canvas>();
  canvas.Order = static_cast<int>(ScreenLayer::SceneHud);
  UseScreenUnits(canvas);
  const Vector2 screen = canvas.UnitSize(), portraitSize(std::min(screen.x, screen.y), std::max(screen.x, screen.y));

  SceneObject& window = AddImage(object, "MapMask", {0.93f, 0.94f, 0.95f, 1}).Object();
  window.Add<Mask>();
  window.Add<TransformGesture>();
  menu.TransformManipulatorsRoot = &window;
  SceneObject& scaling = *SceneObject::Create("Scaling", &window);
  SceneObject& step = *SceneObject::Create("Screen", &scaling);
  SceneObject& rotation = *SceneObject::Create("Rotation", &step);
  SceneObject& pan = *SceneObject::Create("Pan", &rotation);
  scaling.SetLocalScale(Vector3(CalibrationMenuController::INITIAL_SCALE));

  auto& tiles = window.Add<TileProvider>();
  tiles.TileContainer = SceneObject::Create("Tiles", &pan);
  tiles.MenuResolution = screen;
  menu.TileProvider = &tiles;
  auto& circle = AddImage(pan, "ApproximatePlace", MARK_BLUE.WithAlpha(0.18f));
  circle.SetSprite(DiscSprite());
  circle.IsHittable = false;
  menu.InitialApproximateCoordinatesPlane = &RectOf(circle.Object());
  auto& placemarks = window.Add<CalibrationPlacemarkProvider>();
  placemarks.LinePlacemarksContainer = SceneObject::Create("Lines", &pan);
  placemarks.PointPlacemarkContainer = SceneObject::Create("Points", &pan);
  placemarks.ScalingTransform = &scaling;
  menu.Placemarks = &placemarks;
  auto& fix = AddStrokes(pan, "GnssMarker", {Arc({}, 9), Arc({}, 2)}, 4, MARK_GREEN);
  fix.Object().Add<ScaleController>().Initialize(0.1f, scaling, ScaleController::X | ScaleController::Y, true, 1);
  menu.Gnss2DMarker = &fix.Object();

  auto& transformer = window.Add<RectTransformer>();
  SetTransforms(transformer, scaling, rotation, pan);
  transformer.MinScale = 2;  // smaller maps are useless for a calibration
  transformer.MaxScale = 20;
  transformer.RotatesAboutCentre = true;
  tiles.RectTransformer = &transformer;
  auto& directionTransformer = window.Add<WorldDirectionCalibrationMapTransformer>();
  SetTransforms(directionTransformer, scaling, rotation, step);
  directionTransformer.MinScale = transformer.MinScale;
  directionTransformer.MaxScale = transformer.MaxScale;
  directionTransformer.SetEnabled(false);
  window.Add<CalibrationMapTransformController>().ScalingTransform = &scaling;
  AddMarker(step, scaling, menu, screen);

  AddMapMask(root, object, portraitSize, menu);
}

// ---- the buttons ----

SceneObject& AddGroup(SceneObject& toolbar, const char* name) {
  SceneObject& group = AddRectangle(toolbar, name);
  RectOf(group).Stretch();
  group.Add<BreadcrumbFinder>().ButtonsContainer = &group;
  return group;
}

Button& AddIconAt(SceneObject& parent, const char* name, std::string_view icon, const Vector2& corner,
                  const Vector2& offset) {
  auto& button = AddIconButton(parent, name, icon, Background::Glass);
  RectOf(button.Object()).Place(corner, Vector2(TOUCH_SIZE), offset);
  return button;
}

// Adds a button with the name of the map provider. It opens the list of providers.
OptionWithDialog& AddMapChoice(SceneObject& parent, DialogWindowController& dialog, const Vector2& offset) {
  auto& button = AddAction(parent, "MapButton", "", ButtonRole::Other, Background::Glass);
  button.Object().Get<ImageGraphic>()->SetTint(GLASS_COLOUR);
  RectOf(button.Object()).Place({0, 0}, {108, TOUCH_SIZE}, offset);
  auto& option = button.Object().Add<OptionWithDialog>();
  option.StateName = button.Object().GetInChildren<TextGraphic>(true);
  option.Dialog = &dialog;
  return option;
}

void AddPlomButton(SceneObject& group, Manager& manager, bool isPortrait, const Vector2& corner) {
  constexpr const char* NAME = "PlomCalibrationButtonController";
  if (!isPortrait) {
    auto& button = AddIconAt(group, NAME, ICON_MAP, {1, 0}, corner);
    button.Object().Add<LandscapePlomCalibrationButtonController>();
    return OnClick(button, manager, &Manager::GoToPlomDirectionCalibration);
  }
  SceneObject& places = AddRectangle(group, NAME);
  RectOf(places).Stretch();
  auto& smallButton = AddIconAt(places, "Small", ICON_MAP, {1, 0}, corner);
  auto& largeButton = AddAction(places, "Large", Localise("Calibration/turn_map"));
  RectOf(largeButton.Object()).Place({0.5f, 0}, {MAIN_BUTTON_WIDTH, TOUCH_SIZE}, {0, SCREEN_MARGIN});
  largeButton.Object().SetActive(false);
  for (Button* button : {&smallButton, &largeButton}) OnClick(*button, manager, &Manager::GoToPlomDirectionCalibration);
  auto& controller = places.Add<PortraitPlomCalibrationButtonController>();
  controller.ButtonInDefaultPosition = &smallButton.Object();
  controller.ButtonInCustomPosition = &largeButton.Object();
}

// The main button is near the thumb. The buttons that help to find the position are in a column above it.
ToolbarOrientationAdapter& AddToolbar(SceneObject& screen, Manager& manager, DialogWindowController& dialog,
                                      bool isPortrait) {
  SceneObject& bar = AddRectangle(screen, isPortrait ? "Portrait" : "Landscape");
  RectOf(bar).Stretch();
  auto& toolbar = bar.Add<ToolbarOrientationAdapter>();
  const float edge = SCREEN_MARGIN, buttonStep = TOUCH_SIZE + SCREEN_SPACING;
  const Vector2 anchor(isPortrait ? 0.5f : 1, 0), offset(isPortrait ? 0 : -edge, edge);
  const auto addMain = [&](const char* name, const char* term, void (Manager::*action)()) {
    auto& button = AddAction(bar, name, Localise(term));
    RectOf(button.Object()).Place(anchor, {MAIN_BUTTON_WIDTH, TOUCH_SIZE}, offset);
    OnClick(button, manager, action);
    return Ref<SceneObject>(&button.Object());
  };
  toolbar.NextButton = addMain("Next", "Calibration/next", &Manager::ConfirmPositionButtonClicked);
  toolbar.DoneButton = addMain("Done", "Calibration/done", &Manager::DoneButtonClicked);
  auto& back = AddIconAt(bar, "Back", ICON_BACK, {0, 0}, {edge, edge});
  OnClick(back, manager, &Manager::GoToPositionCalibration);
  back.Object().SetActive(false);
  toolbar.BackToLocationCalibrationButton = &back.Object();

  SceneObject& position = AddGroup(bar, "PositionBreadcrumb");
  OnClick(AddIconAt(position, "GpsButton", ICON_FIX, {1, 0}, {-edge, edge + buttonStep}), manager,
          &Manager::GpsButtonClicked);
  OnClick(AddIconAt(position, "BookmarksButton", ICON_HOME, {1, 0}, {-edge, edge + 2 * buttonStep}), manager,
          &Manager::DefaultCoordinatesButtonClicked);
  auto& choice = AddMapChoice(position, dialog, {edge, isPortrait ? edge + buttonStep : edge});
  auto& options = *manager.CalibrationMenuOptionsController;
  (isPortrait ? options.MapProviderPortraitScreen : options.MapProviderLanscapeScreen) = &choice;
  toolbar.PositionBreadcrumb = position.Get<BreadcrumbFinder>();

  SceneObject& direction = AddGroup(bar, "DirectionBreadcrumb");
  const Vector2 corner(-edge, isPortrait ? edge : edge + buttonStep);
  OnClick(AddIconAt(direction, "WalkCalibrationButton", ICON_WALK, {1, 0}, corner), manager,
          &Manager::GoToWalkDirectionCalibration);
  AddPlomButton(direction, manager, isPortrait, corner);
  toolbar.DirectionBreadcrumb = direction.Get<BreadcrumbFinder>();
  bar.SetActive(false);
  return toolbar;
}

// Adds a hint over the map. Touches pass through it.
SceneObject& AddHint(SceneObject& screen, const char* name, const char* term, float marginBelow = 0) {
  auto& hint = AddRoundedPanel(screen, name, Background::Glass);
  hint.IsHittable = false;
  auto& text = AddText(hint.Object(), "Text", Localise(term),
                       FormatOf(TextRole::Body, Background::Glass, TextAlignment::Centre));
  RectOf(text.Object()).Stretch(SCREEN_SPACING, marginBelow, SCREEN_SPACING, 0);
  return hint.Object();
}

// Two arrows below the text show the directions of the swipe.
SceneObject& AddSwipeHint(SceneObject& screen) {
  constexpr float ARROWS_HEIGHT = 26, ARROW_SIZE = 22, ARROW_DISTANCE = 26;
  SceneObject& hint = AddHint(screen, "SwipeHint", "Calibration/swipe_to_turn", ARROWS_HEIGHT);
  SceneObject& arrows = AddRectangle(hint, "Arrows");
  RectOf(arrows).Place({0.5f, 0}, {}, {0, ARROWS_HEIGHT / 2 + 4});
  arrows.SetLocalScale(Vector3(ARROW_DISTANCE));
  const auto addArrow = [&](const char* name, std::string_view drawing) {
    auto& arrow = AddIcon(arrows, name, drawing, WHITE);
    RectOf(arrow.Object()).SetSizeDelta(Vector2(ARROW_SIZE / ARROW_DISTANCE));
    return Ref<SceneObject>(&arrow.Object());
  };
  auto& movement = arrows.Add<ArrowsMovement>();
  movement.Left = addArrow("Left", "20 12 4 12, 10 6 4 12 10 18");
  movement.Right = addArrow("Right", "4 12 20 12, 14 6 20 12 14 18");
  movement.Movement();
  return hint;
}

// Calls "arrange" now and whenever the display's orientation changes.
void ArrangeByOrientation(SceneObject& display,
                          const std::function<void(RectTransform& transform, bool isPortrait)>& arrange) {
  RectTransform& transform = RectOf(display);
  const auto turn = [&transform, arrange] { arrange(transform, DisplayOrientation::Instance().IsPortrait()); };
  turn();
  DisplayOrientation::Instance().OrientationChanged.AddListener(&transform, [turn](ScreenOrientation) { turn(); });
}

// In landscape, moves the display to the left: the middle of the screen is for the path ahead.
void KeepMiddleFree(SceneObject& display) {
  ArrangeByOrientation(display, [](RectTransform& transform, bool isPortrait) {
    const Vector2 anchor(isPortrait ? 0.5f : 0.27f, 1);
    transform.SetAnchors(anchor, anchor);
  });
}

void AddControls(SceneObject& root, Manager& manager) {
  SceneObject& object = *SceneObject::Create("Controls", &root);
  SceneObject& screen = AddScreen(object, ScreenLayer::Screen);
  CalibrationMenuController& menu = *manager.Controller;
  const float edge = SCREEN_SPACING;  // the same margin as for the buttons over the scene

  OnClick(AddIconAt(screen, "Close", ICON_CLOSE, {0, 1}, {edge, 0}), manager, &Manager::CloseButtonClicked);
  auto& skipButton = AddAction(screen, "Skip", Localise("Calibration/skip"), ButtonRole::Other, Background::Glass);
  skipButton.Object().Get<ImageGraphic>()->SetTint(GLASS_COLOUR);
  skipButton.Object().GetInChildren<TextGraphic>(true)->SetFormat(
      FormatOf(TextRole::Note, Background::Glass, TextAlignment::Centre));
  RectOf(skipButton.Object()).Place({1, 1}, {SKIP_WIDTH, TOUCH_SIZE}, {-edge, 0});
  OnClick(skipButton, manager, &Manager::SkipButtonClicked);
  auto& compass = AddImage(screen, "Compass", GLASS_COLOUR);
  compass.SetSprite(DiscSprite());
  compass.IsHittable = false;
  AddIcon(compass.Object(), "Needle", "f 8 12 12 22 16 12, 8 12 12 2 16 12, 8 12 16 12", WHITE);
  RectOf(compass.Object()).Place({1, 1}, Vector2(PILL_HEIGHT)).SetPivot(Vector2(0.5f));
  // puts the compass below the button "Skip", or beside it in landscape
  ArrangeByOrientation(compass.Object(), [](RectTransform& transform, bool isPortrait) {
    transform.SetAnchoredPosition(isPortrait
                                      ? -Vector2(SCREEN_SPACING + TOUCH_SIZE / 2, SCREEN_MARGIN + 1.5f * TOUCH_SIZE)
                                      : -Vector2(2 * SCREEN_SPACING + SKIP_WIDTH + PILL_HEIGHT / 2, TOUCH_SIZE / 2));
  });
  menu.Compass = &compass.Object();
  menu.AccuracyBubbles = &AddAccuracyBubbles(screen);
  RectOf(menu.AccuracyBubbles->Object()).Place({0.5f, 1}, {116, PILL_HEIGHT}, {(TOUCH_SIZE - SKIP_WIDTH) / 2, 0});
  KeepMiddleFree(menu.AccuracyBubbles->Object());

  menu.MapMaskAdapter->SwipeToRotateLabel = &AddSwipeHint(screen);
  menu.MapMaskAdapter->PositionHint = &AddHint(screen, "PositionHint", "Calibration/place_hint");

  SceneObject& toolbars = AddRectangle(screen, "Toolbars");
  RectOf(toolbars).Stretch();
  auto& dialog = AddChoiceDialog(*screen.Parent());  // its dark background must also cover the notches
  auto& toolbar = toolbars.Add<ToolbarVisualAdapter>();
  toolbar.PortraitOrientationAdapter = &AddToolbar(toolbars, manager, dialog, true);
  toolbar.LandscapeOrientationAdapter = &AddToolbar(toolbars, manager, dialog, false);
  menu.ToolbarAdapter = &toolbar;
}

// ---- the walk ----

AccuracyPanelController& AddAccuracyPanel(SceneObject& screen) {
  SceneObject& plate = AddRoundedPanel(screen, "Accuracy", Background::Glass).Object();
  RectOf(plate).Place({0.5f, 1}, {150, 72}, {0, -SCREEN_MARGIN - TOUCH_SIZE - SCREEN_SPACING});
  KeepMiddleFree(plate);
  auto& panel = plate.Add<AccuracyPanelController>();
  auto& title = AddText(plate, "Title", "", FormatOf(TextRole::Note, Background::Glass, TextAlignment::Centre));
  RectOf(title.Object()).SetAnchors({0, 1}, {1, 1}).SetPivot({0.5f, 1}).SetSizeDelta({0, 26});
  auto& value = AddText(plate, "Value", "", FormatOf(TextRole::Title, Background::Glass, TextAlignment::Centre));
  RectOf(value.Object()).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0}).SetSizeDelta({0, 44});
  const auto addBadge = [&](const char* name, std::string_view icon, Colour colour) {
    auto& badge = AddIcon(plate, name, icon, colour);
    RectOf(badge.Object()).Place({1, 0}, Vector2(24), {-SCREEN_SPACING, 10});
    return Ref<SceneObject>(&badge.Object());
  };
  panel.GoodAccuracy = addBadge("Good", ICON_TICK, GOOD_COLOUR);
  panel.AcceptableAccuracy = addBadge("Acceptable", "5 10 19 10, 5 14 19 14", GLASS_WARNING_COLOUR);
  panel.PoorAccuracy = addBadge("Poor", ICON_WARNING, DANGER_COLOUR);
  panel.Title = &title;
  panel.Value = &value;
  panel.Reset();
  return panel;
}

// Adds an arrow that points down. Its dark edge makes it visible in front of the path on the ground.
Graphic& AddArrow(SceneObject& screen) {
  auto& arrow = AddRectangle(screen, "Arrow").Add<MeshGraphic>();
  constexpr Colour EDGE{0, 0, 0, 0.7f};
  const auto at = [](float x, float y, Colour colour = WHITE) { return CanvasVertex{{x, y, 0}, {}, colour}; };
  arrow.SetTriangles(
      {at(-33, -5, EDGE), at(33, -5, EDGE), at(0, -50, EDGE), at(-12, 39, EDGE), at(12, 39, EDGE), at(12, -5, EDGE),
       at(-12, -5, EDGE), at(-26, -8), at(26, -8), at(0, -44), at(-9, 36), at(9, 36), at(9, -8), at(-9, -8)},
      {0, 1, 2, 3, 4, 5, 3, 5, 6, 7, 8, 9, 10, 11, 12, 10, 12, 13});
  arrow.IsHittable = false;
  RectOf(arrow.Object()).SetAnchoredPosition({0, -60});
  return arrow;
}

WalkOrientationAdapter& AddWalkControls(SceneObject& screen, WorldDirectionCalibrationController& walk,
                                        bool isPortrait) {
  SceneObject& bar = AddRectangle(screen, isPortrait ? "Portrait" : "Landscape");
  RectOf(bar).Stretch();
  auto& ui = bar.Add<WalkOrientationAdapter>();
  const auto addButton = [&](const char* name, const char* term) {
    auto& button = AddAction(bar, name, Localise(term));
    RectOf(button.Object())
        .Place({isPortrait ? 0.5f : 1, 0}, {MAIN_BUTTON_WIDTH, TOUCH_SIZE},
               {isPortrait ? 0 : -SCREEN_MARGIN, SCREEN_MARGIN});
    button.Clicked.AddListener(&walk, &WorldDirectionCalibrationController::Reset);
    button.Object().SetActive(false);
    return Ref<SceneObject>(&button.Object());
  };
  ui.ResetButton = addButton("Reset", "Calibration/begin_again");
  ui.TryAgainButton = addButton("TryAgain", "Calibration/try_again");

  auto& plate = AddRoundedPanel(bar, "Warning", Background::Glass);
  plate.IsHittable = false;
  RectOf(plate.Object()).Place({0.5f, 0}, {320, 92}, {0, SCREEN_MARGIN + TOUCH_SIZE + SCREEN_SPACING});
  auto& text = AddText(plate.Object(), "Text", "", FormatOf(TextRole::Body, Background::Glass, TextAlignment::Centre));
  RectOf(text.Object()).Stretch(SCREEN_MARGIN, 0, SCREEN_MARGIN, 0);
  auto& warning = plate.Object().Add<WarningHintTimerController>();
  warning.Message = &text;
  plate.Object().SetActive(false);
  ui.BadAccuracyHint = &warning;
  return ui;
}

void AddWalk(SceneObject& root, CalibrationMenuController& menu) {
  SceneObject& object = *SceneObject::Create("Walk", &root);
  SceneObject& screen = AddScreen(object, ScreenLayer::SceneControls);
  auto& drawing = object.Add<WorldDirectionCalibrationVisualizatorController>();
  auto& walk = object.Add<WorldDirectionCalibrationController>();
  drawing.Accuracy = &AddAccuracyPanel(screen);
  drawing.Arrow2d = &AddArrow(screen);
  walk.CalibrationVisualizator = &drawing;
  walk.PortraitUiAdapter = &AddWalkControls(screen, walk, true);
  walk.LandscapeUiAdapter = &AddWalkControls(screen, walk, false);

  const TextFormat smallFormat{.Size = 9, .Tint = WHITE};
  auto& debug = AddText(screen, "DebugInfo", "", smallFormat);
  RectOf(debug.Object()).Place({0, 0.5f}, {240, 340}, {SCREEN_SPACING, 0});
  debug.Object().SetActive(false);
  walk.DebugInfo = &debug;
  auto& limit = AddText(debug.Object(), "BearingErrorLimit", "", smallFormat);
  RectOf(limit.Object()).Place({1, 1}, {60, 14});
  walk.CurrentBearignErrorLimit = &limit;
  object.SetActive(false);
  menu.DirectionCalibrationController = &walk;
}

}  // namespace

void BuildCalibrationScreen(SceneObject& root) {
  auto& manager = root.Add<Manager>();
  auto& menu = root.Add<CalibrationMenuController>();
  manager.Controller = &menu;
  manager.CalibrationMenuOptionsController = &root.Add<CalibrationMenuOptionsController>();
  AddMap(root, menu);
  AddWalk(root, menu);
  AddControls(root, manager);
}

}  // namespace plom

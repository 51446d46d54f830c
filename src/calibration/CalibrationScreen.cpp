/*
 * Builds the object tree of the calibration screen in code and connects its components: the masked
 * map with the user's marker, the controls of the walk, and the buttons and hints over the map.
 * BuildCalibrationScreen() is the entry point, and the builders below it pass references on
 * through CalibrationMenuController, so their order matters. Most buttons call
 * MobileCalibrationManager, while the restart buttons of the walk call
 * WorldDirectionCalibrationController. Toolbars and walk controls are built twice, once for each
 * orientation of the phone. Several controls share one place on the screen and therefore depend on
 * being shown one at a time.
 */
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
constexpr float SKIP_BUTTON_WIDTH = 114, INDICATOR_HEIGHT = 44, MAP_DISC_RADIUS = 245;
// distance of the user's marker from the screen's lower edge while the user turns the map, in canvas units
constexpr float MARKER_EDGE_DISTANCE = 150, MARKER_EDGE_DISTANCE_LANDSCAPE = 44;
constexpr std::string_view ICON_HOME = "3 12 12 20 21 12, 6 14 6 4 18 4 18 14, 10 4 10 10 14 10 14 4";
constexpr std::string_view ICON_WALK =
    "o 13 20 1.8, 12 16 11 10 14 7 15 2, 11 10 8 6 6 2, 12 15 8 13 7 10, 12 15 15 12 18 12";

using Manager = MobileCalibrationManager;

void OnClick(Button& button, Manager& manager, void (Manager::*action)()) {
  button.Clicked.AddListener(&manager, action);
}

// ---- the map ----

TexturePtr CreateDiscMask() {
  constexpr int IMAGE_SIZE = 512;
  Image discImage(IMAGE_SIZE, IMAGE_SIZE, TRANSPARENT);
  // Adding 0.5 measures from the centre of a pixel, which makes the disc symmetrical. Pixel (256,
  // 256) is about 0.7 from the middle and becomes white; pixel (0, 0) is about 361 away, beyond
  // the radius of 256, and stays transparent.
  for (int y = 0; y < IMAGE_SIZE; ++y)
    for (int x = 0; x < IMAGE_SIZE; ++x)
      if (glm::length(Vector2(x, y) + 0.5f - IMAGE_SIZE / 2.0f) < IMAGE_SIZE / 2.0f) discImage.SetPixel(x, y, WHITE);
  return std::make_shared<Texture>(std::move(discImage));
}

AnimationClip CreateScaleAnimation(const char* name, float from, float to) {
  return {.Name = name,
          .PlacementTracks = {{PlacementPart::Scale, {{0, Vector3(from, from, 1)}, {0.15, Vector3(to, to, 1)}}}}};
}

// Adds the marker of the user's position, and the line that shows their heading. Both keep their size while the map is
// zoomed.
void AddUserMarker(SceneObject& mapWithMarker, SceneObject& scalingObject, CalibrationMenuController& menu,
                   const Vector2& screenSize) {
  SceneObject& markerRoot = *SceneObject::Create("Marks", &mapWithMarker);
  markerRoot.Add<ScaleController>().Initialize(0, scalingObject, ScaleController::X | ScaleController::Y, true, 1);
  auto& headingLine = AddImage(markerRoot, "Gaze", USER_MARKER_COLOUR);
  headingLine.IsHittable = false;
  // The pivot is in the middle of the lower edge, so the line turns about the end that lies at the
  // marker.
  RectOf(headingLine.Object()).SetPivot({0.5f, 0});
  auto& animator = AddUserDot(markerRoot, "Marker").Add<Animator>();
  // Each clip starts at the scale where the other ends, so the dot does not jump when they
  // alternate.
  animator.AddClip(CreateScaleAnimation("Interact", 1, 1.4f));
  animator.AddClip(CreateScaleAnimation("Rest", 1.4f, 1));

  auto& markerAdapter = markerRoot.Add<LocationMarkerVisualAdapter>();
  markerAdapter.HeadingLine = &RectOf(headingLine.Object());
  markerAdapter.PositionMarkerAnimator = &animator;
  // The gesture component must already be on MapTouchArea, so AddMap() adds it before it calls
  // this function.
  markerAdapter.Gesture = menu.MapTouchArea->Get<TransformGesture>();
  // Besides storing the reference, this gives the map object the size of the screen.
  markerAdapter.MapRect = &RectOf(mapWithMarker).SetSizeDelta(screenSize);
  menu.LocationMarkerAdapter = &markerAdapter;
}

// Adds a ring with a mark every ten degrees, and an "N". The ring turns with the map.
SceneObject& AddDegreeRing(SceneObject& canvas) {
  SceneObject& ring = AddRectangle(canvas, "TurningCircle");
  // The first stroke is the circle itself, and the loop adds 36 marks to it.
  std::vector<MapLine> strokes{PointsOnArc({}, MAP_DISC_RADIUS)};
  for (int degrees = 0; degrees < 360; degrees += 10) {
    const float angle = glm::radians(static_cast<float>(degrees));
    // Sine for x and cosine for y put 0 degrees at the top and count clockwise, as on a compass:
    // 90 degrees gives (1, 0), which is to the right.
    const Vector2 direction(std::sin(angle), std::cos(angle));
    // The marks at 0, 90, 180 and 270 degrees are longer. They run from radius 231 to 245, and the
    // others from 237 to 245.
    strokes.push_back(
        {direction * (MAP_DISC_RADIUS - (degrees % 90 == 0 ? 14.0f : 8.0f)), direction * MAP_DISC_RADIUS});
  }
  AddStrokes(ring, "Scale", strokes, 2, WHITE);
  auto& northLabel = AddText(ring, "North", "N", FormatOf(TextRole::Heading, Background::Glass, TextAlignment::Centre));
  // The letter sits at 245 - 28 = 217, inside the inner end of the long north mark at 231.
  RectOf(northLabel.Object()).SetSizeDelta({24, 24}).SetAnchoredPosition({0, MAP_DISC_RADIUS - 28});
  return ring;
}

template <class Transformer>
void SetTransformedObjects(Transformer& transformer, SceneObject& scaling, SceneObject& rotation,
                           SceneObject& translation) {
  transformer.ScalingTransform = &scaling;
  transformer.RotationTransform = &rotation;
  transformer.TranslationTransform = &translation;
}

// Adds the component that sets which part of the map is visible: the whole screen while the user chooses their
// position, and a disc round the user while they turn the map.
void AddMapMask(SceneObject& root, SceneObject& mapObject, const Vector2& portraitSize,
                CalibrationMenuController& menu) {
  auto& maskAdapter = root.Add<MapMaskVisualAdapter>();
  maskAdapter.MapMaskCanvas = mapObject.Get<Canvas>();
  maskAdapter.MaskedMap = menu.MapTouchArea;
  maskAdapter.DirectionCalibrationMapMask = CreateDiscMask();
  maskAdapter.MaskCanvasSizeOnPositionCalibration = portraitSize;
  maskAdapter.MaskCanvasSizeOnDirectionCalibration = Vector2(2 * MAP_DISC_RADIUS);
  // Both positions are measured from the middle of the screen, so half of its height is subtracted
  // from the distance to the lower edge. On a screen of 390 by 844 units, portrait gives 150 - 422
  // = -272. In landscape the height is the portrait width, which gives 44 - 195 = -151.
  maskAdapter.DirectionMapMaskYPositionPortrait = MARKER_EDGE_DISTANCE - portraitSize.y / 2;
  maskAdapter.DirectionMapMaskYPositionLandscape = MARKER_EDGE_DISTANCE_LANDSCAPE - portraitSize.x / 2;
  // Finds the heading line's own scene object by the name that AddUserMarker() gave it, so the two
  // names must stay equal. AddUserMarker() must have run before this.
  maskAdapter.HeadingLine = menu.LocationMarkerAdapter->HeadingLine->Object().Parent()->FindChild("Gaze");
  maskAdapter.DegreeRing = &AddDegreeRing(mapObject);
  menu.MapMaskAdapter = &maskAdapter;
}

void AddMap(SceneObject& root, CalibrationMenuController& menu) {
  SceneObject& mapObject = *SceneObject::Create("Map", &root);
  auto& canvas = mapObject.Add<Canvas>();
  canvas.Order = static_cast<int>(ScreenLayer::SceneHud);
  UseScreenUnits(canvas);
  // The size is read after UseScreenUnits(), so it is in canvas units. The shorter side becomes
  // the portrait width whichever way the phone is held at the start: 844 by 390 also gives (390,
  // 844).
  const Vector2 screenSize = canvas.SizeInUnits(),
                portraitSize(std::min(screenSize.x, screenSize.y), std::max(screenSize.x, screenSize.y));

  SceneObject& maskedMap = AddImage(mapObject, "MapMask", {0.93f, 0.94f, 0.95f, 1}).Object();
  // This object clips the map, and it also carries the gesture, the tile provider, the placemarks
  // and both transformers. Other code reaches them through MapTouchArea.
  maskedMap.Add<Mask>();
  maskedMap.Add<TransformGesture>();
  menu.MapTouchArea = &maskedMap;
  // The nesting decides what moves together. Scaling affects everything below it. The user's
  // marker hangs on "Screen", beside "Rotation", so it stays in place while the map turns or is
  // panned under it. "Pan" is inside "Rotation", so the tiles, placemarks and GNSS marker turn
  // with the map as one.
  SceneObject& scalingObject = *SceneObject::Create("Scaling", &maskedMap);
  SceneObject& mapWithMarker = *SceneObject::Create("Screen", &scalingObject);
  SceneObject& rotationObject = *SceneObject::Create("Rotation", &mapWithMarker);
  SceneObject& panObject = *SceneObject::Create("Pan", &rotationObject);
  scalingObject.SetLocalScale(Vector3(CalibrationMenuController::INITIAL_MAP_SCALE));

  auto& tileProvider = maskedMap.Add<TileProvider>();
  tileProvider.TileContainer = SceneObject::Create("Tiles", &panObject);
  tileProvider.MenuResolution = screenSize;
  menu.TileProvider = &tileProvider;
  // The circle has no ScaleController, so it grows with the map and keeps covering the same area
  // of ground.
  auto& accuracyCircle = AddImage(panObject, "ApproximatePlace", USER_MARKER_COLOUR.WithAlpha(0.18f));
  accuracyCircle.SetSprite(DiscSprite());
  accuracyCircle.IsHittable = false;
  menu.InitialApproximateCoordinatesPlane = &RectOf(accuracyCircle.Object());
  auto& placemarkProvider = maskedMap.Add<CalibrationPlacemarkProvider>();
  placemarkProvider.LinePlacemarksContainer = SceneObject::Create("Lines", &panObject);
  placemarkProvider.PointPlacemarkContainer = SceneObject::Create("Points", &panObject);
  placemarkProvider.ScalingTransform = &scalingObject;
  menu.Placemarks = &placemarkProvider;
  auto& gnssMarker =
      AddStrokes(panObject, "GnssMarker", {PointsOnArc({}, 9), PointsOnArc({}, 2)}, 4, FIX_MARKER_COLOUR);
  // Cancels the map's zoom, so that this marker keeps its size on the screen, unlike the circle
  // above.
  gnssMarker.Object().Add<ScaleController>().Initialize(0.1f, scalingObject, ScaleController::X | ScaleController::Y,
                                                        true, 1);
  menu.Gnss2DMarker = &gnssMarker.Object();

  auto& positionStepMapTransformer = maskedMap.Add<RectTransformer>();
  SetTransformedObjects(positionStepMapTransformer, scalingObject, rotationObject, panObject);
  positionStepMapTransformer.MinScale = 2;  // smaller maps are useless for a calibration
  positionStepMapTransformer.MaxScale = 20;
  positionStepMapTransformer.RotatesAboutCentre = true;
  tileProvider.RectTransformer = &positionStepMapTransformer;
  auto& directionStepMapTransformer = maskedMap.Add<WorldDirectionCalibrationMapTransformer>();
  // The last argument is the difference between the two steps. The first transformer moves the pan
  // object, so the map slides under the marker; this one moves the object that holds both the map
  // and the marker.
  SetTransformedObjects(directionStepMapTransformer, scalingObject, rotationObject, mapWithMarker);
  // Equal limits mean that a scale reached in one step is also valid in the other. The initial
  // scale of 6 lies between them.
  directionStepMapTransformer.MinScale = positionStepMapTransformer.MinScale;
  directionStepMapTransformer.MaxScale = positionStepMapTransformer.MaxScale;
  // Both transformers act on the same scaling and rotation objects, so they must not be enabled
  // together. The position step's one is active at first.
  directionStepMapTransformer.SetEnabled(false);
  maskedMap.Add<CalibrationMapTransformController>().ScalingTransform = &scalingObject;
  AddUserMarker(mapWithMarker, scalingObject, menu, screenSize);

  // This comes last because it reads MapTouchArea and LocationMarkerAdapter, which are set above.
  AddMapMask(root, mapObject, portraitSize, menu);
}

// ---- the buttons ----

SceneObject& AddButtonGroup(SceneObject& toolbar, const char* name) {
  SceneObject& group = AddRectangle(toolbar, name);
  // The group covers the whole toolbar, so buttons anchored to its corners land in the corners of
  // the screen area, and one object can show or hide them together.
  RectOf(group).FillParent();
  group.Add<BreadcrumbFinder>().ButtonsContainer = &group;
  return group;
}

Button& AddIconButtonAt(SceneObject& parent, const char* name, std::string_view icon, const Vector2& corner,
                        const Vector2& offset) {
  auto& button = AddIconButton(parent, name, icon, Background::Glass);
  // The offset is counted from the given corner, so a button at the right edge needs a negative x.
  RectOf(button.Object()).PlaceAtAnchor(corner, Vector2(TOUCH_TARGET_SIZE), offset);
  return button;
}

// Adds a button with the name of the map provider. It opens the list of providers.
OptionWithDialog& AddMapProviderButton(SceneObject& parent, DialogWindowController& dialog, const Vector2& offset) {
  auto& button = AddActionButton(parent, "MapButton", "", ButtonRole::Other, Background::Glass);
  button.Object().Get<ImageGraphic>()->SetTint(GLASS_COLOUR);
  RectOf(button.Object()).PlaceAtAnchor({0, 0}, {108, TOUCH_TARGET_SIZE}, offset);
  auto& mapProviderOption = button.Object().Add<OptionWithDialog>();
  mapProviderOption.ChoiceText = button.Object().GetInChildren<TextGraphic>(true);
  mapProviderOption.Dialog = &dialog;
  return mapProviderOption;
}

// Landscape gets a single round button. Portrait gets a pair with the same action: a round one in
// the corner and a large one at the bottom centre, which PortraitPlomCalibrationButtonController
// receives as the default and the custom variant.
void AddTurnMapButton(SceneObject& group, Manager& manager, bool isPortrait, const Vector2& cornerOffset) {
  constexpr const char* BUTTON_NAME = "PlomCalibrationButtonController";
  if (!isPortrait) {
    auto& button = AddIconButtonAt(group, BUTTON_NAME, ICON_MAP, {1, 0}, cornerOffset);
    button.Object().Add<LandscapePlomCalibrationButtonController>();
    return OnClick(button, manager, &Manager::GoToPlomDirectionCalibration);
  }
  SceneObject& buttonPair = AddRectangle(group, BUTTON_NAME);
  RectOf(buttonPair).FillParent();
  auto& smallButton = AddIconButtonAt(buttonPair, "Small", ICON_MAP, {1, 0}, cornerOffset);
  auto& largeButton = AddActionButton(buttonPair, "Large", Localise("Calibration/turn_map"));
  RectOf(largeButton.Object()).PlaceAtAnchor({0.5f, 0}, {MAIN_BUTTON_WIDTH, TOUCH_TARGET_SIZE}, {0, SCREEN_MARGIN});
  // The large button takes the same place as the portrait toolbar's main button, so it starts
  // hidden.
  largeButton.Object().SetActive(false);
  for (Button* button : {&smallButton, &largeButton}) OnClick(*button, manager, &Manager::GoToPlomDirectionCalibration);
  auto& buttonPairController = buttonPair.Add<PortraitPlomCalibrationButtonController>();
  buttonPairController.ButtonInDefaultPosition = &smallButton.Object();
  buttonPairController.ButtonInCustomPosition = &largeButton.Object();
}

// Adds the buttons for one orientation of the phone. The main button is near the thumb. The buttons that help to find
// the position are in a column at the right edge.
ToolbarOrientationAdapter& AddToolbar(SceneObject& screen, Manager& manager, DialogWindowController& dialog,
                                      bool isPortrait) {
  SceneObject& toolbarObject = AddRectangle(screen, isPortrait ? "Portrait" : "Landscape");
  RectOf(toolbarObject).FillParent();
  auto& toolbar = toolbarObject.Add<ToolbarOrientationAdapter>();
  const float margin = SCREEN_MARGIN, buttonStep = TOUCH_TARGET_SIZE + SCREEN_SPACING;
  // The main button is at the bottom centre in portrait and in the bottom right corner in
  // landscape, where the negative x keeps it inside the edge.
  const Vector2 mainButtonAnchor(isPortrait ? 0.5f : 1, 0), mainButtonOffset(isPortrait ? 0 : -margin, margin);
  // "Next" and "Done" both go to the main button's place, so they must not be visible at the same
  // time.
  const auto addMainButton = [&](const char* name, const char* term, void (Manager::*action)()) {
    auto& button = AddActionButton(toolbarObject, name, Localise(term));
    RectOf(button.Object()).PlaceAtAnchor(mainButtonAnchor, {MAIN_BUTTON_WIDTH, TOUCH_TARGET_SIZE}, mainButtonOffset);
    OnClick(button, manager, action);
    return Ref<SceneObject>(&button.Object());
  };
  toolbar.NextButton = addMainButton("Next", "Calibration/next", &Manager::ConfirmPositionButtonClicked);
  toolbar.DoneButton = addMainButton("Done", "Calibration/done", &Manager::DoneButtonClicked);
  auto& backButton = AddIconButtonAt(toolbarObject, "Back", ICON_BACK, {0, 0}, {margin, margin});
  OnClick(backButton, manager, &Manager::GoToPositionCalibration);
  backButton.Object().SetActive(false);
  toolbar.BackToLocationCalibrationButton = &backButton.Object();

  SceneObject& positionButtons = AddButtonGroup(toolbarObject, "PositionBreadcrumb");
  // The column starts one step above the corner, because in landscape the main button fills the
  // corner itself.
  OnClick(AddIconButtonAt(positionButtons, "GpsButton", ICON_GNSS_POSITION, {1, 0}, {-margin, margin + buttonStep}),
          manager, &Manager::GpsButtonClicked);
  OnClick(AddIconButtonAt(positionButtons, "BookmarksButton", ICON_HOME, {1, 0}, {-margin, margin + 2 * buttonStep}),
          manager, &Manager::DefaultCoordinatesButtonClicked);
  // In portrait this button is one step above "Back". In landscape it has exactly the same place
  // as "Back", so the two must not be shown together.
  auto& mapProviderOption =
      AddMapProviderButton(positionButtons, dialog, {margin, isPortrait ? margin + buttonStep : margin});
  // The controller must already be set in the manager. Its Initialize() dereferences both options,
  // so it can run only after both toolbars have been built.
  auto& optionsController = *manager.CalibrationMenuOptionsController;
  (isPortrait ? optionsController.PortraitMapProviderOption : optionsController.LandscapeMapProviderOption) =
      &mapProviderOption;
  toolbar.PositionStepButtons = positionButtons.Get<BreadcrumbFinder>();

  SceneObject& directionButtons = AddButtonGroup(toolbarObject, "DirectionBreadcrumb");
  // In landscape the main button occupies the corner, so these buttons move up by one step. The
  // walk button and the small button that turns the map share this place.
  const Vector2 cornerOffset(-margin, isPortrait ? margin : margin + buttonStep);
  OnClick(AddIconButtonAt(directionButtons, "WalkCalibrationButton", ICON_WALK, {1, 0}, cornerOffset), manager,
          &Manager::GoToWalkDirectionCalibration);
  AddTurnMapButton(directionButtons, manager, isPortrait, cornerOffset);
  toolbar.DirectionStepButtons = directionButtons.Get<BreadcrumbFinder>();
  toolbarObject.SetActive(false);
  return toolbar;
}

// Adds a hint over the map. Touches pass through it.
SceneObject& AddHint(SceneObject& screen, const char* name, const char* term, float marginBelow = 0) {
  auto& hint = AddRoundedPanel(screen, name, Background::Glass);
  hint.IsHittable = false;
  auto& hintText = AddText(hint.Object(), "Text", Localise(term),
                           FormatOf(TextRole::Body, Background::Glass, TextAlignment::Centre));
  // The margin below the text keeps a strip of the panel free. AddSwipeHint() puts its arrows
  // there.
  RectOf(hintText.Object()).FillParent(SCREEN_SPACING, marginBelow, SCREEN_SPACING, 0);
  return hint.Object();
}

// Adds the hint to swipe. Two moving arrows below its text show the directions.
SceneObject& AddSwipeHint(SceneObject& screen) {
  constexpr float ARROWS_HEIGHT = 26, ARROW_SIZE = 22, ARROW_DISTANCE = 26;
  SceneObject& hint = AddHint(screen, "SwipeHint", "Calibration/swipe_to_turn", ARROWS_HEIGHT);
  SceneObject& arrows = AddRectangle(hint, "Arrows");
  RectOf(arrows).PlaceAtAnchor({0.5f, 0}, {}, {0, ARROWS_HEIGHT / 2 + 4});
  // One local unit inside this object equals 26 canvas units. The arrows below are therefore sized
  // 22 / 26, or about 0.85, which comes out as 22 units again.
  arrows.SetLocalScale(Vector3(ARROW_DISTANCE));
  const auto addArrow = [&](const char* name, std::string_view icon) {
    auto& arrow = AddIcon(arrows, name, icon, WHITE);
    RectOf(arrow.Object()).SetSizeDelta(Vector2(ARROW_SIZE / ARROW_DISTANCE));
    return Ref<SceneObject>(&arrow.Object());
  };
  auto& arrowsMovement = arrows.Add<ArrowsMovement>();
  arrowsMovement.Left = addArrow("Left", "20 12 4 12, 10 6 4 12 10 18");
  arrowsMovement.Right = addArrow("Right", "4 12 20 12, 14 6 20 12 14 18");
  arrowsMovement.Movement();
  return hint;
}

// Calls "arrange" now and whenever the display's orientation changes.
void ArrangeForDisplayOrientation(SceneObject& object,
                                  const std::function<void(RectTransform& transform, bool isPortrait)>& arrange) {
  RectTransform& transform = RectOf(object);
  // "arrange" is copied, because the listener is still called after this function has returned.
  // The transform is captured by reference and must exist whenever the listener runs.
  const auto arrangeNow = [&transform, arrange] { arrange(transform, DisplayOrientation::Instance().IsPortrait()); };
  arrangeNow();
  DisplayOrientation::Instance().OrientationChanged.AddListener(&transform,
                                                                [arrangeNow](ScreenOrientation) { arrangeNow(); });
}

// Puts the object at the top of the screen: in the middle in portrait, and farther left in landscape, so that the path
// ahead stays visible.
void MoveLeftInLandscape(SceneObject& object) {
  ArrangeForDisplayOrientation(object, [](RectTransform& transform, bool isPortrait) {
    // Both anchors are the same point, so the object keeps its own size. In landscape on a screen
    // 800 units wide, that point is 216 units from the left edge.
    const Vector2 anchor(isPortrait ? 0.5f : 0.27f, 1);
    transform.SetAnchors(anchor, anchor);
  });
}

void AddControls(SceneObject& root, Manager& manager) {
  SceneObject& controlsObject = *SceneObject::Create("Controls", &root);
  SceneObject& screen = AddScreen(controlsObject, ScreenLayer::Screen);
  CalibrationMenuController& menu = *manager.Controller;
  const float margin = SCREEN_SPACING;  // the same margin as for the buttons over the scene

  OnClick(AddIconButtonAt(screen, "Close", ICON_CLOSE, {0, 1}, {margin, 0}), manager, &Manager::CloseButtonClicked);
  auto& skipButton =
      AddActionButton(screen, "Skip", Localise("Calibration/skip"), ButtonRole::Other, Background::Glass);
  skipButton.Object().Get<ImageGraphic>()->SetTint(GLASS_COLOUR);
  skipButton.Object().GetInChildren<TextGraphic>(true)->SetFormat(
      FormatOf(TextRole::Note, Background::Glass, TextAlignment::Centre));
  RectOf(skipButton.Object()).PlaceAtAnchor({1, 1}, {SKIP_BUTTON_WIDTH, TOUCH_TARGET_SIZE}, {-margin, 0});
  OnClick(skipButton, manager, &Manager::SkipButtonClicked);
  auto& compass = AddImage(screen, "Compass", GLASS_COLOUR);
  compass.SetSprite(DiscSprite());
  compass.IsHittable = false;
  AddIcon(compass.Object(), "Needle", "f 8 12 12 22 16 12, 8 12 12 2 16 12, 8 12 16 12", WHITE);
  // With the pivot in the centre, the compass turns about its middle, and the positions set below
  // refer to that middle.
  RectOf(compass.Object()).PlaceAtAnchor({1, 1}, Vector2(INDICATOR_HEIGHT)).SetPivot(Vector2(0.5f));
  // Puts the compass below the button "Skip", or beside it in landscape.
  ArrangeForDisplayOrientation(compass.Object(), [](RectTransform& transform, bool isPortrait) {
    // In landscape the offset passes the "Skip" button, 114 units wide, with a spacing on each
    // side of it, and then half of the compass's 44 units.
    transform.SetAnchoredPosition(
        isPortrait ? -Vector2(SCREEN_SPACING + TOUCH_TARGET_SIZE / 2, SCREEN_MARGIN + 1.5f * TOUCH_TARGET_SIZE)
                   : -Vector2(2 * SCREEN_SPACING + SKIP_BUTTON_WIDTH + INDICATOR_HEIGHT / 2, TOUCH_TARGET_SIZE / 2));
  });
  menu.Compass = &compass.Object();
  menu.AccuracyBubbles = &AddAccuracyBubbles(screen);
  // The gap between "Close" and "Skip" is not centred on the screen, because "Skip" is wider. Half
  // the difference in width moves the bubbles to the middle of the gap: if "Close" were 48 units
  // wide, that would be (48 - 114) / 2 = -33.
  RectOf(menu.AccuracyBubbles->Object())
      .PlaceAtAnchor({0.5f, 1}, {116, INDICATOR_HEIGHT}, {(TOUCH_TARGET_SIZE - SKIP_BUTTON_WIDTH) / 2, 0});
  MoveLeftInLandscape(menu.AccuracyBubbles->Object());

  // MapMaskAdapter comes from AddMap(), which must therefore run before this function. Both hints
  // are handed to the adapter.
  menu.MapMaskAdapter->SwipeToRotateLabel = &AddSwipeHint(screen);
  menu.MapMaskAdapter->PositionStepHint = &AddHint(screen, "PositionHint", "Calibration/place_hint");

  SceneObject& toolbars = AddRectangle(screen, "Toolbars");
  RectOf(toolbars).FillParent();
  // One dialog serves the provider buttons of both toolbars.
  auto& dialog = AddChoiceDialog(*screen.Parent());  // the parent includes the area round the notch
  auto& toolbarAdapter = toolbars.Add<ToolbarVisualAdapter>();
  toolbarAdapter.PortraitToolbar = &AddToolbar(toolbars, manager, dialog, true);
  toolbarAdapter.LandscapeToolbar = &AddToolbar(toolbars, manager, dialog, false);
  menu.ToolbarAdapter = &toolbarAdapter;
}

// ---- the walk ----

AccuracyPanelController& AddAccuracyPanel(SceneObject& screen) {
  SceneObject& panelObject = AddRoundedPanel(screen, "Accuracy", Background::Glass).Object();
  RectOf(panelObject).PlaceAtAnchor({0.5f, 1}, {150, 72}, {0, -SCREEN_MARGIN - TOUCH_TARGET_SIZE - SCREEN_SPACING});
  MoveLeftInLandscape(panelObject);
  auto& panel = panelObject.Add<AccuracyPanelController>();
  auto& titleText =
      AddText(panelObject, "Title", "", FormatOf(TextRole::Note, Background::Glass, TextAlignment::Centre));
  // The title is stretched across the top of the panel and the value across its bottom. Their
  // heights of 26 and 44 fill 70 of the panel's 72 units, so a larger text needs a higher panel.
  RectOf(titleText.Object()).SetAnchors({0, 1}, {1, 1}).SetPivot({0.5f, 1}).SetSizeDelta({0, 26});
  auto& valueText =
      AddText(panelObject, "Value", "", FormatOf(TextRole::Title, Background::Glass, TextAlignment::Centre));
  RectOf(valueText.Object()).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0}).SetSizeDelta({0, 44});
  // The three badges lie on the same spot, so no more than one of them should be visible.
  const auto addBadge = [&](const char* name, std::string_view icon, Colour colour) {
    auto& badge = AddIcon(panelObject, name, icon, colour);
    RectOf(badge.Object()).PlaceAtAnchor({1, 0}, Vector2(24), {-SCREEN_SPACING, 10});
    return Ref<SceneObject>(&badge.Object());
  };
  panel.GoodAccuracyBadge = addBadge("Good", ICON_CHECK_MARK, GOOD_COLOUR);
  panel.AcceptableAccuracyBadge = addBadge("Acceptable", "5 10 19 10, 5 14 19 14", GLASS_WARNING_COLOUR);
  panel.PoorAccuracyBadge = addBadge("Poor", ICON_WARNING, DANGER_COLOUR);
  panel.Title = &titleText;
  panel.Value = &valueText;
  // Reset() runs after the texts and badges have been assigned, so that it finds them in place.
  panel.Reset();
  return panel;
}

// Adds an arrow that points down. Its dark edge makes it visible in front of the path on the ground.
Graphic& AddPathArrow(SceneObject& screen) {
  auto& arrow = AddRectangle(screen, "Arrow").Add<MeshGraphic>();
  constexpr Colour EDGE_COLOUR{0, 0, 0, 0.7f};
  const auto vertexAt = [](float x, float y, Colour colour = WHITE) { return CanvasVertex{{x, y, 0}, {}, colour}; };
  // The first seven vertices form the dark shape and the last seven a smaller white one, listed
  // later so that it covers the dark one except for a rim. In each shape, one triangle is the head
  // and two are the shaft. The indices count through both groups, so a vertex added to the dark
  // shape shifts every index of the white one.
  arrow.SetTriangles({vertexAt(-33, -5, EDGE_COLOUR), vertexAt(33, -5, EDGE_COLOUR), vertexAt(0, -50, EDGE_COLOUR),
                      vertexAt(-12, 39, EDGE_COLOUR), vertexAt(12, 39, EDGE_COLOUR), vertexAt(12, -5, EDGE_COLOUR),
                      vertexAt(-12, -5, EDGE_COLOUR), vertexAt(-26, -8), vertexAt(26, -8), vertexAt(0, -44),
                      vertexAt(-9, 36), vertexAt(9, 36), vertexAt(9, -8), vertexAt(-9, -8)},
                     {0, 1, 2, 3, 4, 5, 3, 5, 6, 7, 8, 9, 10, 11, 12, 10, 12, 13});
  arrow.IsHittable = false;
  RectOf(arrow.Object()).SetAnchoredPosition({0, -60});
  return arrow;
}

WalkOrientationAdapter& AddWalkControls(SceneObject& screen, WorldDirectionCalibrationController& walkController,
                                        bool isPortrait) {
  SceneObject& controlsObject = AddRectangle(screen, isPortrait ? "Portrait" : "Landscape");
  RectOf(controlsObject).FillParent();
  auto& walkControls = controlsObject.Add<WalkOrientationAdapter>();
  // Both buttons have the same place and the same action, and differ in their text. They start
  // hidden and must not be shown together.
  const auto addRestartButton = [&](const char* name, const char* term) {
    auto& button = AddActionButton(controlsObject, name, Localise(term));
    RectOf(button.Object())
        .PlaceAtAnchor({isPortrait ? 0.5f : 1, 0}, {MAIN_BUTTON_WIDTH, TOUCH_TARGET_SIZE},
                       {isPortrait ? 0 : -SCREEN_MARGIN, SCREEN_MARGIN});
    button.Clicked.AddListener(&walkController, &WorldDirectionCalibrationController::Reset);
    button.Object().SetActive(false);
    return Ref<SceneObject>(&button.Object());
  };
  walkControls.ResetButton = addRestartButton("Reset", "Calibration/begin_again");
  walkControls.TryAgainButton = addRestartButton("TryAgain", "Calibration/try_again");

  auto& warningPanel = AddRoundedPanel(controlsObject, "Warning", Background::Glass);
  warningPanel.IsHittable = false;
  // The panel sits one button height and one spacing above the restart buttons, so that it does
  // not cover them.
  RectOf(warningPanel.Object())
      .PlaceAtAnchor({0.5f, 0}, {320, 92}, {0, SCREEN_MARGIN + TOUCH_TARGET_SIZE + SCREEN_SPACING});
  auto& warningText =
      AddText(warningPanel.Object(), "Text", "", FormatOf(TextRole::Body, Background::Glass, TextAlignment::Centre));
  RectOf(warningText.Object()).FillParent(SCREEN_MARGIN, 0, SCREEN_MARGIN, 0);
  auto& warningHint = warningPanel.Object().Add<WarningHintTimerController>();
  warningHint.Message = &warningText;
  // Hidden at first. The walk controls keep its timer component as BadAccuracyHint.
  warningPanel.Object().SetActive(false);
  walkControls.BadAccuracyHint = &warningHint;
  return walkControls;
}

void AddWalkStep(SceneObject& root, CalibrationMenuController& menu) {
  SceneObject& walkObject = *SceneObject::Create("Walk", &root);
  SceneObject& screen = AddScreen(walkObject, ScreenLayer::SceneControls);
  auto& pathVisualizator = walkObject.Add<WorldDirectionCalibrationVisualizatorController>();
  // The controller is created before the controls, because their restart buttons register its
  // Reset() as their listener.
  auto& walkController = walkObject.Add<WorldDirectionCalibrationController>();
  pathVisualizator.Accuracy = &AddAccuracyPanel(screen);
  pathVisualizator.Arrow2d = &AddPathArrow(screen);
  walkController.CalibrationVisualizator = &pathVisualizator;
  walkController.PortraitControls = &AddWalkControls(screen, walkController, true);
  walkController.LandscapeControls = &AddWalkControls(screen, walkController, false);

  const TextFormat debugTextFormat{.Size = 9, .Tint = WHITE};
  auto& debugText = AddText(screen, "DebugInfo", "", debugTextFormat);
  RectOf(debugText.Object()).PlaceAtAnchor({0, 0.5f}, {240, 340}, {SCREEN_SPACING, 0});
  debugText.Object().SetActive(false);
  walkController.DebugInfo = &debugText;
  // This text is a child of the debug text, so it is hidden and shown together with it.
  auto& errorLimitText = AddText(debugText.Object(), "BearingErrorLimit", "", debugTextFormat);
  RectOf(errorLimitText.Object()).PlaceAtAnchor({1, 1}, {60, 14});
  walkController.BearingErrorLimitText = &errorLimitText;
  // The whole branch stays inactive after it is built, so nothing of the walk shows over the map
  // in the earlier steps.
  walkObject.SetActive(false);
  menu.DirectionCalibrationController = &walkController;
}

}  // namespace

// The manager's two references are set first, because AddControls() dereferences both. AddMap()
// comes before AddControls(), which needs the map mask adapter. A new builder that reads a field
// of the menu must come after the one that sets it.
void BuildCalibrationScreen(SceneObject& root) {
  auto& manager = root.Add<Manager>();
  auto& menu = root.Add<CalibrationMenuController>();
  manager.Controller = &menu;
  manager.CalibrationMenuOptionsController = &root.Add<CalibrationMenuOptionsController>();
  AddMap(root, menu);
  AddWalkStep(root, menu);
  AddControls(root, manager);
}

}  // namespace plom

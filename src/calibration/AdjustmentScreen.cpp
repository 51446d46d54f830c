#include "AdjustmentCalibrationMenuController.h"
#include "Localisation.h"
#include "Screens.h"

namespace plom {
namespace {

constexpr float UNITS_PER_CENTIMETRE = 4, UNITS_PER_DEGREE = 10;  // canvas units on the two scales
constexpr float MAX_HEIGHT = 2000, MAX_DIRECTION = 720;           // centimetres, degrees; larger than any initial value
constexpr float GAUGE_HEIGHT = 120;
constexpr Vector2 VALUE_PANEL_SIZE{92, 50};
constexpr std::string_view ICON_TO_GROUND = "4 4 20 4, 12 20 12 8, 7 13 12 8 17 13";

using Menu = AdjustmentCalibrationMenuController;

// Adds a panel with the name of a scale and its value. Returns the text of the value.
TextGraphic& AddValuePanel(SceneObject& parent, const char* name, const char* term, const Vector2& corner,
                           const Vector2& offset) {
  auto& plate = AddRoundedPanel(parent, name, Background::Glass);
  plate.IsHittable = false;
  RectOf(plate.Object()).Place(corner, VALUE_PANEL_SIZE, offset);
  TextFormat small = FormatOf(TextRole::Note, Background::Glass, TextAlignment::Centre);
  small.Size = 13;
  auto& caption = AddText(plate.Object(), "Word", Localise(term), small);
  RectOf(caption.Object()).Stretch(0, VALUE_PANEL_SIZE.y / 2 + 2, 0, 2);
  auto& text =
      AddText(plate.Object(), "Text", "", FormatOf(TextRole::Heading, Background::Glass, TextAlignment::Centre));
  RectOf(text.Object()).Stretch(0, 2, 0, VALUE_PANEL_SIZE.y / 2 - 2);
  return text;
}

// Adds the tick, with a circle that shows the time until the screen closes by itself. Both ways keep the changes.
void AddCloseButton(SceneObject& screen, Menu& menu) {
  auto& button = AddIconButton(screen, "Close", ICON_TICK, Background::Glass);
  RectOf(button.Object()).Place({1, 1}, Vector2(TOUCH_SIZE), Vector2(-SCREEN_MARGIN));
  button.Clicked.AddListener(&menu, &Menu::CloseButtonClicked);
  menu.CloseTimer = &AddCountdown(button.Object());
}

// Adds a bar that shows how far the scene is too high or too low.
void AddDriftGauge(SceneObject& screen, Menu& menu) {
  SceneObject& gauge = AddRectangle(screen, "Drift");
  RectOf(gauge).Place({0, 0.5f}, {VALUE_PANEL_SIZE.x, GAUGE_HEIGHT}, {SCREEN_MARGIN, 0});
  auto& text = AddValuePanel(gauge, "Value", "Calibration/drift", {0, 1}, {0, VALUE_PANEL_SIZE.y + SCREEN_SPACING});
  menu.VerticalDriftValueLabel = &text;
  SceneObject& scale = AddRoundedPanel(gauge, "Scale", Background::Glass).Object();
  RectOf(scale).SetSizeDelta({28, GAUGE_HEIGHT});
  scale.Add<Mask>();
  auto& bar = AddImage(scale, "Bar", WARNING_COLOUR);
  RectOf(bar.Object()).SetPivot({0.5f, 0}).SetSizeDelta({12, 0});
  auto& line = AddImage(scale, "Line", WHITE);
  RectOf(line.Object()).SetSizeDelta({28, 3});
  auto& fix = AddIconButton(gauge, "Fix", ICON_TO_GROUND, Background::Glass);
  RectOf(fix.Object()).Place({0.5f, 0}, Vector2(TOUCH_SIZE), {0, -TOUCH_SIZE - SCREEN_SPACING});
  fix.Clicked.AddListener(&menu, &Menu::OnFixVerticalDriftButtonClicked);
  auto& drift = gauge.Add<DriftScaleController>();
  drift.FixElevationButton = &fix.Object();
  drift.HeightBorderLine = &RectOf(line.Object());
  drift.DriftScaleTransform = &RectOf(bar.Object());
  menu.DriftScaleController = &drift;
}

}  // namespace

void BuildAdjustmentCalibrationScreen(SceneObject& root) {
  auto& menu = root.Add<Menu>();
  SceneObject& screen = AddScreen(root, ScreenLayer::SceneControls);
  auto& area = AddImage(screen, "DragArea", CLEAR);
  RectOf(area.Object()).Stretch();
  auto& drag = area.Object().Add<PositionAdjustmentControl>();
  drag.Gesture = &area.Object().Add<PointerGesture>();
  menu.PositionAdjuster = &drag;

  AddDriftGauge(screen, menu);
  auto& height =
      AddEndlessSlider(screen, "Height", SliderControl::Orientation::Vertical, UNITS_PER_CENTIMETRE, MAX_HEIGHT);
  auto& heightSlider = RectOf(height.Object());
  heightSlider.Place({1, 0.5f}, {heightSlider.Size().x, 170}, {-SCREEN_MARGIN, 0});
  menu.HeightSliderController = &height;
  menu.HeightLabel = &AddValuePanel(screen, "HeightValue", "Calibration/height", {1, 0.5f},
                                    {-SCREEN_MARGIN - heightSlider.Size().x - SCREEN_SPACING, 0});
  auto& automatic = AddIconButton(screen, "AutoHeight", ICON_HEIGHT, Background::Glass);
  RectOf(automatic.Object()).Place({1, 0}, Vector2(TOUCH_SIZE), {-SCREEN_MARGIN, SCREEN_MARGIN});
  automatic.Clicked.AddListener(&menu, &Menu::OnAutoHeightAdjustButtonClicked);
  menu.AutoHeightAdjustButtonObject = &automatic;

  auto& direction =
      AddEndlessSlider(screen, "Direction", SliderControl::Orientation::Horizontal, UNITS_PER_DEGREE, MAX_DIRECTION);
  auto& directionSlider = RectOf(direction.Object());
  directionSlider.Place({0.5f, 0}, {156, directionSlider.Size().y}, {0, SCREEN_MARGIN});
  menu.DirectionSliderController = &direction;
  menu.RotationLabel = &AddValuePanel(screen, "DirectionValue", "Calibration/direction", {0.5f, 0},
                                      {0, SCREEN_MARGIN + directionSlider.Size().y + SCREEN_SPACING});
  AddCloseButton(screen, menu);
}

}  // namespace plom

#include "AdjustmentCalibrationMenuController.h"
#include "Screens.h"

namespace plom {
namespace {

constexpr float UNITS_A_CENTIMETRE = 4, UNITS_A_DEGREE = 10;     // of the scales
constexpr float LARGEST_HEIGHT = 2000, LARGEST_DIRECTION = 720;  // beyond every value at which they open
constexpr float READ_OUT_HEIGHT = 34, GAUGE_HEIGHT = 120;

using Menu = AdjustmentCalibrationMenuController;

TextGraphic& AddReadOut(SceneObject& parent, const char* name, const Vector2& corner, const Vector2& offset) {
  auto& plate = AddPlate(parent, name, Ground::Glass);
  plate.IsHit = false;
  RectOf(plate.Object()).Place(corner, {76, READ_OUT_HEIGHT}, offset);
  auto& text = AddText(plate.Object(), "Text", "", FormatOf(TextRole::Heading, Ground::Glass, TextAlignment::Centre));
  RectOf(text.Object()).Stretch();
  return text;
}

// The circle round the cross fills before the screen closes by itself.
void AddClosing(SceneObject& screen, Menu& menu) {
  auto& button = AddCloseButton(screen, Ground::Glass);
  RectOf(button.Object()).SetAnchoredPosition(Vector2(-SCREEN_MARGIN));
  button.Clicked.AddListener(&menu, &Menu::CloseButtonClicked);
  menu.CloseTimer = &AddCountdown(button.Object());
}

// A bar from the middle to where the scene has drifted.
void AddGauge(SceneObject& screen, Menu& menu) {
  SceneObject& gauge = AddRectangle(screen, "Drift");
  RectOf(gauge).Place({0, 0.5f}, {76, GAUGE_HEIGHT}, {SCREEN_MARGIN, 0});
  auto& text = AddReadOut(gauge, "Value", {0, 1}, {0, READ_OUT_HEIGHT + SCREEN_SPACING});
  menu.VerticalDriftValueLabel = &text;
  SceneObject& scale = AddPlate(gauge, "Scale", Ground::Glass).Object();
  RectOf(scale).SetSizeDelta({28, GAUGE_HEIGHT});
  scale.Add<Mask>();
  auto& bar = AddImage(scale, "Bar", WARNING_COLOUR);
  RectOf(bar.Object()).SetPivot({0.5f, 0}).SetSizeDelta({12, 0});
  auto& line = AddImage(scale, "Line", WHITE);
  RectOf(line.Object()).SetSizeDelta({28, 3});
  auto& fix = AddIconButton(gauge, "Fix", ICON_TICK, Ground::Glass);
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

  AddGauge(screen, menu);
  auto& height =
      AddEndlessSlider(screen, "Height", SliderControl::Orientation::Vertical, UNITS_A_CENTIMETRE, LARGEST_HEIGHT);
  auto& place = RectOf(height.Object());
  place.Place({1, 0.5f}, {place.Size().x, 170}, {-SCREEN_MARGIN, 0});
  menu.HeightSliderController = &height;
  menu.HeightLabel =
      &AddReadOut(screen, "HeightValue", {1, 0.5f}, {-SCREEN_MARGIN - place.Size().x - SCREEN_SPACING, 0});
  auto& automatic = AddIconButton(screen, "AutoHeight", ICON_HEIGHT, Ground::Glass);
  RectOf(automatic.Object()).Place({1, 0}, Vector2(TOUCH_SIZE), {-SCREEN_MARGIN, SCREEN_MARGIN});
  automatic.Clicked.AddListener(&menu, &Menu::OnAutoHeightAdjustButtonClicked);
  menu.AutoHeightAdjustButtonObject = &automatic;

  auto& direction =
      AddEndlessSlider(screen, "Direction", SliderControl::Orientation::Horizontal, UNITS_A_DEGREE, LARGEST_DIRECTION);
  auto& along = RectOf(direction.Object());
  along.Place({0.5f, 0}, {156, along.Size().y}, {0, SCREEN_MARGIN});
  menu.DirectionSliderController = &direction;
  menu.RotationLabel =
      &AddReadOut(screen, "DirectionValue", {0.5f, 0}, {0, SCREEN_MARGIN + along.Size().y + SCREEN_SPACING});
  AddClosing(screen, menu);
}

}  // namespace plom

#include "AdjustmentCalibrationMenuController.h"
#include "Localisation.h"
#include "Screens.h"

namespace plom {
namespace {

constexpr float CANVAS_UNITS_PER_CENTIMETRE = 4, CANVAS_UNITS_PER_DEGREE = 10;  // on the sliders' scales
constexpr float HEIGHT_SLIDER_LIMIT = 2000, DIRECTION_SLIDER_LIMIT = 720;       // centimetres, degrees
constexpr float GAUGE_HEIGHT = 120;
constexpr Vector2 VALUE_PANEL_SIZE{92, 50};
constexpr std::string_view ICON_CORRECT_DRIFT = "4 4 20 4, 12 20 12 8, 7 13 12 8 17 13";

using Menu = AdjustmentCalibrationMenuController;

// Adds a panel with a caption and a value. Returns the text object of the value.
TextGraphic& AddValuePanel(SceneObject& parent, const char* name, const char* term, const Vector2& corner,
                           const Vector2& offset) {
  auto& panel = AddRoundedPanel(parent, name, Background::Glass);
  panel.IsHittable = false;
  RectOf(panel.Object()).PlaceAtAnchor(corner, VALUE_PANEL_SIZE, offset);
  TextFormat captionFormat = FormatOf(TextRole::Note, Background::Glass, TextAlignment::Centre);
  captionFormat.Size = 13;
  auto& caption = AddText(panel.Object(), "Word", Localise(term), captionFormat);
  RectOf(caption.Object()).FillParent(0, VALUE_PANEL_SIZE.y / 2 + 2, 0, 2);
  auto& valueText =
      AddText(panel.Object(), "Text", "", FormatOf(TextRole::Heading, Background::Glass, TextAlignment::Centre));
  RectOf(valueText.Object()).FillParent(0, 2, 0, VALUE_PANEL_SIZE.y / 2 - 2);
  return valueText;
}

// Adds the button with the tick, which closes the screen. A circle on the button shows the time until the screen closes
// by itself.
void AddCloseButton(SceneObject& screen, Menu& menu) {
  auto& button = AddIconButton(screen, "Close", ICON_CHECK_MARK, Background::Glass);
  RectOf(button.Object()).PlaceAtAnchor({1, 1}, Vector2(TOUCH_TARGET_SIZE), Vector2(-SCREEN_MARGIN));
  button.Clicked.AddListener(&menu, &Menu::CloseButtonClicked);
  menu.CloseTimer = &AddCountdown(button.Object());
}

// Adds a bar that shows how far the scene is too high or too low.
void AddDriftGauge(SceneObject& screen, Menu& menu) {
  SceneObject& gauge = AddRectangle(screen, "Drift");
  RectOf(gauge).PlaceAtAnchor({0, 0.5f}, {VALUE_PANEL_SIZE.x, GAUGE_HEIGHT}, {SCREEN_MARGIN, 0});
  auto& driftText =
      AddValuePanel(gauge, "Value", "Calibration/drift", {0, 1}, {0, VALUE_PANEL_SIZE.y + SCREEN_SPACING});
  menu.VerticalDriftValueLabel = &driftText;
  SceneObject& driftScale = AddRoundedPanel(gauge, "Scale", Background::Glass).Object();
  RectOf(driftScale).SetSizeDelta({28, GAUGE_HEIGHT});
  driftScale.Add<Mask>();
  auto& driftBar = AddImage(driftScale, "Bar", WARNING_COLOUR);
  RectOf(driftBar.Object()).SetPivot({0.5f, 0}).SetSizeDelta({12, 0});
  auto& driftLine = AddImage(driftScale, "Line", WHITE);
  RectOf(driftLine.Object()).SetSizeDelta({28, 3});
  auto& correctionButton = AddIconButton(gauge, "Fix", ICON_CORRECT_DRIFT, Background::Glass);
  RectOf(correctionButton.Object())
      .PlaceAtAnchor({0.5f, 0}, Vector2(TOUCH_TARGET_SIZE), {0, -TOUCH_TARGET_SIZE - SCREEN_SPACING});
  correctionButton.Clicked.AddListener(&menu, &Menu::OnFixVerticalDriftButtonClicked);
  auto& driftController = gauge.Add<DriftScaleController>();
  driftController.FixElevationButton = &correctionButton.Object();
  driftController.HeightBorderLine = &RectOf(driftLine.Object());
  driftController.DriftScaleTransform = &RectOf(driftBar.Object());
  menu.DriftScaleController = &driftController;
}

}  // namespace

void BuildAdjustmentCalibrationScreen(SceneObject& root) {
  auto& menu = root.Add<Menu>();
  SceneObject& screen = AddScreen(root, ScreenLayer::SceneControls);
  auto& dragArea = AddImage(screen, "DragArea", TRANSPARENT);
  RectOf(dragArea.Object()).FillParent();
  auto& positionControl = dragArea.Object().Add<PositionAdjustmentControl>();
  positionControl.Gesture = &dragArea.Object().Add<PointerGesture>();
  menu.PositionAdjuster = &positionControl;

  AddDriftGauge(screen, menu);
  auto& heightController = AddEndlessSlider(screen, "Height", SliderControl::Orientation::Vertical,
                                            CANVAS_UNITS_PER_CENTIMETRE, HEIGHT_SLIDER_LIMIT);
  auto& heightSlider = RectOf(heightController.Object());
  heightSlider.PlaceAtAnchor({1, 0.5f}, {heightSlider.Size().x, 170}, {-SCREEN_MARGIN, 0});
  menu.HeightSliderController = &heightController;
  menu.HeightLabel = &AddValuePanel(screen, "HeightValue", "Calibration/height", {1, 0.5f},
                                    {-SCREEN_MARGIN - heightSlider.Size().x - SCREEN_SPACING, 0});
  auto& autoHeightButton = AddIconButton(screen, "AutoHeight", ICON_HEIGHT, Background::Glass);
  RectOf(autoHeightButton.Object()).PlaceAtAnchor({1, 0}, Vector2(TOUCH_TARGET_SIZE), {-SCREEN_MARGIN, SCREEN_MARGIN});
  autoHeightButton.Clicked.AddListener(&menu, &Menu::OnAutoHeightAdjustButtonClicked);
  menu.AutoHeightAdjustButtonObject = &autoHeightButton;

  auto& directionController = AddEndlessSlider(screen, "Direction", SliderControl::Orientation::Horizontal,
                                               CANVAS_UNITS_PER_DEGREE, DIRECTION_SLIDER_LIMIT);
  auto& directionSlider = RectOf(directionController.Object());
  directionSlider.PlaceAtAnchor({0.5f, 0}, {156, directionSlider.Size().y}, {0, SCREEN_MARGIN});
  menu.DirectionSliderController = &directionController;
  menu.RotationLabel = &AddValuePanel(screen, "DirectionValue", "Calibration/direction", {0.5f, 0},
                                      {0, SCREEN_MARGIN + directionSlider.Size().y + SCREEN_SPACING});
  AddCloseButton(screen, menu);
}

}  // namespace plom

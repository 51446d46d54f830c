/*
 * Builds the two screens over the street pictures and turns input into events for other code. A
 * click on a button runs a method of StreetViewHUDController, which logs it and invokes an event.
 * A move of the slider updates the label and reports the change of the height.
 * BuildStreetViewHeightAdjustment() connects the slider and the label, and Initialize() must
 * follow before the label shows a height.
 */
#include "StreetViewScreens.h"

#include "Localisation.h"
#include "MeasurementUnits.h"
#include "Screens.h"

namespace plom {

StreetViewHUDController::StreetViewHUDController() : _log(LogManager::GetLogger<StreetViewHUDController>()) {}

void StreetViewHUDController::CloseButtonClicked() {
  _log->LogInfo("Close button clicked");
  CloseRequested.Invoke();
}

void StreetViewHUDController::LayersButtonClicked() {
  _log->LogInfo("Menu button clicked");
  LayersRequested.Invoke();
}

namespace {

// Adds a text beside the close button, which tells the user that the street may look different today.
void AddPictureAgeHint(SceneObject& screen) {
  SceneObject& hintPanel = AddRoundedPanel(screen, "Origin", Background::Glass).Object();
  // Touches on the hint go through to whatever lies behind it.
  hintPanel.Get<ImageGraphic>()->IsHittable = false;
  // The panel stretches along the upper edge and ends before the close button: the right offset
  // adds up the margin, the button and a gap. The offsets give it no height. The ContentFitter
  // supplies that, and the pivot at the top makes the panel grow downwards.
  RectOf(hintPanel)
      .SetAnchors({0, 1}, {1, 1})
      .SetPivot({0.5f, 1})
      .SetOffsetMin({SCREEN_MARGIN, -SCREEN_MARGIN})
      .SetOffsetMax({-SCREEN_MARGIN - TOUCH_TARGET_SIZE - SCREEN_SPACING, -SCREEN_MARGIN});
  hintPanel.Add<ListLayout>().InnerPadding = {SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING};
  hintPanel.Add<ContentFitter>();
  AddText(hintPanel, "Text", Localise("StreetView/stored"),
          FormatOf(TextRole::Body, Background::Glass, TextAlignment::Centre));
}

}  // namespace

void BuildStreetViewHUD(SceneObject& root) {
  auto& hud = root.Add<StreetViewHUDController>();
  SceneObject& screen = AddScreen(root, ScreenLayer::SceneControls);
  auto& closeButton = AddCloseButton(screen, Background::Glass);
  RectOf(closeButton.Object()).SetAnchoredPosition(Vector2(-SCREEN_MARGIN));
  closeButton.Clicked.AddListener(&hud, &StreetViewHUDController::CloseButtonClicked);
  auto& layersButton = AddIconButton(screen, "Layers", ICON_LAYERS, Background::Glass);
  RectOf(layersButton.Object()).PlaceAtAnchor({0, 0}, Vector2(TOUCH_TARGET_SIZE), Vector2(SCREEN_MARGIN));
  layersButton.Clicked.AddListener(&hud, &StreetViewHUDController::LayersButtonClicked);
  AddPictureAgeHint(screen);
}

// May be called again. The old listener is removed first, as a second one would report an extra
// change of 0 after each move. The measurement system must be set before the label is written.
void StreetViewHeightAdjustmentController::Initialize(float heightValue, MeasurementSystem measurementSystem) {
  _currentHeight = heightValue;
  _measurementSystem = measurementSystem;
  HeightSlider->Initialize(heightValue);
  HeightSlider->OnSliderValueChanged.RemoveListeners(this);
  HeightSlider->OnSliderValueChanged.AddListener(this, &StreetViewHeightAdjustmentController::SliderValueChanged);
  DisplayCameraHeight(heightValue);
}

void StreetViewHeightAdjustmentController::SliderValueChanged(float height) {
  DisplayCameraHeight(height);
  // Listeners get the difference to the previous value, and the new value is stored before they
  // run. From 250, a move to 260 reports 10, and a further move to 255 reports -5.
  OnHeightAdjustmentDone.Invoke(height - std::exchange(_currentHeight, height));
}

void StreetViewHeightAdjustmentController::DisplayCameraHeight(float height) {
  HeightLabel->SetText(CentimetresOrInchesText(height, _measurementSystem));
}

// Both widgets sit in the lower right corner, with the label below the slider. The slider keeps
// the width that it was created with, and the label takes the same width.
void BuildStreetViewHeightAdjustment(SceneObject& root) {
  constexpr float UNITS_PER_CENTIMETRE = 2, MAX_CENTIMETRES = 2000, SLIDER_HEIGHT = 150, LABEL_HEIGHT = 34;
  auto& heightController = root.Add<StreetViewHeightAdjustmentController>();
  SceneObject& screen = AddScreen(root, ScreenLayer::SceneHud);
  auto& slider =
      AddEndlessSlider(screen, "Height", SliderControl::Orientation::Vertical, UNITS_PER_CENTIMETRE, MAX_CENTIMETRES);
  auto& sliderRect = RectOf(slider.Object());
  const float sliderWidth = sliderRect.Size().x;
  // Places the slider in a corner, because the middle of the screen is needed for the distance of the object under the
  // cursor.
  sliderRect.PlaceAtAnchor({1, 0}, {sliderWidth, SLIDER_HEIGHT},
                           {-SCREEN_MARGIN, SCREEN_MARGIN + LABEL_HEIGHT + SCREEN_SPACING});
  auto& heightPanel = AddRoundedPanel(screen, "HeightValue", Background::Glass);
  heightPanel.IsHittable = false;
  RectOf(heightPanel.Object()).PlaceAtAnchor({1, 0}, {sliderWidth, LABEL_HEIGHT}, {-SCREEN_MARGIN, SCREEN_MARGIN});
  auto& heightText =
      AddText(heightPanel.Object(), "Text", "", FormatOf(TextRole::Heading, Background::Glass, TextAlignment::Centre));
  RectOf(heightText.Object()).FillParent();
  // The controller was added before its widgets existed, so these references are set last.
  heightController.HeightSlider = &slider;
  heightController.HeightLabel = &heightText;
}

}  // namespace plom

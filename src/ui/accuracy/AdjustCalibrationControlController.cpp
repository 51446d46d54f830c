/*
 * Builds a button with three status icons and shows the icon that matches the accuracy of the
 * scene's position. AddAdjustCalibrationControl() creates the icons and gives them to the
 * controller, which starts to follow PositionAccuracyManager in its first frame. A click is passed
 * on as OnAdjustCalibrationRequested.
 */
#include "AdjustCalibrationControlController.h"

#include "PlaceIcons.h"
#include "Screens.h"

namespace plom {

void AdjustCalibrationControlController::OnFirstFrame() {
  auto& accuracyManager = SingletonOf<PositionAccuracyManager>();
  accuracyManager.OnPositionStateChangedEvent.AddListener(this,
                                                          &AdjustCalibrationControlController::PositionStateChanged);
  // The event reports only later changes, so the current state is applied once by hand. Otherwise
  // no icon would be visible until the first change.
  PositionStateChanged(accuracyManager.GetCurrentState());
}

// Sets all three icons on each call, so the icon of the previous state needs no separate step to
// hide it.
void AdjustCalibrationControlController::PositionStateChanged(AccuracyState state) {
  NormalIndicator->SetActive(state == AccuracyState::NormalAccuracy);
  WarningIndicator->SetActive(state == AccuracyState::WarningAccuracy);
  ErrorIndicator->SetActive(state == AccuracyState::ErrorAccuracy);
}

AdjustCalibrationControlController& AddAdjustCalibrationControl(SceneObject& parent) {
  constexpr float STATUS_ICON_SIZE = 20;
  auto& button = AddIconButton(parent, "AdjustCalibration", ICON_ADJUST_SCENE, Background::Glass);
  // Adds the icon for one accuracy state. The symbols help users who cannot distinguish the colours.
  const auto addStatusIcon = [&](const char* name, Colour colour, std::string_view symbol,
                                 Colour symbolColour = WHITE) {
    auto& icon = AddImage(button.Object(), name, colour);
    icon.SetSprite(DiscSprite());
    // The icon lies on the button and must not catch the taps meant for it.
    icon.IsHittable = false;
    RectOf(icon.Object()).PlaceAtAnchor({1, 1}, Vector2(STATUS_ICON_SIZE));
    RectOf(AddIcon(icon.Object(), "Sign", symbol, symbolColour).Object()).FillParent(3, 3, 3, 3);
    // Stays hidden until the controller knows the state.
    icon.Object().SetActive(false);
    return &icon.Object();
  };
  auto& control = button.Object().Add<AdjustCalibrationControlController>();
  control.NormalIndicator = addStatusIcon("Normal", GOOD_COLOUR, ICON_CHECK_MARK);
  control.WarningIndicator = addStatusIcon("Warning", WARNING_COLOUR, "12 21 12 9, . 12 4 2", TEXT_COLOUR);
  control.ErrorIndicator = addStatusIcon("Error", DANGER_COLOUR, ICON_CLOSE);
  button.Clicked.AddListener(&control, &AdjustCalibrationControlController::AdjustCalibrationButtonClicked);
  return control;
}

}  // namespace plom

#include "AdjustCalibrationControlController.h"

#include "PlaceIcons.h"
#include "Screens.h"

namespace plom {

void AdjustCalibrationControlController::OnFirstFrame() {
  auto& accuracy = SingletonOf<PositionAccuracyManager>();
  accuracy.OnPositionStateChangedEvent.AddListener(this, &AdjustCalibrationControlController::PositionStateChanged);
  PositionStateChanged(accuracy.GetCurrentState());
}

void AdjustCalibrationControlController::PositionStateChanged(AccuracyState state) {
  NormalIndicator->SetActive(state == AccuracyState::NormalAccuracy);
  WarningIndicator->SetActive(state == AccuracyState::WarningAccuracy);
  ErrorIndicator->SetActive(state == AccuracyState::ErrorAccuracy);
}

AdjustCalibrationControlController& AddAdjustCalibrationControl(SceneObject& parent) {
  constexpr float STATUS_ICON_SIZE = 20;
  auto& button = AddIconButton(parent, "AdjustCalibration", ICON_ADJUST, Background::Glass);
  // The signs help users who cannot see the difference between the colours.
  const auto addStatusIcon = [&](const char* name, Colour colour, std::string_view sign, Colour signColour = WHITE) {
    auto& disc = AddImage(button.Object(), name, colour);
    disc.SetSprite(DiscSprite());
    disc.IsHittable = false;
    RectOf(disc.Object()).Place({1, 1}, Vector2(STATUS_ICON_SIZE));
    RectOf(AddIcon(disc.Object(), "Sign", sign, signColour).Object()).Stretch(3, 3, 3, 3);
    disc.Object().SetActive(false);
    return &disc.Object();
  };
  auto& control = button.Object().Add<AdjustCalibrationControlController>();
  control.NormalIndicator = addStatusIcon("Normal", GOOD_COLOUR, ICON_TICK);
  control.WarningIndicator = addStatusIcon("Warning", WARNING_COLOUR, "12 21 12 9, . 12 4 2", TEXT_COLOUR);
  control.ErrorIndicator = addStatusIcon("Error", DANGER_COLOUR, ICON_CLOSE);
  button.Clicked.AddListener(&control, &AdjustCalibrationControlController::AdjustCalibrationButtonClicked);
  return control;
}

}  // namespace plom

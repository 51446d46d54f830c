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
  constexpr float MARK_SIZE = 20;
  auto& button = AddIconButton(parent, "AdjustCalibration", ICON_ADJUST, Background::Glass);
  // The sign tells apart what colours alone may not.
  const auto addMark = [&](const char* name, Colour colour, std::string_view sign, Colour tint = WHITE) {
    auto& disc = AddImage(button.Object(), name, colour);
    disc.SetSprite(DiscSprite());
    disc.IsHittable = false;
    RectOf(disc.Object()).Place({1, 1}, Vector2(MARK_SIZE));
    RectOf(AddIcon(disc.Object(), "Sign", sign, tint).Object()).Stretch(3, 3, 3, 3);
    disc.Object().SetActive(false);
    return &disc.Object();
  };
  auto& control = button.Object().Add<AdjustCalibrationControlController>();
  control.NormalIndicator = addMark("Normal", GOOD_COLOUR, ICON_TICK);
  control.WarningIndicator = addMark("Warning", WARNING_COLOUR, "12 21 12 9, . 12 4 2", TEXT_COLOUR);
  control.ErrorIndicator = addMark("Error", DANGER_COLOUR, ICON_CLOSE);
  button.Clicked.AddListener(&control, &AdjustCalibrationControlController::AdjustCalibrationButtonClicked);
  return control;
}

}  // namespace plom

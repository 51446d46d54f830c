/*
 * Builds the fixed controls at the top edge of the scene: a menu button on the left, a map button
 * on the right and the accuracy display between them. Showing and hiding switch the canvas, so the
 * controls keep their own state.
 */
#include "SceneHUDController.h"

#include "Screens.h"

namespace plom {

void SceneHUDController::Initialize(LocationCorrectorsOrchestratorWrapper& correctionEvents, MeasurementSystem system,
                                    const std::shared_ptr<GnssBubbleStateController>& gnssBubbleStateController) {
  AccuracyIndicator->Initialize(correctionEvents, system, gnssBubbleStateController);
}

void SceneHUDController::Show(bool hasMapButton) const {
  // Set on every call, so a map button hidden by an earlier call comes back when it is wanted.
  MapButton->Object().SetActive(hasMapButton);
  Object().Get<Canvas>()->SetEnabled(true);
}
void SceneHUDController::Hide() const { Object().Get<Canvas>()->SetEnabled(false); }

void BuildSceneHUD(SceneObject& root) {
  SceneObject& screen = AddScreen(root, ScreenLayer::SceneControls);
  auto& controller = root.Add<SceneHUDController>();
  const auto addCornerButton = [&](const char* name, std::string_view icon, float side,
                                   void (SceneHUDController::*clicked)()) -> Button& {
    auto& button = AddIconButton(screen, name, icon, Background::Glass);
    // The side is both the horizontal anchor and the source of the margin's direction. For 0 the
    // factor is 1 and the button moves right from the left edge; for 1 it is -1 and the button
    // moves left from the right edge.
    RectOf(button.Object()).PlaceAtAnchor({side, 1}, Vector2(TOUCH_TARGET_SIZE), {(1 - 2 * side) * SCREEN_SPACING, 0});
    button.Clicked.AddListener(&controller, clicked);
    return button;
  };
  addCornerButton("MainMenu", ICON_MENU, 0, &SceneHUDController::MainMenuButtonClicked);
  controller.MapButton = &addCornerButton("Map", ICON_MAP, 1, &SceneHUDController::MapButtonClicked);
  controller.AccuracyIndicator = &AddAccuracyBubbles(screen);
  RectOf(controller.AccuracyIndicator->Object()).PlaceAtAnchor({0.5f, 1}, Vector2(0));
}

}  // namespace plom

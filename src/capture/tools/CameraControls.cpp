#include "CameraControls.h"

#include "TapGuard.h"

namespace plom {
namespace {
constexpr float RING_SIZE = 80, RING_BOTTOM_MARGIN = TOUCH_TARGET_SIZE + 2 * SCREEN_MARGIN;
}

SceneObject& AddCameraScreen(SceneObject& screen, std::string name) {
  SceneObject& cameraScreen = AddRectangle(screen, std::move(name));
  RectOf(cameraScreen).FillParent();
  cameraScreen.SetActive(false);
  return cameraScreen;
}

Button& AddRecordButton(SceneObject& screen, std::string name, Colour colour, bool isStopButton) {
  constexpr float DISC_SIZE = 70, SQUARE_SIZE = 31;
  auto& ring = AddImage(screen, std::move(name), WHITE);
  ring.SetSprite(DiscSprite());
  RectOf(ring.Object()).PlaceAtAnchor({0.5f, 0}, Vector2(RING_SIZE), {0, RING_BOTTOM_MARGIN});
  auto& innerShape = AddImage(ring.Object(), "Shape", colour);
  innerShape.SetSprite(isStopButton ? RoundedSprite(6) : DiscSprite());
  innerShape.IsHittable = false;
  RectOf(innerShape.Object()).PlaceAtAnchor({0.5f, 0.5f}, Vector2(isStopButton ? SQUARE_SIZE : DISC_SIZE));
  ring.Object().Add<TapGuard>();
  return ring.Object().Add<Button>();
}

RecordTimerController& AddRecordTimer(SceneObject& screen) {
  constexpr float TIMER_WIDTH = 150;
  SceneObject& timerPanel = AddRoundedPanel(screen, "Timer", Background::Glass).Object();
  RectOf(timerPanel)
      .PlaceAtAnchor({0.5f, 0}, {TIMER_WIDTH, TOUCH_TARGET_SIZE}, {0, RING_BOTTOM_MARGIN + RING_SIZE + SCREEN_MARGIN});
  const auto addDisc = [&](const char* name, Colour colour) -> ImageGraphic& {
    auto& disc = AddImage(timerPanel, name, colour);
    disc.SetSprite(DiscSprite());
    RectOf(disc.Object()).PlaceAtAnchor({0, 0.5f}, Vector2(ICON_SIZE), {SCREEN_MARGIN, 0});
    return disc;
  };
  addDisc("Whole", GLASS_FIELD_COLOUR);
  auto& progressCircle = addDisc("Circle", DANGER_COLOUR);
  auto& timerText =
      AddText(timerPanel, "Text", "", FormatOf(TextRole::Heading, Background::Glass, TextAlignment::Centre));
  RectOf(timerText.Object()).FillParent(ICON_SIZE + SCREEN_MARGIN, 0, 0, 0);
  auto& timer = screen.Add<RecordTimerController>();
  timer.TimerCircleImage = &progressCircle;
  timer.TimerText = &timerText;
  return timer;
}

}  // namespace plom

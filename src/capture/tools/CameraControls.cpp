#include "CameraControls.h"

#include "TapGuard.h"

namespace plom {
namespace {
constexpr float RING = 80, RING_PLACE = TOUCH_SIZE + 2 * SCREEN_MARGIN;  // above the lower edge
}

SceneObject& AddCameraScreen(SceneObject& screen, std::string name) {
  SceneObject& part = AddRectangle(screen, std::move(name));
  RectOf(part).Stretch();
  part.SetActive(false);
  return part;
}

Button& AddRecordButton(SceneObject& screen, std::string name, Colour colour, bool ends) {
  constexpr float DISC = 70, SQUARE = 31;
  auto& ring = AddImage(screen, std::move(name), WHITE);
  ring.SetSprite(DiscSprite());
  RectOf(ring.Object()).Place({0.5f, 0}, Vector2(RING), {0, RING_PLACE});
  auto& shape = AddImage(ring.Object(), "Shape", colour);
  shape.SetSprite(ends ? RoundedSprite(6) : DiscSprite());
  shape.IsHittable = false;
  RectOf(shape.Object()).Place({0.5f, 0.5f}, Vector2(ends ? SQUARE : DISC));
  ring.Object().Add<TapGuard>();
  return ring.Object().Add<Button>();
}

RecordTimerController& AddRecordTimer(SceneObject& screen) {
  constexpr float WIDTH = 150;
  SceneObject& plate = AddRoundedPanel(screen, "Timer", Background::Glass).Object();
  RectOf(plate).Place({0.5f, 0}, {WIDTH, TOUCH_SIZE}, {0, RING_PLACE + RING + SCREEN_MARGIN});
  const auto addDisc = [&](const char* name, Colour colour) -> ImageGraphic& {
    auto& disc = AddImage(plate, name, colour);
    disc.SetSprite(DiscSprite());
    RectOf(disc.Object()).Place({0, 0.5f}, Vector2(ICON_SIZE), {SCREEN_MARGIN, 0});
    return disc;
  };
  addDisc("Whole", GLASS_FIELD_COLOUR);
  auto& circle = addDisc("Circle", DANGER_COLOUR);  // fills until the film has to end
  auto& text = AddText(plate, "Text", "", FormatOf(TextRole::Heading, Background::Glass, TextAlignment::Centre));
  RectOf(text.Object()).Stretch(ICON_SIZE + SCREEN_MARGIN, 0, 0, 0);
  auto& timer = screen.Add<RecordTimerController>();
  timer.TimerCircleImage = &circle;
  timer.TimerText = &text;
  return timer;
}

}  // namespace plom

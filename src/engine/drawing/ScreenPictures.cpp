#include "ScreenPictures.h"

#include "Graphics.h"

namespace plom {
namespace {

std::weak_ptr<void>& Wanted() {
  static std::weak_ptr<void> wanted;
  return wanted;
}

}  // namespace

std::shared_ptr<void> DrawEveryFrame() {
  std::shared_ptr<void> token = Wanted().lock();
  if (!token) Wanted() = token = std::make_shared<char>();
  return token;
}

bool IsDrawingRequested() { return !Wanted().expired(); }

RoutineOf<Image> TakeScreenshot() {
  const std::shared_ptr<void> drawing = DrawEveryFrame();
  co_yield EndOfFrame{};
  const Vector2 pixels = ScreenSize();
  Image screen = HasGraphics() ? CaptureScreen() : Image(static_cast<int>(pixels.x), static_cast<int>(pixels.y), BLACK);
  co_yield std::move(screen);
}

}  // namespace plom

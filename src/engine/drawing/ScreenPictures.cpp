/*
 * Keeps one shared request for drawn frames, held weakly so that it ends with its last token, and
 * takes screenshots under it.
 */
#include "ScreenPictures.h"

#include "Graphics.h"

namespace plom {
namespace {

std::weak_ptr<void>& DrawingRequest() {
  static std::weak_ptr<void> request;
  return request;
}

}  // namespace

std::shared_ptr<void> RequestDrawing() {
  std::shared_ptr<void> token = DrawingRequest().lock();
  if (!token) DrawingRequest() = token = std::make_shared<char>();
  return token;
}

bool IsDrawingRequested() { return !DrawingRequest().expired(); }

RoutineOf<Image> TakeScreenshot() {
  // The token lives in the coroutine across the wait, so the request still stands when the frame
  // ends.
  const std::shared_ptr<void> request = RequestDrawing();
  co_yield EndOfFrame{};
  const Vector2 screenSize = ScreenSize();
  Image screenshot =
      HasGraphics() ? CaptureScreen() : Image(static_cast<int>(screenSize.x), static_cast<int>(screenSize.y), BLACK);
  co_yield std::move(screenshot);
}

}  // namespace plom

#include "ScreenshotCreator.h"

#include "ScreenPhoto.h"

namespace plom {

// The routine writes to this object: do not destroy the object before the routine has finished.
Routine ScreenshotCreator::MakeScreenshot() {
  RoutineOf<Image> screenshot = CaptureScreenshot();
  co_yield screenshot;
  const auto image = std::make_shared<const Image>(std::any_cast<const Image&>(screenshot.LastValue()));
  const auto encodeJob = RunJob([image] { return EncodeJpg(*image); });
  co_yield Operation(encodeJob);
  ScreenshotData = encodeJob->Result();
  Screenshot = std::make_shared<Texture>(*image);
  FileUrl.clear();
}

void ScreenshotCreator::RemoveScreenshot() {
  ScreenshotData.clear();
  Screenshot = nullptr;
  FileUrl.clear();
}

}  // namespace plom

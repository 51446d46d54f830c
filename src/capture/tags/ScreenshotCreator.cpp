#include "ScreenshotCreator.h"

#include "ScreenPhoto.h"

namespace plom {

// Do not destroy this object while the routine is running.
Routine ScreenshotCreator::MakeScreenshot() {
  RoutineOf<Image> capture = CaptureScreenshot();
  co_yield capture;
  const auto image = std::make_shared<const Image>(std::any_cast<const Image&>(capture.Current()));
  const auto encodeJob = RunJob([image] { return EncodeJpg(*image); });
  co_yield Operation(encodeJob);
  ScreenshotData = encodeJob->Result();
  Screenshot = std::make_shared<Texture>(*image);
  Address.clear();
}

void ScreenshotCreator::RemoveScreenshot() {
  ScreenshotData.clear();
  Screenshot = nullptr;
  Address.clear();
}

}  // namespace plom

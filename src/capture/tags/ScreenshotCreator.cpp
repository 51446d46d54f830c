#include "ScreenshotCreator.h"

#include "ScreenPhoto.h"

namespace plom {

// The creator must outlive it.
Routine ScreenshotCreator::MakeScreenshot() {
  RoutineOf<Image> taking = CaptureScreenshot();
  co_yield taking;
  const auto screen = std::make_shared<const Image>(std::any_cast<const Image&>(taking.Current()));
  const auto encoding = RunJob([screen] { return EncodeJpg(*screen); });
  co_yield Operation(encoding);
  ScreenshotData = encoding->Result();
  Screenshot = std::make_shared<Texture>(*screen);
  Address.clear();
}

void ScreenshotCreator::RemoveScreenshot() {
  ScreenshotData.clear();
  Screenshot = nullptr;
  Address.clear();
}

}  // namespace plom

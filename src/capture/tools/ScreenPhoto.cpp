#include "ScreenPhoto.h"

#include "NotificationManager.h"
#include "Scene.h"
#include "ScreenPictures.h"

namespace plom {

RoutineOf<Image> CaptureScreenshot() {
  auto* toasts = FindComponent<NotificationManager>();
  std::shared_ptr<void> hiddenMessages = toasts ? toasts->ShowOnlyPersistentWarnings() : nullptr;
  RoutineOf<Image> screenshot = TakeScreenshot();
  co_yield screenshot;
  hiddenMessages = nullptr;
  co_yield std::any_cast<const Image&>(screenshot.LastValue());
}

}  // namespace plom

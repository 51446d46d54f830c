#include "ScreenPhoto.h"

#include "NotificationManager.h"
#include "Scene.h"
#include "ScreenPictures.h"

namespace plom {

RoutineOf<Image> CaptureScreenshot() {
  auto* notifications = FindComponent<NotificationManager>();
  std::shared_ptr<void> hiddenMessagesToken = notifications ? notifications->ShowOnlyPersistentWarnings() : nullptr;
  RoutineOf<Image> screenshot = TakeScreenshot();
  co_yield screenshot;
  hiddenMessagesToken = nullptr;
  co_yield std::any_cast<const Image&>(screenshot.LastValue());
}

}  // namespace plom

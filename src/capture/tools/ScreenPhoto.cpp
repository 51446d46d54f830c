#include "ScreenPhoto.h"

#include "NotificationManager.h"
#include "Scene.h"
#include "ScreenPictures.h"

namespace plom {

RoutineOf<Image> CaptureScreenshot() {
  auto* toasts = FindComponent<NotificationManager>();
  std::shared_ptr<void> hiding = toasts ? toasts->ShowOnlyPersistentWarnings() : nullptr;
  RoutineOf<Image> taking = TakeScreenshot();
  co_yield taking;
  hiding = nullptr;
  co_yield std::any_cast<const Image&>(taking.Current());
}

}  // namespace plom

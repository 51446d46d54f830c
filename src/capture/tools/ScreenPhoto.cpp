#include "ScreenPhoto.h"

#include "Canvas.h"
#include "NotificationManager.h"
#include "Scene.h"
#include "ScreenPictures.h"

namespace plom {

RoutineOf<Image> PhotographScreen() {
  const auto* toasts = FindComponent<NotificationManager>();
  const Ref<Canvas> canvas = toasts ? CanvasOf(toasts->Object()) : nullptr;
  if (canvas) canvas->SetEnabled(false);
  std::shared_ptr<void> hiding(nullptr, [canvas](void*) {
    if (canvas) canvas->SetEnabled(true);
  });
  RoutineOf<Image> taking = TakeScreenshot();
  co_yield taking;
  hiding = nullptr;
  co_yield std::any_cast<const Image&>(taking.Current());
}

}  // namespace plom

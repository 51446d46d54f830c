#include "ToastPlace.h"

#include "Canvas.h"
#include "Corrections.h"
#include "Scene.h"
#include "Screens.h"

namespace plom {

void ToastPlace::OnEveryFrame() {
  const RectTransform& screen = RectOf(*Object().Parent());
  const Vector2 size = screen.Size();
  float left = 0, top = TOUCH_SIZE;
  if (size.x > size.y) {
    left = (size.x + GnssAccuracyBubblesController::LARGEST_WIDTH) / 2;
  } else if (const auto& bubble = SingletonOf<Corrections>().BubbleState()->OpenBubble;
             bubble && bubble->IsActive() && CanvasOf(*bubble)->IsEnabled()) {
    const float pixels = screen.ScreenRectangle().Maximum.y - RectOf(*bubble).ScreenRectangle().Minimum.y;
    top = std::max(top, pixels / CanvasOf(Object())->ScaleFactor());
  }
  RectTransform& place = RectOf(Object());
  if (place.OffsetMin().x != left || place.OffsetMax().y != -top) place.Stretch(left, 0, 0, top);
}

}  // namespace plom

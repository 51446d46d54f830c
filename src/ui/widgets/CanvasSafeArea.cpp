#include "CanvasSafeArea.h"

#include "Canvas.h"
#include "Phone.h"
#include "WidgetTemplates.h"

namespace plom {

void CanvasSafeArea::OnEveryFrame() {
  const PixelRectangle area = CurrentPhone().Screen->SafeArea();
  const float scale = Object().Get<Canvas>()->ScaleFactor();
  if (area == _lastSafeArea && scale == _lastScale) return;
  _lastSafeArea = area;
  _lastScale = scale;
  Apply();
}

void CanvasSafeArea::Apply() const {
  constexpr float SAME_HEIGHT = 1e-8f;
  PixelRectangle area = *_lastSafeArea;
  const Vector2 screen = ScreenSize();
  const bool isLandscapeLeft = CurrentPhone().Screen->Orientation() == ScreenOrientation::LandscapeLeft;
  if (std::abs(screen.y - area.Height) < SAME_HEIGHT || isLandscapeLeft)
    area.Height -=
        static_cast<float>(isLandscapeLeft ? OFFSET_NOTCHED_LANDSCAPE_SCREEN : OFFSET_NORMAL_SCREEN) * _lastScale;
  SafeAreaRect->SetAnchors(Vector2(area.X, area.Y) / screen,
                           Vector2(area.X + area.Width, area.Y + area.Height) / screen);
}

SceneObject& AddScreen(SceneObject& root, int order, Colour background) {
  auto& canvas = root.Add<Canvas>();
  canvas.Order = order;
  canvas.SetScaler({400, 800}, 0.5f);
  if (background.A > 0) RectOf(AddImage(root, "Background", background).Object()).Stretch();
  SceneObject& screen = AddRectangle(root, "Screen");
  RectOf(screen).Stretch();
  root.Add<CanvasSafeArea>().SafeAreaRect = &RectOf(screen);
  return screen;
}

}  // namespace plom

#include "CanvasSafeArea.h"

#include "Canvas.h"
#include "Phone.h"

namespace plom {

void CanvasSafeArea::OnEveryFrame() {
  const IScreen& screen = *CurrentPhone().Screen;
  PixelRectangle area = screen.SafeArea();
  if (const float covered = AvoidsKeyboard ? screen.KeyboardHeight() - area.Y : 0; covered > 0) {
    area.Y += covered;
    area.Height -= covered;
  }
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
  if (std::abs(screen.y - area.Y - area.Height) < SAME_HEIGHT || isLandscapeLeft)
    area.Height -=
        static_cast<float>(isLandscapeLeft ? OFFSET_NOTCHED_LANDSCAPE_SCREEN : OFFSET_NORMAL_SCREEN) * _lastScale;
  SafeAreaRect->SetAnchors(Vector2(area.X, area.Y) / screen,
                           Vector2(area.X + area.Width, area.Y + area.Height) / screen);
}

}  // namespace plom

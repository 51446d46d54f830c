#include "CanvasSafeArea.h"

#include "Canvas.h"
#include "Phone.h"
#include "TouchHandling.h"

namespace plom {

void CanvasSafeArea::OnEveryFrame() {
  const IScreen& screen = *CurrentPhone().Screen;
  PixelRectangle area = screen.SafeArea();
  // A keyboard that hides at a touch leaves everything in its place until the finger is lifted.
  const float keyboard = AvoidsKeyboard ? screen.KeyboardHeight() : 0;
  if (keyboard > _keyboard || PressedFingerCount() == 0) _keyboard = keyboard;
  if (const float covered = _keyboard - area.Y; covered > 0) {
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
  if (const float tooWide = area.Width - MaximumWidth * _lastScale; MaximumWidth > 0 && tooWide > 0) {
    area.X += tooWide / 2;
    area.Width -= tooWide;
  }
  SafeAreaRect->SetAnchors(Vector2(area.X, area.Y) / screen,
                           Vector2(area.X + area.Width, area.Y + area.Height) / screen);
}

}  // namespace plom

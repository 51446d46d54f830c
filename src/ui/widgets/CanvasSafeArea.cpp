#include "CanvasSafeArea.h"

#include "Canvas.h"
#include "Phone.h"
#include "TouchHandling.h"

namespace plom {

void CanvasSafeArea::OnEveryFrame() {
  const IScreen& screen = *CurrentPhone().Screen;
  PixelRectangle area = screen.SafeArea();
  // If a touch closes the keyboard, the layout changes only after the release, so that a pressed button does not move.
  const float openKeyboardHeight = AvoidsKeyboard ? screen.KeyboardHeight() : 0;
  if (openKeyboardHeight > _keyboardHeight || PressedPointerCount() == 0) _keyboardHeight = openKeyboardHeight;
  if (const float overlap = _keyboardHeight - area.Y; overlap > 0) {
    area.Y += overlap;
    area.Height -= overlap;
  }
  const float scale = Object().Get<Canvas>()->ScaleFactor();
  if (area == _lastSafeArea && scale == _lastScale) return;
  _lastSafeArea = area;
  _lastScale = scale;
  UpdateAnchors();
}

void CanvasSafeArea::UpdateAnchors() const {
  constexpr float HEIGHT_TOLERANCE = 1e-8f;
  PixelRectangle area = *_lastSafeArea;
  const Vector2 screen = ScreenSize();
  const bool isLandscapeLeft = CurrentPhone().Screen->Orientation() == ScreenOrientation::LandscapeLeft;
  if (std::abs(screen.y - area.Y - area.Height) < HEIGHT_TOLERANCE || isLandscapeLeft)
    area.Height -=
        static_cast<float>(isLandscapeLeft ? OFFSET_NOTCHED_LANDSCAPE_SCREEN : OFFSET_NORMAL_SCREEN) * _lastScale;
  if (const float excess = area.Width - MaximumWidth * _lastScale; MaximumWidth > 0 && excess > 0) {
    area.X += excess / 2;
    area.Width -= excess;
  }
  SafeAreaRect->SetAnchors(Vector2(area.X, area.Y) / screen,
                           Vector2(area.X + area.Width, area.Y + area.Height) / screen);
}

}  // namespace plom

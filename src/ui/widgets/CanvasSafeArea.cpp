/*
 * Fits the content rectangle into the usable part of the screen by polling every frame. The safe
 * area is first cut by the keyboard, and the anchors are recomputed only when that result or the
 * canvas scale differs from what was applied last.
 */
#include "CanvasSafeArea.h"

#include "Canvas.h"
#include "Phone.h"
#include "TouchHandling.h"

namespace plom {

void CanvasSafeArea::OnEveryFrame() {
  const IScreen& screen = *CurrentPhone().Screen;
  PixelRectangle safeArea = screen.SafeArea();
  // If a touch closes the keyboard, the layout changes only after the release, so that a pressed button does not move.
  const float currentKeyboardHeight = AvoidsKeyboard ? screen.KeyboardHeight() : 0;
  if (currentKeyboardHeight > _avoidedKeyboardHeight || PressedPointerCount() == 0)
    _avoidedKeyboardHeight = currentKeyboardHeight;
  if (const float keyboardOverlap = _avoidedKeyboardHeight - safeArea.Y; keyboardOverlap > 0) {
    // Raises the lower edge and keeps the upper one: with Y 100 and a keyboard of 900 pixels, Y
    // becomes 900 and the height shrinks by 800.
    safeArea.Y += keyboardOverlap;
    safeArea.Height -= keyboardOverlap;
  }
  const float pixelsPerUnit = Object().Get<Canvas>()->ScaleFactor();
  // _appliedSafeArea is empty at first, so the first call does not stop here.
  if (safeArea == _appliedSafeArea && pixelsPerUnit == _appliedPixelsPerUnit) return;
  _appliedSafeArea = safeArea;
  _appliedPixelsPerUnit = pixelsPerUnit;
  UpdateAnchors();
}

void CanvasSafeArea::UpdateAnchors() const {
  constexpr float PIXEL_TOLERANCE = 1e-8f;
  PixelRectangle contentArea = *_appliedSafeArea;
  const Vector2 screenSize = ScreenSize();
  const bool isLandscapeLeft = CurrentPhone().Screen->Orientation() == ScreenOrientation::LandscapeLeft;
  if (std::abs(screenSize.y - contentArea.Y - contentArea.Height) < PIXEL_TOLERANCE || isLandscapeLeft)
    contentArea.Height -= static_cast<float>(isLandscapeLeft ? OFFSET_NOTCHED_LANDSCAPE_SCREEN : OFFSET_NORMAL_SCREEN) *
                          _appliedPixelsPerUnit;
  if (const float excessWidth = contentArea.Width - MaximumWidth * _appliedPixelsPerUnit;
      MaximumWidth > 0 && excessWidth > 0) {
    // Centres the narrowed content: a width of 1500 pixels with a limit of 1200 moves X by 150.
    contentArea.X += excessWidth / 2;
    contentArea.Width -= excessWidth;
  }
  SafeAreaRect->SetAnchors(Vector2(contentArea.X, contentArea.Y) / screenSize,
                           Vector2(contentArea.X + contentArea.Width, contentArea.Y + contentArea.Height) / screenSize);
}

}  // namespace plom

// A simulated phone screen for tests.
#pragma once

#include <algorithm>
#include <cmath>
#include <optional>

#include "Clock.h"
#include "Graphics.h"
#include "Screen.h"

namespace plom {

// Has 400 × 800 pixels in portrait. The keyboard opens at once, or in steps if KeyboardPixelsPerStep is smaller than
// KeyboardPixels.
class TestScreen : public IScreen {
 public:
  ScreenOrientation CurrentOrientation = ScreenOrientation::Portrait;  // orientation of the screen and the phone
  bool IsOrientationLocked = false, IsKeyboardOpen = false;
  float PixelsPerInch = 254;          // makes 10 pixels per millimetre
  float KeyboardPixels = 300;         // height of the open keyboard
  float KeyboardPixelsPerStep = 300;  // how far the keyboard opens every 0.04 s

  void Turn(ScreenOrientation orientation) {
    CurrentOrientation = orientation;
    const bool isLandscape =
        orientation == ScreenOrientation::LandscapeLeft || orientation == ScreenOrientation::LandscapeRight;
    isLandscape ? SetScreenSize(800, 400) : SetScreenSize(400, 800);
  }

  glm::vec2 Size() const override { return ScreenSize(); }
  PixelRectangle SafeArea() const override { return {0, 0, Size().x, Size().y}; }
  float DotsPerInch() const override { return PixelsPerInch; }
  float Density() const override { return 1; }
  float StatusBarHeight() const override { return 36; }
  float NavigationBarHeight() const override { return 0; }
  PixelRectangle UncoveredArea() const override { return SafeArea(); }
  ScreenOrientation Orientation() const override { return CurrentOrientation; }
  ScreenOrientation HeldOrientation() const override { return CurrentOrientation; }
  void LockOrientation(ScreenOrientation) override { IsOrientationLocked = true; }
  void AllowEveryOrientation() override { IsOrientationLocked = false; }
  void ShowKeyboard(KeyboardKind) override { IsKeyboardOpen = true; }
  void HideKeyboard() override { IsKeyboardOpen = false; }
  bool IsKeyboardShown() const override { return IsKeyboardOpen; }
  float KeyboardHeight() const override {
    constexpr double STEP_SECONDS = 0.04;
    const double now = CurrentClock().FrameStartedAt();
    if (!IsKeyboardOpen) _keyboardOpenedAt.reset();
    if (!IsKeyboardOpen) return 0;
    if (!_keyboardOpenedAt) _keyboardOpenedAt = now;
    return std::min(KeyboardPixels, KeyboardPixelsPerStep *
                                        static_cast<float>(std::floor((now - *_keyboardOpenedAt) / STEP_SECONDS) + 1));
  }

 private:
  mutable std::optional<double> _keyboardOpenedAt;
};

}  // namespace plom

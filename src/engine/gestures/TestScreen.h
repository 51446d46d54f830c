// A simulated phone screen for tests.
#pragma once

#include <algorithm>
#include <cmath>
#include <optional>

#include "Clock.h"
#include "Graphics.h"
#include "Screen.h"

namespace plom {

// 400 × 800 pixels in portrait. The keyboard opens step by step.
class TestScreen : public IScreen {
 public:
  ScreenOrientation Now = ScreenOrientation::Portrait;  // of the screen and the phone
  bool IsLocked = false, IsKeyboardOpen = false;
  float PixelsPerInch = 254;          // makes 10 pixels per millimetre
  float KeyboardPixels = 300;         // of the open keyboard
  float KeyboardPixelsPerStep = 300;  // by which it opens every 0.04 s

  void Turn(ScreenOrientation orientation) {
    Now = orientation;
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
  PixelRectangle VisibleFrame() const override { return SafeArea(); }
  ScreenOrientation Orientation() const override { return Now; }
  ScreenOrientation HeldOrientation() const override { return Now; }
  void LockOrientation(ScreenOrientation) override { IsLocked = true; }
  void AllowEveryOrientation() override { IsLocked = false; }
  void ShowKeyboard(KeyboardKind) override { IsKeyboardOpen = true; }
  void HideKeyboard() override { IsKeyboardOpen = false; }
  bool IsKeyboardShown() const override { return IsKeyboardOpen; }
  float KeyboardHeight() const override {
    constexpr double STEP_SECONDS = 0.04;
    const double now = CurrentClock().FrameSeconds();
    if (!IsKeyboardOpen) _keyboardOpenedSeconds.reset();
    if (!IsKeyboardOpen) return 0;
    if (!_keyboardOpenedSeconds) _keyboardOpenedSeconds = now;
    return std::min(
        KeyboardPixels,
        KeyboardPixelsPerStep * static_cast<float>(std::floor((now - *_keyboardOpenedSeconds) / STEP_SECONDS) + 1));
  }

 private:
  mutable std::optional<double> _keyboardOpenedSeconds;
};

}  // namespace plom

// The phone's screen, its keyboard and the fingers on it.
#pragma once

#include <optional>

#include "Scenario.h"
#include "Screen.h"

namespace plom {

class SimulatedScreen : public IScreen {
 public:
  explicit SimulatedScreen(const Scenario& scenario);

  glm::vec2 Size() const override;
  PixelRectangle SafeArea() const override;
  float DotsPerInch() const override { return _density * 160; }
  float Density() const override { return _density; }
  float StatusBarHeight() const override { return 24 * _density; }
  float NavigationBarHeight() const override { return 16 * _density; }
  PixelRectangle VisibleFrame() const override;
  ScreenOrientation Orientation() const override { return _locked ? *_locked : _held; }
  ScreenOrientation HeldOrientation() const override { return _held; }
  void LockOrientation(ScreenOrientation orientation) override;
  void AllowEveryOrientation() override;
  void ShowKeyboard(KeyboardKind kind) override;
  void HideKeyboard() override;
  bool IsKeyboardShown() const override { return _isKeyboardShown; }
  float KeyboardHeight() const override;

  void Hold(ScreenOrientation orientation);
  void SetKeyboardHeight(float pixels) { _keyboardHeight = pixels; }
  // The upright size, when a window has been resized: the same phone, drawn larger or smaller.
  void SetUprightSize(glm::vec2 pixels);

 private:
  void Apply() const;

  glm::vec2 _upright{540, 1140};
  float _density = 1.5f;
  ScreenOrientation _held = ScreenOrientation::Portrait;
  std::optional<ScreenOrientation> _locked;
  bool _isKeyboardShown = false;
  double _keyboardSince = 0;
  std::optional<float> _keyboardHeight;  // in pixels; otherwise a share of the screen
};

class SimulatedTouches : public ITouches {
 public:
  const std::vector<Touch>& Touches() const override { return _now; }
  const std::vector<KeyInput>& Keys() const override { return _keysNow; }
  float WheelSteps() const override { return _wheelNow; }

  // Arrive with the next frame. A finger's phases are kept apart, one a frame.
  void Put(int finger, TouchPhase phase, glm::vec2 position);
  void Type(KeyInput key) { _keys.push_back(std::move(key)); }
  void Turn(float wheelSteps) { _wheel += wheelSteps; }
  void BeginFrame();

 private:
  std::vector<Touch> _now, _waiting;
  std::vector<KeyInput> _keysNow, _keys;
  float _wheelNow = 0, _wheel = 0;
};

}  // namespace plom

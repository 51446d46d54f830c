// The phone's screen, with keyboard and touches.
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
  PixelRectangle UncoveredArea() const override;
  ScreenOrientation Orientation() const override { return _lockedOrientation ? *_lockedOrientation : _heldOrientation; }
  ScreenOrientation HeldOrientation() const override { return _heldOrientation; }
  void LockOrientation(ScreenOrientation orientation) override;
  void AllowEveryOrientation() override;
  void ShowKeyboard(KeyboardKind kind) override;
  void HideKeyboard() override;
  bool IsKeyboardShown() const override { return _isKeyboardShown; }
  float KeyboardHeight() const override;

  void SetHeldOrientation(ScreenOrientation orientation);
  void SetKeyboardHeight(float pixels) { _chosenKeyboardHeight = pixels; }
  // Sets the size in portrait, after a window was resized. The density changes too: it is the same phone, drawn larger
  // or smaller.
  void SetPortraitSize(glm::vec2 pixels);

 private:
  void ApplySizeToGraphics() const;

  glm::vec2 _portraitSize{540, 1140};
  float _density = 1.5f;
  ScreenOrientation _heldOrientation = ScreenOrientation::Portrait;
  std::optional<ScreenOrientation> _lockedOrientation;
  bool _isKeyboardShown = false;
  double _keyboardShownAt = 0;
  std::optional<float> _chosenKeyboardHeight;  // pixels. If empty, the height is a ratio of the screen's height
};

class SimulatedTouches : public ITouches {
 public:
  const std::vector<Touch>& Touches() const override { return _currentTouches; }
  const std::vector<KeyInput>& Keys() const override { return _currentKeys; }
  float WheelSteps() const override { return _currentWheelSteps; }

  // Adds input for the next frame. If a touch changes its phase several times, each frame contains one of the phases.
  void AddTouch(int pointerId, TouchPhase phase, glm::vec2 position);
  void Type(KeyInput key) { _pendingKeys.push_back(std::move(key)); }
  void TurnWheel(float wheelSteps) { _pendingWheelSteps += wheelSteps; }
  void BeginFrame();

 private:
  std::vector<Touch> _currentTouches, _pendingTouches;
  std::vector<KeyInput> _currentKeys, _pendingKeys;
  float _currentWheelSteps = 0, _pendingWheelSteps = 0;
};

}  // namespace plom

// Simulated touches for tests.
#pragma once

#include "Camera.h"
#include "Gestures.h"
#include "Phone.h"
#include "TestRig.h"
#include "TestScreen.h"

namespace plom {

// Plays the part of the phone's touch input. A test fills both lists, and the engine reads them
// during the next frame.
class FakeTouches : public ITouches {
 public:
  const std::vector<Touch>& Touches() const override { return CurrentTouches; }
  const std::vector<KeyInput>& Keys() const override { return TypedKeys; }
  float WheelSteps() const override { return 0; }
  std::vector<Touch> CurrentTouches;
  std::vector<KeyInput> TypedKeys;
};

class TouchRig : public TestRig {
 public:
  explicit TouchRig(double maxClockPauseSeconds = MAX_CLOCK_PAUSE_SECONDS) : TestRig(maxClockPauseSeconds) {
    // Screen and _touches already exist here, although they are declared further down, because
    // member initialisers run before the constructor body.
    SetCurrentPhone({.Screen = Screen, .Touches = _touches});
    ResetLastTap();
    TheEngine().SetFrameHandlers({.HandleInput = HandleTouches});
    SetScreenSize(400, 800);
  }

  // Adds a touch to the next frame.
  void AddTouch(TouchPhase phase, const Vector2& position, int pointerId = 0) {
    // A new touch has no earlier position, so it starts with no movement. Press at (200, 400) and
    // MoveTo (200, 420) give the second touch the previous position (200, 400).
    const Vector2 previousPosition = phase == TouchPhase::Began ? position : _touchPositions[pointerId];
    _touches->CurrentTouches.push_back({pointerId, phase, position, previousPosition});
    _touchPositions[pointerId] = position;
  }
  // Runs a frame with the added touches and keys.
  void RunInputFrame() {
    // The lists are cleared after the frame, so that no touch is delivered twice. _touchPositions
    // stays, because the next move of a pointer starts there.
    RunFrames();
    _touches->CurrentTouches.clear();
    _touches->TypedKeys.clear();
  }
  void Press(const Vector2& position) { AddTouch(TouchPhase::Began, position), RunInputFrame(); }
  void MoveTo(const Vector2& position) { AddTouch(TouchPhase::Moved, position), RunInputFrame(); }
  void Release(const Vector2& position) { AddTouch(TouchPhase::Ended, position), RunInputFrame(); }
  // Takes two frames, one for the press and one for the release.
  void Tap(const Vector2& position) { Press(position), Release(position); }
  void Type(KeyInput key) { _touches->TypedKeys.push_back(std::move(key)); }

  const std::shared_ptr<TestScreen> Screen = std::make_shared<TestScreen>();

 private:
  std::shared_ptr<FakeTouches> _touches = std::make_shared<FakeTouches>();
  std::map<int, Vector2> _touchPositions;
};

}  // namespace plom

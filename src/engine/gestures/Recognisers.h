// The recognisers.
#pragma once

#include "Gesture.h"

namespace plom {

// Plain presses, moves and releases; others go on beside it.
class PointerGesture : public Gesture {
 public:
  Event<const PointerEvent&> Pressed;
  Event<const PointerEvent&> Moved;
  Event<const PointerEvent&> Released;  // also when cancelled

 protected:
  bool IsPassive() const override { return true; }
  void OnPressed(const PointerEvent& finger) override;
  void OnMoved() override;
  void OnReleased(const PointerEvent& finger) override;
  void OnCancelled() override;

 private:
  PointerEvent _last;
};

class TapGesture : public Gesture {
 public:
  int RequiredTaps = 1;
  double MaximumSeconds = 0.5;  // from press to release, and between taps
  float MaximumPixels = 30;
  Event<const PointerEvent&, int /*count*/> Tapped;

 protected:
  void OnPressed(const PointerEvent& finger) override;
  void OnMoved() override;
  void OnReleased(const PointerEvent& finger) override;

 private:
  Vector2 _start{0};
  double _pressedAt = 0;
  double _lastTapAt = -1e9;
  int _count = 0;
};

class LongPressGesture : public Gesture {
 public:
  double Seconds = 1;
  float MaximumPixels = 30;
  Event<const PointerEvent&> LongPressed;

 protected:
  void OnPressed(const PointerEvent& finger) override;
  void OnMoved() override;
  void OnTick() override;

 private:
  Vector2 _start{0};
  double _pressedAt = 0;
};

class FlickGesture : public Gesture {
 public:
  enum class Direction { Any, Horizontal, Vertical };

  double MaximumSeconds = 0.1;  // the stretch at the end that counts
  float MinimumPixels = 60;
  Direction Allowed = Direction::Any;
  Event<const Vector2& /*pixels*/, double /*seconds*/> Flicked;

 protected:
  void OnPressed(const PointerEvent& finger) override;
  void OnTick() override;
  void OnReleased(const PointerEvent& finger) override;

 private:
  struct Place {
    double Seconds;
    Vector2 Pixels;
  };
  std::vector<Place> _way;
};

enum TransformKind : int { TRANSFORM_TRANSLATION = 1, TRANSFORM_ROTATION = 2, TRANSFORM_SCALING = 4 };

class TransformGesture : public Gesture {
 public:
  int Kinds = TRANSFORM_TRANSLATION | TRANSFORM_ROTATION | TRANSFORM_SCALING;
  int MinimumFingers = 1;
  int MaximumFingers = 0;     // 0: any
  float MinimumPixels = 10;   // until it begins

  // Since the last event.
  Vector2 DeltaPixels{0};
  float DeltaRotationDegrees = 0;  // counter-clockwise
  float DeltaScale = 1;
  Vector2 CentrePixels{0};
  Vector2 PreviousCentrePixels{0};
  int ActiveKinds = 0;
  Event<> TransformStarted;
  Event<> Transformed;
  Event<> TransformCompleted;  // also when cancelled

 protected:
  void OnPressed(const PointerEvent& finger) override;
  void OnMoved() override;
  void OnReleased(const PointerEvent& finger) override;
  void OnCancelled() override;

 private:
  void Remember();
  void Complete();

  struct Place {
    int Finger;
    Vector2 Pixels;
  };
  std::vector<Place> _before;
  Vector2 _way{0};
  float _turn = 0;
  float _stretch = 1;
};

}  // namespace plom

// Fingers on objects: who is pressed, tapped, held, flicked, moved. A press goes to the topmost hit (canvases by order, then
// colliders) and its ancestors; a recogniser is a component on the object that should react.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "Component.h"
#include "Event.h"
#include "Placement.h"
#include "Rays.h"
#include "SceneObject.h"

namespace plom {

// The finger that hovers at the screen's centre has this number: never pressed, not counted, blind to canvases.
inline constexpr int CENTRE_POINTER = -1;

struct PointerHit {
  Ref<SceneObject> Target;
  Vector3 WorldPoint{0};
  Vector3 WorldNormal{0};
  float DistanceMetres = 0;
  bool IsCanvas = false;
};

struct PointerEvent {
  int Finger = 0;
  Vector2 Position{0};  // pixels
  Vector2 Previous{0};
  PointerHit Hit;
};

// What lies under a pixel, topmost first: canvases by order, then colliders through the main camera. Objects on the layer
// "Ignore Raycast" are never hit.
std::vector<PointerHit> HitsAt(const Vector2& pixel, bool withCanvases = true);

// Canvases offer their widgets here; the top one first.
class IPointerSurface {
 public:
  virtual ~IPointerSurface() = default;
  virtual int PointerOrder() const = 0;  // higher is nearer to the user
  virtual std::vector<PointerHit> HitAll(const Vector2& pixel) const = 0;
};
void RegisterPointerSurface(Ref<Component> surface);

// Numbers as the application's tables use them.
enum class GestureState { Idle = 0, Possible = 1, Began = 2, Changed = 3, Ended = 4, Cancelled = 5, Failed = 6 };

class Gesture : public Component {
 public:
  Event<GestureState /*now*/, GestureState /*before*/> StateChanged;
  GestureState State() const { return _state; }
  GestureState PreviousState() const { return _previousState; }
  // Both may succeed at once; otherwise the first to begin cancels the others on its ancestors.
  void AddFriendly(Gesture& other);
  void Cancel();

 protected:
  friend class GestureManager;
  virtual void FingersPressed(const std::vector<PointerEvent>& fingers) = 0;
  virtual void FingersMoved(const std::vector<PointerEvent>& fingers) = 0;
  virtual void FingersReleased(const std::vector<PointerEvent>& fingers) = 0;
  virtual void FingersCancelled(const std::vector<PointerEvent>& fingers) = 0;
  void SetState(GestureState state);

 private:
  GestureState _state = GestureState::Idle;
  GestureState _previousState = GestureState::Idle;
  std::vector<Ref<Gesture>> _friendly;
};

class PointerGesture : public Gesture {
 public:
  Event<const PointerEvent&> Pressed;
  Event<const PointerEvent&> Moved;
  Event<const PointerEvent&> Released;  // also when cancelled
};

class TapGesture : public Gesture {
 public:
  int RequiredTaps = 1;
  double MaximumSeconds = 0.5;  // from press to release, and between taps
  float MaximumPixels = 30;
  Event<const PointerEvent&, int /*count*/> Tapped;
};

class LongPressGesture : public Gesture {
 public:
  double Seconds = 1;
  float MaximumPixels = 30;
  Event<const PointerEvent&> LongPressed;
};

class FlickGesture : public Gesture {
 public:
  double MaximumSeconds = 0.1;  // the stretch at the end that counts
  float MinimumPixels = 60;
  enum class Direction { Any, Horizontal, Vertical } Allowed = Direction::Any;
  Event<const Vector2& /*pixels*/, double /*seconds*/> Flicked;
};

enum TransformKind : int { TRANSFORM_TRANSLATION = 1, TRANSFORM_ROTATION = 2, TRANSFORM_SCALING = 4 };

class TransformGesture : public Gesture {
 public:
  int Kinds = TRANSFORM_TRANSLATION | TRANSFORM_ROTATION | TRANSFORM_SCALING;
  int MinimumFingers = 1;
  int MaximumFingers = 0;  // 0: any
  // Since the last event.
  Vector2 DeltaPixels{0};
  float DeltaRotationDegrees = 0;  // counter-clockwise
  float DeltaScale = 1;
  Vector2 CentrePixels{0};
  Vector2 PreviousCentrePixels{0};
  int ActiveKinds = 0;
  Event<> TransformStarted;
  Event<> Transformed;
  Event<> TransformCompleted;
};

// Over and out in pairs, for an object and its children, also when it is hidden or destroyed.
class PointerTracker : public Component {
 public:
  bool CentrePointerOnly = false;
  Event<const PointerEvent&> Over;
  Event<const PointerEvent&> Out;
  bool IsOver() const;
};

// Raised once at the end of each frame's touch handling.
Event<>& TouchFrameFinished();
int PressedFingerCount();
std::vector<PointerEvent> PressedFingers();

// Called by the frame loop between routines and first-frame hooks; reads CurrentPhone().Touches.
void HandleTouches();

}  // namespace plom

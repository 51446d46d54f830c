// Base class of all gesture recognisers. Add one to an object that should react to touches of itself or its children.
#pragma once

#include <vector>

#include "Component.h"
#include "Event.h"
#include "Pointers.h"

namespace plom {

// These numbers must not change, because the application's state tables use them.
enum class GestureState { Idle = 0, Possible = 1, Began = 2, Changed = 3, Ended = 4, Cancelled = 5, Failed = 6 };

class Gesture : public Component {
 public:
  Event<GestureState /*state*/, GestureState /*previousState*/> StateChanged;
  GestureState State() const { return _state; }
  GestureState PreviousState() const { return _previousState; }

  // Lets both gestures succeed with the same pointers. Otherwise, the one that is recognised first cancels the other.
  // Not necessary for a ScrollView and a FlickGesture, which can always succeed together.
  void AllowSimultaneous(Gesture& other);
  bool IsSimultaneousAllowed(const Gesture& other) const;
  void Cancel();

  const std::vector<PointerEvent>& Pointers() const { return _pointers; }  // pressed on the object now
  void OnDisabled() override { Cancel(); }
  void CopyTo(Component& copy, const CopyMap& map) const override;

  // Only for the touch handling. It calls AddPointer for all gestures under a pointer, and then Press for each. So a
  // gesture that is recognised in Press can cancel the others.
  void AddPointer(const PointerEvent& pointer);
  void Press(const PointerEvent& pointer);
  void Move(const PointerEvent& pointer);
  void Release(const PointerEvent& pointer, bool isCancelled);
  void Tick();  // once a frame while pointers are pressed on the object
  // If true, Release is called for this gesture before the others. Flicks need it, so that they can cancel a tap.
  virtual bool ReceivesReleaseFirst() const { return false; }

 protected:
  virtual void OnPressed(const PointerEvent& /*pointer*/) {}
  virtual void OnMoved() {}  // in each frame, and before a pointer is added or released
  virtual void OnReleased(const PointerEvent& /*pointer*/) {}
  virtual void OnTick() {}
  virtual void OnCancelled() {}  // PreviousState() returns the state before the cancellation
  // Passive gestures, such as plain presses, neither cancel other gestures nor are cancelled by them.
  virtual bool IsPassive() const { return false; }
  // True if both may succeed together without a call of AllowSimultaneous.
  virtual bool IsSimultaneousByDefault(const Gesture& /*other*/) const { return false; }

  void SetState(GestureState state);
  bool IsRecognised() const { return IsRecognised(_state); }
  static bool IsRecognised(GestureState state) {
    return state == GestureState::Began || state == GestureState::Changed;
  }
  bool CanContinue() const { return _state == GestureState::Possible || IsRecognised(); }

 private:
  bool HasPointer(int id) const;
  void CancelConflictingGestures();

  GestureState _state = GestureState::Idle;
  GestureState _previousState = GestureState::Idle;
  std::vector<PointerEvent> _pointers;
  std::vector<Ref<Gesture>> _simultaneousGestures;  // set by AllowSimultaneous(); only one gesture stores the pair
};

}  // namespace plom

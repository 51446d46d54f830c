// Base class of all gesture recognisers. A gesture handles touches of its object and of the object's children.
#pragma once

#include <vector>

#include "Component.h"
#include "Event.h"
#include "Pointers.h"

namespace plom {

// Possible: pressed, but not recognised yet. Began: recognised. Changed: a recognised drag has moved. Taps and flicks
// go directly from Possible to Ended. After the last release or a cancellation, every gesture returns to Idle.
enum class GestureState { Idle = 0, Possible = 1, Began = 2, Changed = 3, Ended = 4, Cancelled = 5, Failed = 6 };

class Gesture : public Component {
 public:
  Event<GestureState /*state*/, GestureState /*previousState*/> StateChanged;
  GestureState State() const { return _state; }
  GestureState PreviousState() const { return _previousState; }

  // Lets this gesture and the other one succeed with the same pointers. Otherwise, the gesture that is recognised first
  // cancels the other one. Not necessary for a ScrollView and a FlickGesture, which can always succeed together.
  void AllowSimultaneous(Gesture& other);
  bool IsSimultaneousAllowed(const Gesture& other) const;
  void Cancel();

  const std::vector<PointerEvent>& Pointers() const { return _pointers; }  // pressed on the object now
  void OnDisabled() override { Cancel(); }
  void CopyTo(Component& copy, const CopyMap& map) const override;

  // Only the touch handling calls these functions. For a new pointer, it first calls AddPointer for all gestures under
  // the pointer, and then HandlePress. So a gesture that is recognised in HandlePress can cancel the others.
  void AddPointer(const PointerEvent& pointer);
  void HandlePress(const PointerEvent& pointer);
  void UpdatePointer(const PointerEvent& pointer);
  void HandleRelease(const PointerEvent& pointer, bool isCancelled);
  void Tick();  // once a frame while pointers are pressed on the object
  // True if this gesture handles a release before the other gestures. A flick does, so that it can cancel a tap.
  virtual bool ReceivesReleaseFirst() const { return false; }

 protected:
  virtual void OnPressed(const PointerEvent& /*pointer*/) {}
  virtual void OnMoved() {}  // called in each frame, even without movement, and before a pointer is added or released
  virtual void OnReleased(const PointerEvent& /*pointer*/) {}
  virtual void OnTick() {}       // in each frame, after OnMoved
  virtual void OnCancelled() {}  // PreviousState() returns the state before the cancellation
  // Passive gestures, such as a PointerGesture, neither cancel other gestures nor are cancelled by them.
  virtual bool IsPassive() const { return false; }
  // True if this gesture and the other one may succeed together without a call of AllowSimultaneous.
  virtual bool IsSimultaneousByDefault(const Gesture& /*other*/) const { return false; }

  void SetState(GestureState state);
  bool IsRecognised() const { return IsRecognised(_state); }
  static bool IsRecognised(GestureState state) {
    return state == GestureState::Began || state == GestureState::Changed;
  }
  bool IsPossibleOrRecognised() const { return _state == GestureState::Possible || IsRecognised(); }

 private:
  bool HasPointer(int id) const;
  void CancelConflictingGestures();

  GestureState _state = GestureState::Idle;
  GestureState _previousState = GestureState::Idle;
  std::vector<PointerEvent> _pointers;
  // The gestures that were passed to AllowSimultaneous(). Of each pair, only one gesture stores the other one.
  std::vector<Ref<Gesture>> _simultaneousGestures;
};

}  // namespace plom

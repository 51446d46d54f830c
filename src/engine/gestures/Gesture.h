// A recogniser: a component on the object that should react to fingers on it or on its children.
#pragma once

#include <vector>

#include "Component.h"
#include "Event.h"
#include "Pointers.h"

namespace plom {

// Numbers as the application's tables use them.
enum class GestureState { Idle = 0, Possible = 1, Began = 2, Changed = 3, Ended = 4, Cancelled = 5, Failed = 6 };

class Gesture : public Component {
 public:
  Event<GestureState /*now*/, GestureState /*before*/> StateChanged;
  GestureState State() const { return _state; }
  GestureState PreviousState() const { return _previousState; }

  // Both may succeed with the same fingers. Otherwise the first to be recognised cancels the others. Lists that scroll
  // and flicks are friends from the start.
  void AllowSimultaneous(Gesture& other);
  bool IsSimultaneousAllowed(const Gesture& other) const;
  void Cancel();

  const std::vector<PointerEvent>& Fingers() const { return _fingers; }  // now on the object
  void OnDisabled() override { Cancel(); }
  void CopyTo(Component& copy, const CopyMap& map) const override;

  // The touch handling calls these. Every recogniser under a finger takes it before the first one is told of the press,
  // so that one which is recognised at once can cancel the others.
  void Take(const PointerEvent& finger);
  void Press(const PointerEvent& finger);
  void Move(const PointerEvent& finger);
  void Release(const PointerEvent& finger, bool isCancelled);
  void Tick();  // once a frame while fingers are on the object
  // One that looks at the finger's whole way is asked before those that wait for a click.
  virtual bool ReceivesReleaseFirst() const { return false; }

 protected:
  virtual void OnPressed(const PointerEvent& /*finger*/) {}
  virtual void OnMoved() {}  // each frame, and once more before a release
  virtual void OnReleased(const PointerEvent& /*finger*/) {}
  virtual void OnTick() {}
  virtual void OnCancelled() {}  // the previous state tells how far it had come
  // A passive one, like plain presses, neither cancels others nor is cancelled by them.
  virtual bool IsPassive() const { return false; }
  // Friendly without being told.
  virtual bool IsSimultaneousByDefault(const Gesture& /*other*/) const { return false; }

  void SetState(GestureState state);
  bool IsRecognised() const { return IsRecognised(_state); }
  static bool IsRecognised(GestureState state) {
    return state == GestureState::Began || state == GestureState::Changed;
  }
  bool CanContinue() const { return _state == GestureState::Possible || IsRecognised(); }

 private:
  bool Holds(int finger) const;
  void CancelRivals();

  GestureState _state = GestureState::Idle;
  GestureState _previousState = GestureState::Idle;
  std::vector<PointerEvent> _fingers;
  std::vector<Ref<Gesture>> _friendly;  // one of a pair knows the other
};

}  // namespace plom

/*
 * Runs the states that all gestures share, and decides which gestures may succeed with the same
 * pointers. The touch handling passes in presses, ticks and releases, and the virtual functions of
 * the subclasses answer with SetState. All changes of _state go through SetState, which also
 * cancels competing gestures when this one is recognised. Listeners and subclasses may cancel the
 * gesture during any of these calls, so the code checks the pointers or the state again
 * afterwards.
 */
#include "Gesture.h"

#include "TouchHandling.h"

namespace plom {

void Gesture::AllowSimultaneous(Gesture& other) {
  std::erase_if(_simultaneousGestures, [](const Ref<Gesture>& listed) { return !listed; });
  if (!IsSimultaneousAllowed(other)) _simultaneousGestures.emplace_back(&other);
}

bool Gesture::IsSimultaneousAllowed(const Gesture& other) const {
  const auto listsAsSimultaneous = [](const Gesture& gesture, const Gesture& another) {
    return std::any_of(gesture._simultaneousGestures.begin(), gesture._simultaneousGestures.end(),
                       [&](const Ref<Gesture>& listed) { return listed == &another; });
  };
  return listsAsSimultaneous(*this, other) || listsAsSimultaneous(other, *this) || IsSimultaneousByDefault(other) ||
         other.IsSimultaneousByDefault(*this);
}

bool Gesture::HasPointer(int id) const {
  return std::any_of(_pointers.begin(), _pointers.end(),
                     [=](const PointerEvent& pointer) { return pointer.PointerId == id; });
}

void Gesture::Cancel() {
  // Cleared first, so listeners already see no pointers, and a later release of one of them is
  // ignored by HandleRelease.
  _pointers.clear();
  if (IsPossibleOrRecognised()) {
    const GestureState stateBeforeCancel = _state;
    SetState(GestureState::Cancelled);
    _previousState = stateBeforeCancel;  // a listener may have called Cancel(), which changes _previousState
    OnCancelled();
  }
  SetState(GestureState::Idle);
}

void Gesture::AddPointer(const PointerEvent& pointer) {
  if (!IsActiveAndEnabled()) return;
  if (!_pointers.empty() && IsPossibleOrRecognised()) OnMoved();  // handles the movement of the other pointers first
  _pointers.push_back(pointer);
  // A failed gesture does not become possible again with another pointer. It first has to return
  // to Idle, when all pointers are released.
  if (_state == GestureState::Idle) SetState(GestureState::Possible);
}

void Gesture::HandlePress(const PointerEvent& pointer) {
  // The pointer is missing if the gesture is disabled, or if another one was recognised in its own
  // HandlePress and cancelled this one.
  if (HasPointer(pointer.PointerId)) OnPressed(pointer);
}

void Gesture::UpdatePointer(const PointerEvent& pointer) {
  for (PointerEvent& storedPointer : _pointers)
    if (storedPointer.PointerId == pointer.PointerId) storedPointer = pointer;
}

void Gesture::HandleRelease(const PointerEvent& pointer, bool isCancelled) {
  if (!HasPointer(pointer.PointerId)) return;
  if (isCancelled) return Cancel();
  if (IsPossibleOrRecognised()) OnMoved();
  // OnMoved may have cancelled the gesture and cleared the pointers. Then nothing is erased, and
  // the release is not handled.
  if (std::erase_if(_pointers, [&](const PointerEvent& storedPointer) {
        return storedPointer.PointerId == pointer.PointerId;
      }) == 0)
    return;
  OnReleased(pointer);
  if (!_pointers.empty()) return;
  // After the last release, listeners get a final state before Idle: Possible, Failed, Idle or
  // Began, Ended, Idle.
  if (_state == GestureState::Possible) SetState(GestureState::Failed);
  if (IsRecognised()) SetState(GestureState::Ended);
  SetState(GestureState::Idle);
}

void Gesture::Tick() {
  if (_pointers.empty() || !IsPossibleOrRecognised()) return;
  OnMoved();
  if (!_pointers.empty() && IsPossibleOrRecognised()) OnTick();
}

void Gesture::SetState(GestureState state) {
  // Changed may follow Changed, as each movement of a drag is reported.
  if (state == _state && state != GestureState::Changed) return;
  _previousState = std::exchange(_state, state);
  // Ended after Began is not new, because the other gestures were already cancelled at Began.
  const bool isNewlyRecognised =
      state == GestureState::Began || (state == GestureState::Ended && _previousState == GestureState::Possible);
  if (isNewlyRecognised && !IsPassive()) CancelConflictingGestures();
  // CancelConflictingGestures calls listeners. If one of them has changed the state again, the old change is not
  // reported.
  if (_state == state) StateChanged.Invoke(state, _previousState);
}

void Gesture::CancelConflictingGestures() {
  for (const Ref<Gesture>& other : GesturesSharingPointer(*this))
    if (other && !other->IsPassive() && !IsSimultaneousAllowed(*other)) other->Cancel();
}

void Gesture::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& gestureCopy = static_cast<Gesture&>(copy);
  gestureCopy._simultaneousGestures.clear();
  for (const Ref<Gesture>& other : _simultaneousGestures) gestureCopy._simultaneousGestures.push_back(map.Find(other));
}

}  // namespace plom

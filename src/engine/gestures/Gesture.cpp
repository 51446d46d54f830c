#include "Gesture.h"

#include "TouchHandling.h"

namespace plom {

void Gesture::AddFriendly(Gesture& other) {
  _friendly.emplace_back(&other);
  other._friendly.emplace_back(this);
}

bool Gesture::IsFriendly(const Gesture& other) const {
  return std::any_of(_friendly.begin(), _friendly.end(), [&](const Ref<Gesture>& friendly) { return friendly == &other; });
}

void Gesture::Cancel() {
  const bool wasActive = MayGoOn();
  _fingers.clear();
  if (!wasActive) return;
  OnCancelled();
  SetState(GestureState::Cancelled);
  SetState(GestureState::Idle);
}

void Gesture::Press(const PointerEvent& finger) {
  _fingers.push_back(finger);
  if (_state == GestureState::Idle) SetState(GestureState::Possible);
  OnPressed(finger);
}

void Gesture::Move(const PointerEvent& finger) {
  for (PointerEvent& known : _fingers)
    if (known.Finger == finger.Finger) known = finger;
}

void Gesture::Release(const PointerEvent& finger, bool isCancelled) {
  if (std::erase_if(_fingers, [&](const PointerEvent& known) { return known.Finger == finger.Finger; }) == 0) return;
  if (isCancelled) return Cancel();
  OnReleased(finger);
  if (!_fingers.empty()) return;
  if (_state == GestureState::Possible) SetState(GestureState::Failed);
  if (IsRecognised()) SetState(GestureState::Ended);
  SetState(GestureState::Idle);
}

void Gesture::Tick() {
  if (!MayGoOn()) return;
  OnMoved();
  if (MayGoOn()) OnTick();
}

void Gesture::SetState(GestureState state) {
  if (state == _state && state != GestureState::Changed) return;
  _previousState = std::exchange(_state, state);
  const bool isNewlyRecognised =
      state == GestureState::Began || (state == GestureState::Ended && _previousState == GestureState::Possible);
  if (isNewlyRecognised && !IsPassive()) CancelRivals();
  StateChanged.Invoke(state, _previousState);
}

void Gesture::CancelRivals() {
  for (const Ref<Gesture>& rival : GesturesUnderFingers())
    if (rival && rival != this && !rival->IsPassive() && !IsFriendly(*rival)) rival->Cancel();
}

}  // namespace plom

#include "Gesture.h"

#include "TouchHandling.h"

namespace plom {

void Gesture::AllowSimultaneous(Gesture& other) {
  std::erase_if(_friendly, [](const Ref<Gesture>& friendly) { return !friendly; });
  if (!IsSimultaneousAllowed(other)) _friendly.emplace_back(&other);
}

bool Gesture::IsSimultaneousAllowed(const Gesture& other) const {
  const auto knows = [](const Gesture& one, const Gesture& another) {
    return std::any_of(one._friendly.begin(), one._friendly.end(),
                       [&](const Ref<Gesture>& known) { return known == &another; });
  };
  return knows(*this, other) || knows(other, *this) || IsSimultaneousByDefault(other) ||
         other.IsSimultaneousByDefault(*this);
}

bool Gesture::Holds(int finger) const {
  return std::any_of(_fingers.begin(), _fingers.end(),
                     [=](const PointerEvent& known) { return known.Finger == finger; });
}

void Gesture::Cancel() {
  _fingers.clear();
  if (CanContinue()) {
    const GestureState reached = _state;
    SetState(GestureState::Cancelled);
    _previousState = reached;  // also when a listener has cancelled it once more
    OnCancelled();
  }
  SetState(GestureState::Idle);
}

void Gesture::Take(const PointerEvent& finger) {
  if (!IsActiveAndEnabled()) return;
  if (!_fingers.empty() && CanContinue()) OnMoved();  // what the others did before it came
  _fingers.push_back(finger);
  if (_state == GestureState::Idle) SetState(GestureState::Possible);
}

void Gesture::Press(const PointerEvent& finger) {
  if (Holds(finger.Finger)) OnPressed(finger);
}

void Gesture::Move(const PointerEvent& finger) {
  for (PointerEvent& known : _fingers)
    if (known.Finger == finger.Finger) known = finger;
}

void Gesture::Release(const PointerEvent& finger, bool isCancelled) {
  if (!Holds(finger.Finger)) return;
  if (isCancelled) return Cancel();
  if (CanContinue()) OnMoved();
  if (std::erase_if(_fingers, [&](const PointerEvent& known) { return known.Finger == finger.Finger; }) == 0) return;
  OnReleased(finger);
  if (!_fingers.empty()) return;
  if (_state == GestureState::Possible) SetState(GestureState::Failed);
  if (IsRecognised()) SetState(GestureState::Ended);
  SetState(GestureState::Idle);
}

void Gesture::Tick() {
  if (_fingers.empty() || !CanContinue()) return;
  OnMoved();
  if (!_fingers.empty() && CanContinue()) OnTick();
}

void Gesture::SetState(GestureState state) {
  if (state == _state && state != GestureState::Changed) return;
  _previousState = std::exchange(_state, state);
  const bool isNewlyRecognised =
      state == GestureState::Began || (state == GestureState::Ended && _previousState == GestureState::Possible);
  if (isNewlyRecognised && !IsPassive()) CancelRivals();
  if (_state == state) StateChanged.Invoke(state, _previousState);  // unless who heard of a rival's end has ended it
}

void Gesture::CancelRivals() {
  for (const Ref<Gesture>& rival : GesturesBeside(*this))
    if (rival && !rival->IsPassive() && !IsSimultaneousAllowed(*rival)) rival->Cancel();
}

void Gesture::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& gesture = static_cast<Gesture&>(copy);
  gesture._friendly.clear();
  for (const Ref<Gesture>& friendly : _friendly) gesture._friendly.push_back(map.Find(friendly));
}

}  // namespace plom

#include "Scrollable.h"

#include "Clock.h"

namespace plom {

void Scrollable::OnCreated() {
  if (!ScrollableObject) ScrollableObject = &Object();
}

void Scrollable::ScrollToDirection(int direction) {
  if (IsStepping()) return;
  constexpr std::array<Vector3, 4> WAYS{{{0, 0, -1}, {-1, 0, 0}, {0, 0, 1}, {1, 0, 0}}};
  const bool isKnown = direction >= 0 && direction < static_cast<int>(WAYS.size());
  _start = ScrollableObject->LocalPosition();
  _target = _start +
            (isKnown ? Object().LocalRotation() * WAYS[static_cast<std::size_t>(direction)] : Vector3(0)) * ButtonSpeed;
  _progress = 0;
}

void Scrollable::OnEveryFrame() {
  if (!IsStepping()) return;
  _progress = std::min(1.0, _progress + CurrentClock().FrameDelta() / ButtonDuration);
  OnObjectScrollingEvent.Invoke(glm::mix(_start, _target, static_cast<float>(_progress)));
  if (!IsStepping()) OnScrollFinished.Invoke();
}

void Scrollable::Move(const Vector3& worldShift) {
  if (IsStepping() || !IsEnabled()) return;
  Vector3 shift = ScrollableObject->ToLocal(worldShift);
  shift.y = 0;
  OnObjectScrollingEvent.Invoke(ScrollableObject->LocalPosition() + shift * Speed);
}

void Scrollable::OnTouchCompleted() {
  if (!IsStepping() && IsEnabled()) OnScrollFinished.Invoke();
}

}  // namespace plom

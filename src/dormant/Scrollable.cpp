#include "Scrollable.h"

#include "Clock.h"

namespace plom {

void Scrollable::OnCreated() {
  if (!ScrollableObject) ScrollableObject = &Object();
}

void Scrollable::ScrollToDirection(int direction) {
  if (IsStepping()) return;
  constexpr std::array<Vector3, 4> DIRECTIONS{{{0, 0, -1}, {-1, 0, 0}, {0, 0, 1}, {1, 0, 0}}};
  const bool isValid = direction >= 0 && direction < static_cast<int>(DIRECTIONS.size());
  _stepStart = ScrollableObject->LocalPosition();
  _stepTarget =
      _stepStart +
      (isValid ? Object().LocalRotation() * DIRECTIONS[static_cast<std::size_t>(direction)] : Vector3(0)) * ButtonSpeed;
  _stepProgress = 0;
}

void Scrollable::OnEveryFrame() {
  if (!IsStepping()) return;
  _stepProgress = std::min(1.0, _stepProgress + CurrentClock().FrameDelta() / ButtonDuration);
  OnObjectScrollingEvent.Invoke(glm::mix(_stepStart, _stepTarget, static_cast<float>(_stepProgress)));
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

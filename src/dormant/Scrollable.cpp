/*
 * Turns button steps and drag movements into new local positions, which it passes to listeners. A
 * button step is spread over frames and has priority: while it runs, drags and further steps are
 * ignored.
 */
#include "Scrollable.h"

#include "Clock.h"

namespace plom {

void Scrollable::OnCreated() {
  if (!ScrollableObject) ScrollableObject = &Object();
}

void Scrollable::ScrollToDirection(int direction) {
  if (IsStepRunning()) return;
  constexpr std::array<Vector3, 4> DIRECTIONS{{{0, 0, -1}, {-1, 0, 0}, {0, 0, 1}, {1, 0, 0}}};
  const bool isDirectionValid = direction >= 0 && direction < static_cast<int>(DIRECTIONS.size());
  _stepStartPosition = ScrollableObject->LocalPosition();
  // An invalid direction gives a step of zero length, which still takes its full time and raises
  // OnScrollFinished.
  _stepTargetPosition =
      _stepStartPosition +
      (isDirectionValid ? Object().LocalRotation() * DIRECTIONS[static_cast<std::size_t>(direction)] : Vector3(0)) *
          ButtonSpeed;
  _stepProgress = 0;
}

void Scrollable::OnEveryFrame() {
  if (!IsStepRunning()) return;
  // Stops at exactly 1, so that the last event carries the target position. With 0.7 seconds, a
  // frame of 0.035 adds 0.05.
  _stepProgress = std::min(1.0, _stepProgress + CurrentClock().FrameDelta() / ButtonDuration);
  OnObjectScrollingEvent.Invoke(glm::mix(_stepStartPosition, _stepTargetPosition, static_cast<float>(_stepProgress)));
  if (!IsStepRunning()) OnScrollFinished.Invoke();
}

void Scrollable::Move(const Vector3& worldShift) {
  if (IsStepRunning() || !IsEnabled()) return;
  Vector3 localShift = ScrollableObject->ToLocal(worldShift);
  // Keeps the content at its height in local space.
  localShift.y = 0;
  OnObjectScrollingEvent.Invoke(ScrollableObject->LocalPosition() + localShift * Speed);
}

void Scrollable::OnTouchCompleted() {
  // During a step, OnEveryFrame() raises the event at the end instead.
  if (!IsStepRunning() && IsEnabled()) OnScrollFinished.Invoke();
}

}  // namespace plom

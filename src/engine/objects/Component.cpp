#include "Component.h"

#include "Clock.h"
#include "MainThread.h"
#include "World.h"

namespace plom {

void Component::CopyTo(Component& copy, const CopyMap&) const { copy._isEnabled = _isEnabled; }

void Component::SetEnabled(bool enabled) {
  if (_isEnabled == enabled) return;
  _isEnabled = enabled;
  if (!_object) return;
  _object->MarkSubtreeChanged();
  if (!_object->IsActive()) return;
  if (enabled)
    World::Current().Activate(this);
  else
    World::Current().Deactivate(this);
}

bool Component::IsActiveAndEnabled() const { return _isEnabled && _object && _object->IsActive(); }

void Component::NotifyBoundsChanged() const {
  if (_object) _object->NotifyBoundsChanged();
}

Component::RoutinesAndTimers& Component::GetRoutinesAndTimers() {
  if (!_routinesAndTimers) _routinesAndTimers = std::make_unique<RoutinesAndTimers>();
  return *_routinesAndTimers;
}

RoutineHandle Component::StartRoutine(Routine routine) {
  auto& routines = GetRoutinesAndTimers().Routines;
  if (routines.size() == routines.capacity()) {  // removes finished routines only when the list is full
    std::erase_if(routines, [](const RoutineHandle& handle) { return !handle.IsRunning(); });
    routines.reserve(2 * routines.size() + 4);
  }
  const bool canRoutineContinue = _object && _object->IsActive() && !_isDestroyed;
  return World::Current().Scheduler.Start(std::move(routine), _isDestroyed, canRoutineContinue ? &routines : nullptr);
}

void Component::StopAllRoutines() {
  if (!_routinesAndTimers) return;
  for (RoutineHandle& routine : std::exchange(_routinesAndTimers->Routines, {})) routine.Stop();
}

void Component::StartTimer(std::string name, double firstDelaySeconds, double periodSeconds,
                           std::function<void()> callback) {
  CancelTimer(name);
  if (_isDestroyed) return;
  const double dueAt = CurrentClock().FrameStartedAt() + std::max(0.0, firstDelaySeconds);  // NaN counts as 0
  auto timer = std::make_shared<Timer>(Timer{this, std::move(name), dueAt, periodSeconds, std::move(callback)});
  GetRoutinesAndTimers().Timers.push_back(timer);
  World::Current().StartTimer(std::move(timer));
}

void Component::StartTimer(std::string name, double delaySeconds, std::function<void()> callback) {
  StartTimer(std::move(name), delaySeconds, 0, std::move(callback));
}

void Component::CancelTimer(std::string_view name) {
  if (!_routinesAndTimers) return;
  auto& timers = _routinesAndTimers->Timers;
  const auto foundTimer = std::ranges::find_if(timers, [&](const auto& timer) { return timer->Name == name; });
  if (foundTimer == timers.end()) return;
  const auto timer = std::move(*foundTimer);
  timers.erase(foundTimer);
  timer->Cancel();
}

void Component::CancelAllTimers() {
  if (!_routinesAndTimers) return;
  for (const auto& timer : std::exchange(_routinesAndTimers->Timers, {})) timer->Cancel();
}

bool Component::IsTimerRunning(std::string_view name) const {
  return _routinesAndTimers &&
         std::ranges::any_of(_routinesAndTimers->Timers, [&](const auto& timer) { return timer->Name == name; });
}

void Component::Post(std::function<void()> action) {
  PostToMainThread([self = Ref<Component>(this), action = std::move(action)] {
    if (self) action();
  });
}

}  // namespace plom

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
  _object->SubtreeChanged();
  if (!_object->IsActive()) return;
  if (enabled)
    World::Current().Run(this);
  else
    World::Current().Rest(this);
}

bool Component::IsActiveAndEnabled() const { return _isEnabled && _object && _object->IsActive(); }

void Component::BoundsChanged() const {
  if (_object) _object->BoundsChanged();
}

RoutineHandle Component::StartRoutine(Routine routine) {
  if (_routines.size() == _routines.capacity()) {  // ended ones go now and then, so that thousands can be started
    std::erase_if(_routines, [](const RoutineHandle& handle) { return !handle.IsRunning(); });
    _routines.reserve(2 * _routines.size() + 4);
  }
  const bool mayGoOn = _object && _object->IsActive() && !_isDoomed;
  return World::Current().Routines.Start(std::move(routine), _isDoomed, mayGoOn ? &_routines : nullptr);
}

void Component::StopAllRoutines() {
  for (RoutineHandle& routine : std::exchange(_routines, {})) routine.Stop();
}

void Component::StartTimer(std::string name, double firstDelaySeconds, double periodSeconds,
                           std::function<void()> callback) {
  CancelTimer(name);
  if (_isDoomed) return;
  const double due = CurrentClock().FrameSeconds() + std::max(0.0, firstDelaySeconds);  // also when it is no number
  auto timer = std::make_shared<Timer>(Timer{this, std::move(name), due, periodSeconds, std::move(callback)});
  _timers.push_back(timer);
  World::Current().StartTimer(std::move(timer));
}

void Component::StartTimer(std::string name, double delaySeconds, std::function<void()> callback) {
  StartTimer(std::move(name), delaySeconds, 0, std::move(callback));
}

void Component::CancelTimer(std::string_view name) {
  const auto found =
      std::find_if(_timers.begin(), _timers.end(), [&](const auto& timer) { return timer->Name == name; });
  if (found == _timers.end()) return;
  const auto timer = std::move(*found);
  _timers.erase(found);
  timer->Cancel();
}

void Component::CancelAllTimers() {
  for (const auto& timer : std::exchange(_timers, {})) timer->Cancel();
}

bool Component::IsTimerRunning(std::string_view name) const {
  return std::any_of(_timers.begin(), _timers.end(), [&](const auto& timer) { return timer->Name == name; });
}

void Component::Post(std::function<void()> action) {
  PostToMainThread([self = Ref<Component>(this), action = std::move(action)] {
    if (self) action();
  });
}

}  // namespace plom

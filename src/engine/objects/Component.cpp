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

Component::Started& Component::WhatIsStarted() {
  if (!_started) _started = std::make_unique<Started>();
  return *_started;
}

RoutineHandle Component::StartRoutine(Routine routine) {
  auto& routines = WhatIsStarted().Routines;
  if (routines.size() == routines.capacity()) {  // ended ones go now and then, so that thousands can be started
    std::erase_if(routines, [](const RoutineHandle& handle) { return !handle.IsRunning(); });
    routines.reserve(2 * routines.size() + 4);
  }
  const bool mayGoOn = _object && _object->IsActive() && !_isDoomed;
  return World::Current().Routines.Start(std::move(routine), _isDoomed, mayGoOn ? &routines : nullptr);
}

void Component::StopAllRoutines() {
  if (!_started) return;
  for (RoutineHandle& routine : std::exchange(_started->Routines, {})) routine.Stop();
}

void Component::StartTimer(std::string name, double firstDelaySeconds, double periodSeconds,
                           std::function<void()> callback) {
  CancelTimer(name);
  if (_isDoomed) return;
  const double due = CurrentClock().FrameSeconds() + std::max(0.0, firstDelaySeconds);  // also when it is no number
  auto timer = std::make_shared<Timer>(Timer{this, std::move(name), due, periodSeconds, std::move(callback)});
  WhatIsStarted().Timers.push_back(timer);
  World::Current().StartTimer(std::move(timer));
}

void Component::StartTimer(std::string name, double delaySeconds, std::function<void()> callback) {
  StartTimer(std::move(name), delaySeconds, 0, std::move(callback));
}

void Component::CancelTimer(std::string_view name) {
  if (!_started) return;
  auto& timers = _started->Timers;
  const auto found = std::ranges::find_if(timers, [&](const auto& timer) { return timer->Name == name; });
  if (found == timers.end()) return;
  const auto timer = std::move(*found);
  timers.erase(found);
  timer->Cancel();
}

void Component::CancelAllTimers() {
  if (!_started) return;
  for (const auto& timer : std::exchange(_started->Timers, {})) timer->Cancel();
}

bool Component::IsTimerRunning(std::string_view name) const {
  return _started && std::ranges::any_of(_started->Timers, [&](const auto& timer) { return timer->Name == name; });
}

void Component::Post(std::function<void()> action) {
  PostToMainThread([self = Ref<Component>(this), action = std::move(action)] {
    if (self) action();
  });
}

}  // namespace plom

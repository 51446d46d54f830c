// What gives a scene object its behaviour. Its life is told in the hooks below, called in this order:
// the constructor, OnCreated, OnEnabled, OnFirstFrame, OnEveryFrame and OnEndOfFrame, OnDisabled, OnDestroyed.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "Event.h"
#include "Ref.h"
#include "Routine.h"

namespace plom {

class SceneObject;
class Engine;

// Stops or asks after a started routine. Copies mean the same routine; an empty one means none.
class RoutineHandle {
 public:
  bool IsRunning() const;
  void Stop();  // the running step finishes; whoever waits for it never resumes
  explicit operator bool() const { return !_started.expired(); }

 private:
  friend class RoutineScheduler;
  std::weak_ptr<struct StartedRoutine> _started;
};

class Component : public Referable, public Subscriber {
 public:
  // Synchronously inside the call that adds, instantiates or first activates; parents before children.
  virtual void OnCreated() {}
  virtual void OnEnabled() {}
  // Before the first update, never inside the creating call, only while enabled and active. Long work starts a routine.
  virtual void OnFirstFrame() {}
  virtual void OnEveryFrame() {}
  virtual void OnEndOfFrame() {}
  virtual void OnDisabled() {}
  virtual void OnDestroyed() {}

  virtual void OnPause(bool /*isPaused*/) {}
  virtual void OnFocus(bool /*hasFocus*/) {}
  virtual void OnQuit() {}

  // Hands this component's own fields on to the same component of a copied object; references into the copied subtree are
  // turned to the copy with map.Find(reference). Listeners, routines and timers stay behind.
  virtual void CopyTo(Component& copy, const class CopyMap& map) const;

  SceneObject& Object() const { return *_object; }

  // Ends its frame hooks while false, and nothing else.
  void SetEnabled(bool enabled);
  bool IsEnabled() const { return _enabled; }
  bool IsActiveAndEnabled() const;

  // The first step runs inside this call; on an inactive object that is all it does.
  RoutineHandle StartRoutine(Routine routine);
  void StopRoutine(RoutineHandle routine) { routine.Stop(); }
  void StopAllRoutines();

  // Calls back by name: once, or again and again. Starting a running timer restarts it.
  void StartTimer(std::string name, double firstDelaySeconds, double periodSeconds, std::function<void()> callback);
  void StartTimer(std::string name, double delaySeconds, std::function<void()> callback);
  void CancelTimer(std::string_view name);
  void CancelAllTimers();
  bool IsTimerRunning(std::string_view name) const;

 protected:
  Component() = default;
  ~Component() override = default;

 private:
  friend class SceneObject;
  friend class Engine;
  SceneObject* _object = nullptr;
  bool _enabled = true;
  bool _created = false;
  bool _firstFrameDone = false;
  std::uint8_t _frameHooks = 0;  // which of the frame hooks its type overrides
};

}  // namespace plom

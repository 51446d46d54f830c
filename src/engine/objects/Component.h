// What gives a scene object its behaviour. Its life is told in the hooks below, called in this order:
// the constructor, OnCreated, OnEnabled, OnFirstFrame, OnEveryFrame and OnEndOfFrame, OnDisabled, OnDestroyed.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "Event.h"
#include "Ref.h"
#include "Routine.h"

namespace plom {

class SceneObject;
class Engine;

// Stops or asks after a started routine; yield it to wait for its end. Copies mean the same routine; an empty one means
// none.
class RoutineHandle {
 public:
  bool IsRunning() const;
  void Stop();  // the running step finishes; whoever waits for it never resumes
  explicit operator bool() const { return !_started.expired(); }
  operator Routine() const;  // none once it has ended

 private:
  friend class RoutineScheduler;
  std::weak_ptr<StartedRoutine> _started;
};

class Component : public Referable, public Subscriber {
 public:
  // Synchronously inside the call that adds, instantiates or first activates; parents before children.
  virtual void OnCreated() {}  // after it, others may ask this one
  virtual void OnEnabled() {}
  // Before the first update, never inside the creating call, only while enabled and active. Long work starts a routine.
  virtual void OnFirstFrame() {}
  virtual void OnEveryFrame() {}
  virtual void OnEndOfFrame() {}
  virtual void OnDisabled() {}
  virtual void OnDestroyed() {}

  // The object was given a place: by hand, or by a new parent below which it keeps its place in the world. For the one
  // component that places its object by rules of its own.
  virtual void OnObjectPlaced() {}
  // The object has moved in the world or come to another layer, or one of its components has called BoundsChanged.
  virtual void OnBoundsChanged() {}

  virtual void OnPause(bool /*isPaused*/) {}
  virtual void OnFocus(bool /*hasFocus*/) {}
  virtual void OnQuit() {}

  // Hands this component's own fields on to the same component of a copied object; references into the copied subtree
  // are turned to the copy with map.Find(reference). Listeners, routines and timers stay behind.
  virtual void CopyTo(Component& copy, const class CopyMap& map) const;

  SceneObject& Object() const { return *_object; }

  // Ends its frame hooks while false, and nothing else.
  void SetEnabled(bool enabled);
  bool IsEnabled() const { return _isEnabled; }
  bool IsActiveAndEnabled() const;

  // The first step runs inside this call; on an inactive object that is all it does.
  RoutineHandle StartRoutine(Routine routine);
  void StopAllRoutines();

  // Calls back by name: once, or again and again. Starting a running timer restarts it.
  void StartTimer(std::string name, double firstDelaySeconds, double periodSeconds, std::function<void()> callback);
  void StartTimer(std::string name, double delaySeconds, std::function<void()> callback);
  void CancelTimer(std::string_view name);
  void CancelAllTimers();
  bool IsTimerRunning(std::string_view name) const;

  // Runs the action in the next frame, or later in this one, unless this component is destroyed before. Main thread
  // only.
  void Post(std::function<void()> action);

 protected:
  Component() = default;
  ~Component() override = default;

  // Tells the object's components that it has another shape.
  void BoundsChanged() const;

 private:
  friend class SceneObject;
  friend class World;
  friend class CopyMap;

  // How its type is made and which frame hooks it overrides.
  struct Type {
    std::size_t Number;    // counted from 0
    Component* (*Make)();  // none when it needs arguments
    bool HasEveryFrame;
    bool HasEndOfFrame;
    bool PlacesObject;
    bool WatchesBounds;
  };
  template <class T>
  static const Type* TypeOf() {
    using Hook = void (Component::*)();
    static const Type type{_typeCount++,
                           []() -> Component* (*)() {
                             if constexpr (std::is_default_constructible_v<T>)
                               return []() -> Component* { return new T; };
                             return nullptr;
                           }(),
                           !std::is_same_v<decltype(&T::OnEveryFrame), Hook>,
                           !std::is_same_v<decltype(&T::OnEndOfFrame), Hook>,
                           !std::is_same_v<decltype(&T::OnObjectPlaced), Hook>,
                           !std::is_same_v<decltype(&T::OnBoundsChanged), Hook>};
    return &type;
  }
  // What dynamic_cast finds. It looks at each pair of types once, for a component's type never changes.
  template <class T>
  T* As();

  struct Timer;
  inline static std::size_t _typeCount = 0;

  struct Started {
    std::vector<RoutineHandle> Routines;
    std::vector<std::shared_ptr<Timer>> Timers;
  };
  Started& WhatIsStarted();

  SceneObject* _object = nullptr;
  const Type* _type = nullptr;
  std::uint64_t _creation = 0;        // when OnCreated ran, counted from 1
  std::unique_ptr<Started> _started;  // none before the first, as most never start anything
  bool _isEnabled = true;             // its own flag
  bool _isRunning = false;            // OnEnabled has run and OnDisabled has not
  bool _hadFirstFrame = false;
  bool _isDoomed = false;
  bool _hasEnded = false;
  bool _isInEveryFrame = false, _isInEndOfFrame = false;  // in the world's lists
};

template <class T>
T* Component::As() {
  constexpr std::ptrdiff_t UNKNOWN = PTRDIFF_MIN, IS_NONE = PTRDIFF_MAX;
  // From the component to its T, by the number of its type; never freed, as objects may be searched until the very end.
  static auto& offsets = *new std::vector<std::ptrdiff_t>;
  if (offsets.size() <= _type->Number) offsets.resize(_typeCount, UNKNOWN);
  std::ptrdiff_t& offset = offsets[_type->Number];
  char* const start = reinterpret_cast<char*>(this);
  if (offset == UNKNOWN) {
    T* const found = dynamic_cast<T*>(this);
    offset = found ? reinterpret_cast<const volatile char*>(found) - start : IS_NONE;
  }
  return offset == IS_NONE ? nullptr : reinterpret_cast<T*>(start + offset);
}

// The one component of its type on an active object; found on first use. std::logic_error when the scene has none.
template <class T>
T& SingletonOf();

}  // namespace plom

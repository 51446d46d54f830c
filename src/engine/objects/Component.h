// Base class of components, which give a scene object its behaviour. The hooks are called in this order: OnCreated,
// OnEnabled, OnFirstFrame, OnEveryFrame and OnEndOfFrame, OnDisabled, OnDestroyed.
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

// A handle to a started routine. Another routine can yield it to wait for the end of the started one. Copies refer to
// the same routine.
class RoutineHandle {
 public:
  bool IsRunning() const;
  void Stop();  // a running step is completed; routines that wait for this one never resume
  explicit operator bool() const { return !_startedRoutine.expired(); }
  operator Routine() const;  // empty after its end

 private:
  friend class RoutineScheduler;
  std::weak_ptr<StartedRoutine> _startedRoutine;
};

class Component : public Referable, public Subscriber {
 public:
  // OnCreated and OnEnabled run inside the call that adds the component. If the object is inactive, they run inside the
  // call that activates it. OnCreated is called only once. The hooks of parents run before those of children.
  virtual void OnCreated() {}  // afterwards, other components may use this one
  virtual void OnEnabled() {}
  // Called once, before the first OnEveryFrame, when the component is enabled and its object active. Never inside the
  // call that creates the component. Long work belongs in a routine.
  virtual void OnFirstFrame() {}
  virtual void OnEveryFrame() {}
  virtual void OnEndOfFrame() {}
  virtual void OnDisabled() {}
  virtual void OnDestroyed() {}

  // Called when code sets the object's position, and when the object gets a new parent but keeps its world placement.
  // Only one component of an object can have this hook: the one that controls the position, such as RectTransform.
  virtual void OnObjectPlaced() {}
  // Called when the object has been moved, rotated, scaled or put on another layer, and when one of its components has
  // called BoundsChanged().
  virtual void OnBoundsChanged() {}

  virtual void OnPause(bool /*isPaused*/) {}
  virtual void OnFocus(bool /*hasFocus*/) {}
  virtual void OnQuit() {}

  // Copies this component's fields to its copy on another object. Pass each reference through map.Find(): if its target
  // was also copied, this returns the target's copy. Listeners, routines and timers are not copied.
  virtual void CopyTo(Component& copy, const class CopyMap& map) const;

  SceneObject& Object() const { return *_object; }

  // A disabled component gets no frame hooks. Its routines, timers and listeners continue.
  void SetEnabled(bool enabled);
  bool IsEnabled() const { return _isEnabled; }
  bool IsActiveAndEnabled() const;

  // Starts a routine and runs its first step inside this call. On an inactive object, the routine ends after that step.
  RoutineHandle StartRoutine(Routine routine);
  void StopAllRoutines();

  // Calls the callback once, or periodically. A new timer replaces a running one with the same name.
  void StartTimer(std::string name, double firstDelaySeconds, double periodSeconds, std::function<void()> callback);
  void StartTimer(std::string name, double delaySeconds, std::function<void()> callback);
  void CancelTimer(std::string_view name);
  void CancelAllTimers();
  bool IsTimerRunning(std::string_view name) const;

  // Runs the action in this frame or in the next, unless this component is destroyed first. Only for the main thread.
  void Post(std::function<void()> action);

 protected:
  Component() = default;
  ~Component() override = default;

  // Calls OnBoundsChanged() of all components of the object. Call it when this component has changed the shape.
  void BoundsChanged() const;

 private:
  friend class SceneObject;
  friend class World;
  friend class CopyMap;

  // A component type: how to create a component, and which hooks it overrides.
  struct Type {
    std::size_t Index;       // counted from 0
    Component* (*Create)();  // null if the constructor needs arguments
    bool HasEveryFrame;
    bool HasEndOfFrame;
    bool HasObjectPlaced;
    bool HasBoundsChanged;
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
  // Returns the same as dynamic_cast<T*>(this), but faster: the result is cached for each pair of types.
  template <class T>
  T* As();

  struct Timer;
  inline static std::size_t _typeCount = 0;

  struct RoutinesAndTimers {
    std::vector<RoutineHandle> Routines;
    std::vector<std::shared_ptr<Timer>> Timers;
  };
  RoutinesAndTimers& GetRoutinesAndTimers();

  SceneObject* _object = nullptr;
  const Type* _type = nullptr;
  std::uint64_t _creationOrder = 0;  // position in the order of all OnCreated calls, from 1; 0 before that call
  std::unique_ptr<RoutinesAndTimers> _routinesAndTimers;  // null until needed, as most components never start any
  bool _isEnabled = true;                                 // as set by SetEnabled()
  bool _isActivated = false;                              // OnEnabled was called, and OnDisabled was not called since
  bool _hadFirstFrame = false;
  bool _isDestroyed = false;
  bool _isTornDown = false;
  bool _isInEveryFrame = false, _isInEndOfFrame = false;  // listed in World's HookLists
};

template <class T>
T* Component::As() {
  constexpr std::ptrdiff_t NOT_CHECKED = PTRDIFF_MIN, NOT_FOUND = PTRDIFF_MAX;
  // Offset from a component to its base class T, by the index of the component's type. Never freed, as objects may be
  // searched until the process ends.
  static auto& offsets = *new std::vector<std::ptrdiff_t>;
  if (offsets.size() <= _type->Index) offsets.resize(_typeCount, NOT_CHECKED);
  std::ptrdiff_t& offset = offsets[_type->Index];
  char* const start = reinterpret_cast<char*>(this);
  if (offset == NOT_CHECKED) {
    T* const found = dynamic_cast<T*>(this);
    offset = found ? reinterpret_cast<const volatile char*>(found) - start : NOT_FOUND;
  }
  return offset == NOT_FOUND ? nullptr : reinterpret_cast<T*>(start + offset);
}

// Returns the only component of this type on an active object, which is cached. Throws std::logic_error if there is
// none.
template <class T>
T& SingletonOf();

}  // namespace plom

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

// A handle to a started routine. Copies refer to the same routine. To wait until this routine has ended, another
// routine yields the handle.
class RoutineHandle {
 public:
  bool IsRunning() const;
  void Stop();  // a running step is completed; routines that wait for this routine are stopped, too
  explicit operator bool() const { return !_startedRoutine.expired(); }
  operator Routine() const;  // an empty Routine if the started routine has ended

 private:
  friend class RoutineScheduler;
  std::weak_ptr<StartedRoutine> _startedRoutine;
};

class Component : public Referable, public Subscriber {
 public:
  // OnCreated and OnEnabled run inside the call that adds the component. If the object is inactive, they run inside the
  // call that activates it. OnCreated is called once, also on a disabled component. OnEnabled is called each time the
  // component becomes active and enabled. Parents get both calls before their children.
  virtual void OnCreated() {}  // the place to prepare everything that other components use
  virtual void OnEnabled() {}
  // The frame loop calls OnFirstFrame once, before the first OnEveryFrame, as soon as the component is enabled and its
  // object is active. Long work belongs in a routine.
  virtual void OnFirstFrame() {}
  virtual void OnEveryFrame() {}
  virtual void OnEndOfFrame() {}
  virtual void OnDisabled() {}
  virtual void OnDestroyed() {}

  // Called by SetPosition() and SetLocalPosition(), and when the object gets a new parent but keeps its world
  // placement. Also called when the component is added to an object whose local x or y is not 0. Only one component of
  // an object can have this hook: the one that controls the position, such as RectTransform.
  virtual void OnObjectPlaced() {}
  // Called when the object or a parent has been moved, rotated or scaled, when the object has been put on another
  // layer, and when one of its components has called NotifyBoundsChanged(). Several changes of a parent may cause only
  // one call. Below a movable root, changes of this root and of its parents cause no call: see SetAsMovableRoot().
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

  // Starts a routine and runs its first step inside this call. On an inactive object, the routine ends after this step.
  RoutineHandle StartRoutine(Routine routine);
  void StopAllRoutines();

  // Calls the callback after the delay, and then periodically if a period is given. A new timer replaces a running
  // timer of this component with the same name.
  void StartTimer(std::string name, double firstDelaySeconds, double periodSeconds, std::function<void()> callback);
  void StartTimer(std::string name, double delaySeconds, std::function<void()> callback);
  void CancelTimer(std::string_view name);
  void CancelAllTimers();
  bool IsTimerRunning(std::string_view name) const;

  // Runs the action in this frame or in the next, unless this component is destroyed first. Call Post() only on the
  // main thread.
  void Post(std::function<void()> action);

 protected:
  Component() = default;
  ~Component() override = default;

  // Calls OnBoundsChanged() of all components of the object. Components call this function after a change of their
  // shape.
  void NotifyBoundsChanged() const;

 private:
  friend class SceneObject;
  friend class World;
  friend class CopyMap;

  // A component type: how to create a component, and which hooks it overrides.
  struct Type {
    std::size_t TypeIndex;   // number of the type, from 0
    Component* (*Create)();  // null if the constructor needs arguments
    bool HasEveryFrameHook;
    bool HasEndOfFrameHook;
    bool HasObjectPlacedHook;
    bool HasBoundsChangedHook;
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
  std::uint64_t _creationNumber = 0;                      // numbers all OnCreated calls, from 1; 0 before OnCreated
  std::unique_ptr<RoutinesAndTimers> _routinesAndTimers;  // null until needed, as most components never start any
  bool _isEnabled = true;                                 // as set by SetEnabled()
  bool _isActivated = false;                              // OnEnabled was called, and OnDisabled was not called since
  bool _hadFirstFrame = false;
  bool _isDestroyed = false;
  bool _isTornDown = false;
  bool _isInEveryFrameList = false, _isInEndOfFrameList = false;  // the lists are in World
};

template <class T>
T* Component::As() {
  constexpr std::ptrdiff_t NOT_CHECKED = PTRDIFF_MIN, NOT_FOUND = PTRDIFF_MAX;
  // For each component type, by its index: the offset in bytes from the component to its base class T. Never freed,
  // because objects may still be searched while static variables are destroyed.
  static auto& baseClassOffsets = *new std::vector<std::ptrdiff_t>;
  if (baseClassOffsets.size() <= _type->TypeIndex) baseClassOffsets.resize(_typeCount, NOT_CHECKED);
  std::ptrdiff_t& baseClassOffset = baseClassOffsets[_type->TypeIndex];
  char* const componentAddress = reinterpret_cast<char*>(this);
  if (baseClassOffset == NOT_CHECKED) {
    T* const castComponent = dynamic_cast<T*>(this);
    baseClassOffset =
        castComponent ? reinterpret_cast<const volatile char*>(castComponent) - componentAddress : NOT_FOUND;
  }
  return baseClassOffset == NOT_FOUND ? nullptr : reinterpret_cast<T*>(componentAddress + baseClassOffset);
}

// Returns the first component of this type on an active object, and caches it until it is destroyed. Throws
// std::logic_error if there is no such component.
template <class T>
T& SingletonOf();

}  // namespace plom

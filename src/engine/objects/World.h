// The engine's data about the scene: its objects, and the components whose hooks are to be called. Only for this
// folder.
#pragma once

#include <functional>
#include <memory>
#include <queue>
#include <string>
#include <vector>

#include "RoutineScheduler.h"
#include "SceneObject.h"

namespace plom {

struct Component::Timer {
  Component* OwningComponent;
  std::string Name;
  double DueAt;
  double PeriodSeconds;
  std::function<void()> Callback;
  bool IsCancelled = false;

  void Cancel() {
    IsCancelled = true;
    Callback = nullptr;  // frees the callback's captures now, not at the due time
  }
};

class World {
 public:
  static World& Current();
  World();
  ~World();

  // Objects of the scene: how they are created, and how they get a parent.
  std::vector<SceneObject*> Roots;
  SceneObject* CreateObject(std::string name, bool isBeingBuilt = false);
  void FinishBuilding(SceneObject* object);  // activates an object that was created with isBeingBuilt
  void AddToParent(SceneObject* object, SceneObject* parent);
  void RemoveFromParent(SceneObject* object);

  // Activates or deactivates the object and everything below it, if a change of its parent, _isActive or _isBeingBuilt
  // makes this necessary.
  void UpdateActiveState(SceneObject* object);
  void Activate(Component* component);    // calls OnCreated the first time, then OnEnabled if the component is enabled
  void Deactivate(Component* component);  // calls OnDisabled if the component was active and enabled

  // Destruction: MarkDestroyed makes the handles empty, TearDown calls the hooks. The memory is freed at the end of the
  // frame.
  void MarkDestroyed(SceneObject* object);
  void MarkDestroyed(Component* component);
  void TearDown(SceneObject* object);
  void TearDown(Component* component);
  void DestroyLater(SceneObject* object) { _objectsToDestroy.push_back(object); }
  void DestroyLater(Component* component) { _componentsToDestroy.push_back(component); }

  void StartTimer(std::shared_ptr<Component::Timer> timer);
  RoutineScheduler Scheduler;

  // The phases of a frame, see Engine::RunFrame().
  void RunFirstFrameHooks();
  void RunEveryFrameHooks() { _everyFrameHooks.Run(); }
  void RunEndOfFrameHooks() { _endOfFrameHooks.Run(); }
  void RunTimers(double nowSeconds);
  void RunPendingDestructions();
  // Visits all components of active objects, also disabled components.
  void ForEachActiveComponent(const std::function<void(Component&)>& visit);

 private:
  // All active components with a certain frame hook. Deactivated components stay in the list until the end of the
  // frame, as they may be activated again.
  struct HookList {
    void (Component::*Hook)();
    bool Component::*IsInList;
    std::vector<Component*> Components;
    bool HasDeactivatedComponents = false;

    void Add(Component* component);
    void Run();
    void RemoveDeactivatedComponents();
  };
  struct QueuedTimer {
    double DueAt;
    std::uint64_t QueueNumber;
    std::shared_ptr<Component::Timer> Timer;
    bool operator>(const QueuedTimer& other) const {
      return DueAt != other.DueAt ? DueAt > other.DueAt : QueueNumber > other.QueueNumber;
    }
  };

  static void SetNextDueTime(Component::Timer& timer, double nowSeconds);
  void FreeDestroyedMemory();

  std::vector<Component*> _componentsAwaitingFirstFrame;  // may contain inactive components and duplicates
  HookList _everyFrameHooks{&Component::OnEveryFrame, &Component::_isInEveryFrameList};
  HookList _endOfFrameHooks{&Component::OnEndOfFrame, &Component::_isInEndOfFrameList};
  std::priority_queue<QueuedTimer, std::vector<QueuedTimer>, std::greater<>> _timerQueue;
  std::uint64_t _nextQueueNumber = 0;
  std::uint64_t _createdComponentCount = 0;
  std::vector<SceneObject*> _objectsToDestroy;
  std::vector<Component*> _componentsToDestroy;
  std::vector<SceneObject*> _objectsToFree;
  std::vector<Component*> _componentsToFree;
  bool _isShuttingDown = false;  // true while the destructor runs
};

}  // namespace plom

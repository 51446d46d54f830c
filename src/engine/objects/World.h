// What the engine keeps about the running scene: its objects, and who is called when. Only this folder uses it.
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
  Component* Owner;
  std::string Name;
  double Due;
  double Period;
  std::function<void()> Callback;
  bool IsCancelled = false;

  void Cancel() {
    IsCancelled = true;
    Callback = nullptr;  // what it holds is not kept until the due time
  }
};

class World {
 public:
  static World& Current();
  World();
  ~World();

  // Objects.
  std::vector<SceneObject*> Roots;
  SceneObject* Make(std::string name, bool isBeingBuilt = false);
  void Finish(SceneObject* object);  // one that was being built: its tree stands
  void Place(SceneObject* object, SceneObject* parent);
  void Remove(SceneObject* object);

  // Whether an object takes part in the scene, after its own flag or one above it has changed.
  void UpdateActivity(SceneObject* object);
  void Run(Component* component);   // created on first use, then enabled
  void Rest(Component* component);  // disabled

  // The end of objects and components. MarkDestroyed ends the handles, End runs the hooks; memory is freed between
  // frames.
  void MarkDestroyed(SceneObject* object);
  void MarkDestroyed(Component* component);
  void End(SceneObject* object);
  void End(Component* component);
  void DestroyLater(SceneObject* object) { _doomedObjects.push_back(object); }
  void DestroyLater(Component* component) { _doomedComponents.push_back(component); }

  void StartTimer(std::shared_ptr<Component::Timer> timer);
  RoutineScheduler Routines;

  // The phases of a frame.
  void RunFirstFrameHooks();
  void RunEveryFrameHooks() { _everyFrame.Run(); }
  void RunEndOfFrameHooks() { _endOfFrame.Run(); }
  void RunTimers(double nowSeconds);
  void DestroyPending();
  void Visit(const std::function<void(Component&)>& visit);

 private:
  // Who has a frame hook. Those who rest keep their places until the frame ends, in case they come back.
  struct HookList {
    void (Component::*Hook)();
    bool Component::*IsIn;
    std::vector<Component*> Components;
    bool HasResting = false;

    void Enter(Component* component);
    void Run();
    void DropResting();
  };
  struct DueTimer {
    double Due;
    std::uint64_t Order;
    std::shared_ptr<Component::Timer> Timer;
    bool operator>(const DueTimer& other) const { return Due != other.Due ? Due > other.Due : Order > other.Order; }
  };

  static void SetNextDue(Component::Timer& timer, double nowSeconds);
  void FreeGraveyard();

  std::vector<Component*> _firstFrame;  // who has yet to have it; some may have left or stand here twice
  HookList _everyFrame{&Component::OnEveryFrame, &Component::_isInEveryFrame};
  HookList _endOfFrame{&Component::OnEndOfFrame, &Component::_isInEndOfFrame};
  std::priority_queue<DueTimer, std::vector<DueTimer>, std::greater<>> _timers;
  std::uint64_t _timerOrder = 0;
  std::uint64_t _creations = 0;
  std::vector<SceneObject*> _doomedObjects;
  std::vector<Component*> _doomedComponents;
  std::vector<SceneObject*> _deadObjects;
  std::vector<Component*> _deadComponents;
  bool _isEnding = false;  // with everything
};

}  // namespace plom

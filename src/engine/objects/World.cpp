#include "World.h"

#include <unordered_set>

#include "Clock.h"
#include "EngineLog.h"

namespace plom {
namespace {

World* currentWorld = nullptr;

// Calls a function and logs its exceptions, so that a failing hook does not stop the others.
template <class Call>
void CallAndLogExceptions(Call&& call) {
  try {
    call();
  } catch (...) {
    WriteException(std::current_exception());
  }
}

// Runs a hook and logs its exceptions. Ignores MissingReference if isDestroyed is true when the hook throws, because
// the objects that the hook uses are often destroyed, too.
template <class Call>
void RunHook(const bool& isDestroyed, Call&& call) {
  CallAndLogExceptions([&] {
    try {
      call();
    } catch (const MissingReference&) {
      if (!isDestroyed) throw;
    }
  });
}

}  // namespace

World::World() {
  if (currentWorld) throw std::logic_error("There is an engine already.");
  currentWorld = this;
}

World::~World() {
  _isShuttingDown = true;
  while (!Roots.empty()) {
    SceneObject* lastRoot = Roots.back();
    MarkDestroyed(lastRoot);
    TearDown(lastRoot);
    RemoveFromParent(lastRoot);
  }
  FreeDestroyedMemory();
  currentWorld = nullptr;
}

World& World::Current() {
  if (!currentWorld) throw std::logic_error("There is no engine: make one before the first scene object.");
  return *currentWorld;
}

SceneObject* World::CreateObject(std::string name, bool isBeingBuilt) {
  auto* object = new SceneObject(std::move(name));
  object->_isBeingBuilt = isBeingBuilt;
  return object;
}

void World::FinishBuilding(SceneObject* object) {
  object->_isBeingBuilt = false;
  UpdateActiveState(object);
}

void World::AddToParent(SceneObject* object, SceneObject* parent) {
  object->_parent = parent;
  (parent ? parent->_children : Roots).push_back(object);
  object->MarkPlacementChanged();
  object->MarkSubtreeChanged();
}

void World::RemoveFromParent(SceneObject* object) {
  object->MarkSubtreeChanged();
  auto& siblings = object->_parent ? object->_parent->_children : Roots;
  const auto found = std::find(siblings.rbegin(), siblings.rend(), object);  // the object is usually near the end
  if (found != siblings.rend()) siblings.erase(std::next(found).base());
}

void World::UpdateActiveState(SceneObject* object) {
  const bool shouldBeActive =
      object->_isActive && !object->_isBeingBuilt && (!object->_parent || object->_parent->_isActiveInScene);
  if (shouldBeActive == object->_isActiveInScene) return;
  object->_isActiveInScene = shouldBeActive;
  object->MarkSubtreeChanged();
  // The loops use copies of the lists, because hooks may add, move, destroy and deactivate objects. The copies need not
  // contain new components and children, because adding them also activates them. Pointers to destroyed ones are safe,
  // because the memory is freed only at the end of the frame.
  for (Component* component : std::vector(object->_components)) {
    if (object->_isActiveInScene != shouldBeActive) return;
    if (component->_isTornDown) continue;
    if (shouldBeActive) {
      Activate(component);
    } else {
      Deactivate(component);
      component->StopAllRoutines();
    }
  }
  for (SceneObject* child : std::vector(object->_children)) {
    if (object->_isActiveInScene != shouldBeActive) return;
    if (child->_parent == object && !child->_isTornDown) UpdateActiveState(child);
  }
}

void World::Activate(Component* component) {
  if (component->_isDestroyed) return;
  if (!component->_creationNumber) {
    component->_creationNumber = ++_createdComponentCount;
    CallAndLogExceptions([&] { component->OnCreated(); });
  }
  const bool isActiveAndEnabled = component->_isEnabled && component->_object->_isActiveInScene;
  if (component->_isActivated || component->_isDestroyed || !isActiveAndEnabled) return;
  component->_isActivated = true;
  if (!component->_hadFirstFrame) _componentsAwaitingFirstFrame.push_back(component);
  if (component->_type->HasEveryFrameHook) _everyFrameHooks.Add(component);
  if (component->_type->HasEndOfFrameHook) _endOfFrameHooks.Add(component);
  CallAndLogExceptions([&] { component->OnEnabled(); });
}

void World::Deactivate(Component* component) {
  if (!component->_isActivated) return;
  component->_isActivated = false;
  _everyFrameHooks.HasDeactivatedComponents |= component->_isInEveryFrameList;
  _endOfFrameHooks.HasDeactivatedComponents |= component->_isInEndOfFrameList;
  RunHook(_isShuttingDown, [&] { component->OnDisabled(); });
}

void World::MarkDestroyed(Component* component) {
  component->_isDestroyed = true;
  component->InvalidateReferences();
  component->EndSubscriptions();
}

void World::MarkDestroyed(SceneObject* object) {
  object->_isDestroyed = true;
  object->InvalidateReferences();
  for (Component* component : object->_components) MarkDestroyed(component);
  for (SceneObject* child : object->_children) MarkDestroyed(child);
}

void World::TearDown(Component* component) {
  if (std::exchange(component->_isTornDown, true)) return;
  MarkDestroyed(component);  // needed if the component was added after its object had been marked
  auto& components = component->_object->_components;
  components.erase(std::remove(components.begin(), components.end(), component), components.end());
  if (component->_object->_placementListener == component) component->_object->_placementListener = nullptr;
  component->_object->MarkSubtreeChanged();
  Deactivate(component);
  component->StopAllRoutines();
  component->CancelAllTimers();
  if (component->_creationNumber) RunHook(_isShuttingDown, [&] { component->OnDestroyed(); });
  _componentsToFree.push_back(component);
}

void World::TearDown(SceneObject* object) {
  if (std::exchange(object->_isTornDown, true)) return;
  object->_isDestroyed = true;
  object->InvalidateReferences();
  while (!object->_children.empty() || !object->_components.empty()) {  // the hooks may add components and children
    if (object->_children.empty()) {
      TearDown(object->_components.back());
      continue;
    }
    SceneObject* lastChild = object->_children.back();
    TearDown(lastChild);
    RemoveFromParent(lastChild);
  }
  _objectsToFree.push_back(object);
}

void World::FreeDestroyedMemory() {
  _everyFrameHooks.RemoveDeactivatedComponents();
  _endOfFrameHooks.RemoveDeactivatedComponents();
  std::erase_if(_componentsAwaitingFirstFrame, [](const Component* component) { return component->_isTornDown; });
  // Frees the components before the objects, because components point to their objects.
  const auto componentsToFree = std::exchange(_componentsToFree, {});
  const auto objectsToFree = std::exchange(_objectsToFree, {});
  for (Component* component : componentsToFree) delete component;
  for (SceneObject* object : objectsToFree) delete object;
}

void World::RunPendingDestructions() {
  std::unordered_set<SceneObject*> parentsToUpdate;  // parents of destroyed objects
  // Hooks may call Destroy(), so there may be more components and objects to destroy while the loop runs.
  std::size_t tornDownComponentCount = 0, tornDownObjectCount = 0;
  while (tornDownComponentCount < _componentsToDestroy.size() || tornDownObjectCount < _objectsToDestroy.size()) {
    if (tornDownComponentCount < _componentsToDestroy.size()) {
      TearDown(_componentsToDestroy[tornDownComponentCount++]);
      continue;
    }
    SceneObject* object = _objectsToDestroy[tornDownObjectCount++];
    TearDown(object);
    parentsToUpdate.insert(object->_parent);
  }
  // Removes all destroyed objects of a parent from its list together, because this is faster.
  for (SceneObject* parent : parentsToUpdate) {
    std::erase_if(parent ? parent->_children : Roots, [](const SceneObject* child) { return child->_isTornDown; });
    if (parent) parent->MarkSubtreeChanged();
  }
  _componentsToDestroy.clear();
  _objectsToDestroy.clear();
  FreeDestroyedMemory();
}

void World::StartTimer(std::shared_ptr<Component::Timer> timer) {
  const double dueAt = timer->DueAt;
  _timerQueue.push({dueAt, _nextQueueNumber++, std::move(timer)});
}

// Sets the next due time of a periodic timer. If the timer is up to MAX_CATCH_UP_SECONDS late, the next frames make up
// for the missed calls. If it is later, the missed calls are skipped.
void World::SetNextDueTime(Component::Timer& timer, double nowSeconds) {
  constexpr double MAX_CATCH_UP_SECONDS = 0.5;
  timer.DueAt += timer.PeriodSeconds;
  const double lateSeconds = nowSeconds - timer.DueAt;
  if (lateSeconds > MAX_CATCH_UP_SECONDS)
    timer.DueAt += timer.PeriodSeconds * (std::floor(lateSeconds / timer.PeriodSeconds) + 1);
}

void World::RunTimers(double nowSeconds) {
  std::vector<QueuedTimer> dueTimers;
  while (!_timerQueue.empty() && _timerQueue.top().DueAt <= nowSeconds) {
    dueTimers.push_back(_timerQueue.top());
    _timerQueue.pop();
  }
  for (const auto& [dueAt, queueNumber, timer] : dueTimers) {
    if (timer->IsCancelled || timer->OwningComponent->_isDestroyed) continue;
    const auto callback = std::exchange(timer->Callback, nullptr);  // the callback may cancel or restart this timer
    const bool isPeriodic = timer->PeriodSeconds > 0;
    if (isPeriodic)
      SetNextDueTime(*timer, nowSeconds);
    else
      timer->OwningComponent->CancelTimer(timer->Name);
    CallAndLogExceptions(callback);
    if (!isPeriodic || timer->IsCancelled) continue;
    timer->Callback = callback;
    StartTimer(timer);
  }
}

void World::RunFirstFrameHooks() {
  while (!_componentsAwaitingFirstFrame.empty()) {  // the hooks may add new components
    auto components = std::exchange(_componentsAwaitingFirstFrame, {});
    std::sort(components.begin(), components.end(),
              [](auto* a, auto* b) { return a->_creationNumber < b->_creationNumber; });
    for (Component* component : components) {
      if (!component->_isActivated || component->_hadFirstFrame) continue;
      component->_hadFirstFrame = true;
      RunHook(component->_isDestroyed, [&] { component->OnFirstFrame(); });
    }
  }
}

void World::HookList::Add(Component* component) {
  if (!std::exchange(component->*IsInList, true)) Components.push_back(component);
}

void World::HookList::Run() {
  // Components that hooks add during the loop are not called yet: their OnFirstFrame comes first.
  const std::size_t initialComponentCount = Components.size();
  for (std::size_t i = 0; i < initialComponentCount; ++i) {
    Component* component = Components[i];
    if (!component->_isActivated || !component->_hadFirstFrame) continue;
    RunHook(component->_isDestroyed, [&] { (component->*Hook)(); });
  }
}

void World::HookList::RemoveDeactivatedComponents() {
  if (!std::exchange(HasDeactivatedComponents, false)) return;
  std::erase_if(Components, [this](Component* component) {
    if (!component->_isActivated) component->*IsInList = false;
    return !component->_isActivated;
  });
}

void World::ForEachActiveComponent(const std::function<void(Component&)>& visit) {
  std::vector<Ref<Component>> components;
  const std::function<void(const SceneObject&)> collectComponents = [&](const SceneObject& object) {
    if (!object._isActiveInScene) return;
    for (Component* component : object._components) components.emplace_back(component);
    for (const SceneObject* child : object._children) collectComponents(*child);
  };
  for (const SceneObject* root : Roots) collectComponents(*root);
  for (const auto& component : components)
    if (component) CallAndLogExceptions([&] { visit(*component); });
}

}  // namespace plom

#include "World.h"

#include <unordered_set>

#include "Clock.h"
#include "EngineLog.h"

namespace plom {
namespace {

World* current = nullptr;

// Logs exceptions, so that a failing hook does not stop the others.
template <class Call>
void LogExceptions(Call&& call) {
  try {
    call();
  } catch (...) {
    WriteException(std::current_exception());
  }
}

// Runs a hook and logs its exceptions. Ignores MissingReference in destroyed components: their targets are often gone.
template <class Call>
void RunHook(const bool& isDestroyed, Call&& call) {
  LogExceptions([&] {
    try {
      call();
    } catch (const MissingReference&) {
      if (!isDestroyed) throw;
    }
  });
}

}  // namespace

World::World() {
  if (current) throw std::logic_error("There is an engine already.");
  current = this;
}

World::~World() {
  _isShuttingDown = true;
  while (!Roots.empty()) {
    SceneObject* last = Roots.back();
    MarkDestroyed(last);
    TearDown(last);
    RemoveFromParent(last);
  }
  FreeDestroyed();
  current = nullptr;
}

World& World::Current() {
  if (!current) throw std::logic_error("There is no engine: make one before the first scene object.");
  return *current;
}

SceneObject* World::CreateObject(std::string name, bool isBeingBuilt) {
  auto* object = new SceneObject(std::move(name));
  object->_isBeingBuilt = isBeingBuilt;
  return object;
}

void World::FinishBuilding(SceneObject* object) {
  object->_isBeingBuilt = false;
  UpdateActivity(object);
}

void World::AddToParent(SceneObject* object, SceneObject* parent) {
  object->_parent = parent;
  (parent ? parent->_children : Roots).push_back(object);
  object->PlacementChanged();
  object->SubtreeChanged();
}

void World::RemoveFromParent(SceneObject* object) {
  object->SubtreeChanged();
  auto& siblings = object->_parent ? object->_parent->_children : Roots;
  const auto found = std::find(siblings.rbegin(), siblings.rend(), object);  // usually near the end
  if (found != siblings.rend()) siblings.erase(std::next(found).base());
}

void World::UpdateActivity(SceneObject* object) {
  const bool isActive =
      object->_isActive && !object->_isBeingBuilt && (!object->_parent || object->_parent->_isActiveInScene);
  if (isActive == object->_isActiveInScene) return;
  object->_isActiveInScene = isActive;
  object->SubtreeChanged();
  // Hooks may add, move, destroy and deactivate objects, so the loops use copies of the lists. Added parts are
  // activated when they are added. Destroyed ones keep their memory until the end of the frame.
  for (Component* component : std::vector(object->_components)) {
    if (object->_isActiveInScene != isActive) return;
    if (component->_isTornDown) continue;
    if (isActive) {
      Activate(component);
    } else {
      Deactivate(component);
      component->StopAllRoutines();
    }
  }
  for (SceneObject* child : std::vector(object->_children)) {
    if (object->_isActiveInScene != isActive) return;
    if (child->_parent == object && !child->_isTornDown) UpdateActivity(child);
  }
}

void World::Activate(Component* component) {
  if (component->_isDestroyed) return;
  if (!component->_creationOrder) {
    component->_creationOrder = ++_creationCount;
    LogExceptions([&] { component->OnCreated(); });
  }
  const bool mayRun = component->_isEnabled && component->_object->_isActiveInScene;
  if (component->_isActivated || component->_isDestroyed || !mayRun) return;
  component->_isActivated = true;
  if (!component->_hadFirstFrame) _awaitingFirstFrame.push_back(component);
  if (component->_type->HasEveryFrame) _everyFrameHooks.Add(component);
  if (component->_type->HasEndOfFrame) _endOfFrameHooks.Add(component);
  LogExceptions([&] { component->OnEnabled(); });
}

void World::Deactivate(Component* component) {
  if (!component->_isActivated) return;
  component->_isActivated = false;
  _everyFrameHooks.HasDeactivated |= component->_isInEveryFrame;
  _endOfFrameHooks.HasDeactivated |= component->_isInEndOfFrame;
  RunHook(_isShuttingDown, [&] { component->OnDisabled(); });
}

void World::MarkDestroyed(Component* component) {
  component->_isDestroyed = true;
  component->EndReferences();
  component->EndSubscriptions();
}

void World::MarkDestroyed(SceneObject* object) {
  object->_isDestroyed = true;
  object->EndReferences();
  for (Component* component : object->_components) MarkDestroyed(component);
  for (SceneObject* child : object->_children) MarkDestroyed(child);
}

void World::TearDown(Component* component) {
  if (std::exchange(component->_isTornDown, true)) return;
  MarkDestroyed(component);  // the component may have been added after its object was destroyed
  auto& components = component->_object->_components;
  components.erase(std::remove(components.begin(), components.end(), component), components.end());
  if (component->_object->_placementListener == component) component->_object->_placementListener = nullptr;
  component->_object->SubtreeChanged();
  Deactivate(component);
  component->StopAllRoutines();
  component->CancelAllTimers();
  if (component->_creationOrder) RunHook(_isShuttingDown, [&] { component->OnDestroyed(); });
  _componentsToFree.push_back(component);
}

void World::TearDown(SceneObject* object) {
  if (std::exchange(object->_isTornDown, true)) return;
  object->_isDestroyed = true;
  object->EndReferences();
  while (!object->_children.empty() || !object->_components.empty()) {  // the hooks may add new ones
    if (object->_children.empty()) {
      TearDown(object->_components.back());
      continue;
    }
    SceneObject* last = object->_children.back();
    TearDown(last);
    RemoveFromParent(last);
  }
  _objectsToFree.push_back(object);
}

void World::FreeDestroyed() {
  _everyFrameHooks.RemoveDeactivated();
  _endOfFrameHooks.RemoveDeactivated();
  std::erase_if(_awaitingFirstFrame, [](const Component* component) { return component->_isTornDown; });
  // Objects are freed after the components, which point to them.
  const auto components = std::exchange(_componentsToFree, {});
  const auto objects = std::exchange(_objectsToFree, {});
  for (Component* component : components) delete component;
  for (SceneObject* object : objects) delete object;
}

void World::DestroyPending() {
  std::unordered_set<SceneObject*> parents;  // each is updated once for all its children
  std::size_t components = 0, objects = 0;   // number torn down so far; their hooks may destroy more
  while (components < _componentsToDestroy.size() || objects < _objectsToDestroy.size()) {
    if (components < _componentsToDestroy.size()) {
      TearDown(_componentsToDestroy[components++]);
      continue;
    }
    SceneObject* object = _objectsToDestroy[objects++];
    TearDown(object);
    parents.insert(object->_parent);
  }
  for (SceneObject* parent : parents) {
    std::erase_if(parent ? parent->_children : Roots, [](const SceneObject* child) { return child->_isTornDown; });
    if (parent) parent->SubtreeChanged();
  }
  _componentsToDestroy.clear();
  _objectsToDestroy.clear();
  FreeDestroyed();
}

void World::StartTimer(std::shared_ptr<Component::Timer> timer) {
  const double due = timer->Due;
  _timers.push({due, _nextTimerOrder++, std::move(timer)});
}

// Sets when a periodic timer is due next. Missed calls follow after a short delay, but are skipped after a long one.
void World::SetNextDue(Component::Timer& timer, double nowSeconds) {
  constexpr double PAUSE_SECONDS = 0.5;
  timer.Due += timer.Period;
  const double late = nowSeconds - timer.Due;
  if (late > PAUSE_SECONDS) timer.Due += timer.Period * (std::floor(late / timer.Period) + 1);
}

void World::RunTimers(double nowSeconds) {
  std::vector<DueTimer> dueTimers;
  while (!_timers.empty() && _timers.top().Due <= nowSeconds) {
    dueTimers.push_back(_timers.top());
    _timers.pop();
  }
  for (const auto& [time, order, timer] : dueTimers) {
    if (timer->IsCancelled || timer->Owner->_isDestroyed) continue;
    const auto callback = std::exchange(timer->Callback, nullptr);  // it may cancel or restart its own timer
    const bool isRepeated = timer->Period > 0;
    if (isRepeated)
      SetNextDue(*timer, nowSeconds);
    else
      timer->Owner->CancelTimer(timer->Name);
    LogExceptions(callback);
    if (!isRepeated || timer->IsCancelled) continue;
    timer->Callback = callback;
    StartTimer(timer);
  }
}

void World::RunFirstFrameHooks() {
  while (!_awaitingFirstFrame.empty()) {  // the hooks may add new ones
    auto components = std::exchange(_awaitingFirstFrame, {});
    std::sort(components.begin(), components.end(),
              [](auto* a, auto* b) { return a->_creationOrder < b->_creationOrder; });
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
  const std::size_t count = Components.size();  // components that are added during the loop wait for OnFirstFrame
  for (std::size_t i = 0; i < count; ++i) {
    Component* component = Components[i];
    if (!component->_isActivated || !component->_hadFirstFrame) continue;
    RunHook(component->_isDestroyed, [&] { (component->*Hook)(); });
  }
}

void World::HookList::RemoveDeactivated() {
  if (!std::exchange(HasDeactivated, false)) return;
  std::erase_if(Components, [this](Component* component) {
    if (!component->_isActivated) component->*IsInList = false;
    return !component->_isActivated;
  });
}

void World::ForEachActiveComponent(const std::function<void(Component&)>& visit) {
  std::vector<Ref<Component>> components;
  const std::function<void(const SceneObject&)> collect = [&](const SceneObject& object) {
    if (!object._isActiveInScene) return;
    for (Component* component : object._components) components.emplace_back(component);
    for (const SceneObject* child : object._children) collect(*child);
  };
  for (const SceneObject* root : Roots) collect(*root);
  for (const auto& component : components)
    if (component) LogExceptions([&] { visit(*component); });
}

}  // namespace plom

#include "World.h"

#include <unordered_set>

#include "Clock.h"
#include "EngineLog.h"

namespace plom {
namespace {

World* current = nullptr;

// A hook that throws is logged, and the others go on.
template <class Call>
void Guarded(Call&& call) {
  try {
    call();
  } catch (...) {
    WriteException(std::current_exception());
  }
}

// What a destroyed component misses is going with it.
template <class Call>
void GuardedHook(const bool& isDoomed, Call&& call) {
  Guarded([&] {
    try {
      call();
    } catch (const MissingReference&) {
      if (!isDoomed) throw;
    }
  });
}

}  // namespace

World::World() {
  if (current) throw std::logic_error("There is an engine already.");
  current = this;
}

World::~World() {
  _isEnding = true;
  while (!Roots.empty()) {
    SceneObject* last = Roots.back();
    MarkDestroyed(last);
    End(last);
    Remove(last);
  }
  FreeGraveyard();
  current = nullptr;
}

World& World::Current() {
  if (!current) throw std::logic_error("There is no engine: make one before the first scene object.");
  return *current;
}

SceneObject* World::Make(std::string name, bool isBeingBuilt) {
  auto* object = new SceneObject(std::move(name));
  object->_isBeingBuilt = isBeingBuilt;
  return object;
}

void World::Finish(SceneObject* object) {
  object->_isBeingBuilt = false;
  UpdateActivity(object);
}

void World::Place(SceneObject* object, SceneObject* parent) {
  object->_parent = parent;
  (parent ? parent->_children : Roots).push_back(object);
  object->PlacementChanged();
  object->SubtreeChanged();
}

void World::Remove(SceneObject* object) {
  object->SubtreeChanged();
  auto& siblings = object->_parent ? object->_parent->_children : Roots;
  const auto place = std::find(siblings.rbegin(), siblings.rend(), object);  // the last ones go first
  if (place != siblings.rend()) siblings.erase(std::next(place).base());
}

void World::UpdateActivity(SceneObject* object) {
  const bool isActive =
      object->_isActive && !object->_isBeingBuilt && (!object->_parent || object->_parent->_isActiveInScene);
  if (isActive == object->_isActiveInScene) return;
  object->_isActiveInScene = isActive;
  object->SubtreeChanged();
  // Hooks may add, move, destroy and hide. What they add runs by itself; what is destroyed keeps its memory until the
  // frame ends, so the lists of this moment can be walked.
  for (Component* component : std::vector(object->_components)) {
    if (object->_isActiveInScene != isActive) return;
    if (component->_hasEnded) continue;
    if (isActive) {
      Run(component);
    } else {
      Rest(component);
      component->StopAllRoutines();
    }
  }
  for (SceneObject* child : std::vector(object->_children)) {
    if (object->_isActiveInScene != isActive) return;
    if (child->_parent == object && !child->_hasEnded) UpdateActivity(child);
  }
}

void World::Run(Component* component) {
  if (component->_isDoomed) return;
  if (!component->_creation) {
    component->_creation = ++_creations;
    Guarded([&] { component->OnCreated(); });
  }
  const bool mayRun = component->_isEnabled && component->_object->_isActiveInScene;
  if (component->_isRunning || component->_isDoomed || !mayRun) return;
  component->_isRunning = true;
  if (!component->_hadFirstFrame) _firstFrame.push_back(component);
  if (component->_type->HasEveryFrame) _everyFrame.Enter(component);
  if (component->_type->HasEndOfFrame) _endOfFrame.Enter(component);
  Guarded([&] { component->OnEnabled(); });
}

void World::Rest(Component* component) {
  if (!component->_isRunning) return;
  component->_isRunning = false;
  _everyFrame.HasResting |= component->_isInEveryFrame;
  _endOfFrame.HasResting |= component->_isInEndOfFrame;
  GuardedHook(_isEnding, [&] { component->OnDisabled(); });
}

void World::MarkDestroyed(Component* component) {
  component->_isDoomed = true;
  component->EndReferences();
  component->EndSubscriptions();
}

void World::MarkDestroyed(SceneObject* object) {
  object->_isDoomed = true;
  object->EndReferences();
  for (Component* component : object->_components) MarkDestroyed(component);
  for (SceneObject* child : object->_children) MarkDestroyed(child);
}

void World::End(Component* component) {
  if (std::exchange(component->_hasEnded, true)) return;
  MarkDestroyed(component);  // one that was added to a destroyed object is not yet
  auto& components = component->_object->_components;
  components.erase(std::remove(components.begin(), components.end(), component), components.end());
  if (component->_object->_placer == component) component->_object->_placer = nullptr;
  component->_object->SubtreeChanged();
  Rest(component);
  component->StopAllRoutines();
  component->CancelAllTimers();
  if (component->_creation) GuardedHook(_isEnding, [&] { component->OnDestroyed(); });
  _deadComponents.push_back(component);
}

void World::End(SceneObject* object) {
  if (std::exchange(object->_hasEnded, true)) return;
  object->_isDoomed = true;
  object->EndReferences();
  while (!object->_children.empty() || !object->_components.empty()) {  // the hooks may bring new ones
    if (object->_children.empty()) {
      End(object->_components.back());
      continue;
    }
    SceneObject* last = object->_children.back();
    End(last);
    Remove(last);
  }
  _deadObjects.push_back(object);
}

void World::FreeGraveyard() {
  _everyFrame.DropResting();
  _endOfFrame.DropResting();
  std::erase_if(_firstFrame, [](const Component* component) { return component->_hasEnded; });
  // An object stays as long as the components that point to it.
  const auto components = std::exchange(_deadComponents, {});
  const auto objects = std::exchange(_deadObjects, {});
  for (Component* component : components) delete component;
  for (SceneObject* object : objects) delete object;
}

void World::DestroyPending() {
  std::unordered_set<SceneObject*> parents;  // thousands may leave one parent at once
  std::size_t components = 0, objects = 0;   // that have ended; their hooks may doom more of both
  while (components < _doomedComponents.size() || objects < _doomedObjects.size()) {
    if (components < _doomedComponents.size()) {
      End(_doomedComponents[components++]);
      continue;
    }
    SceneObject* object = _doomedObjects[objects++];
    End(object);
    parents.insert(object->_parent);
  }
  for (SceneObject* parent : parents) {
    std::erase_if(parent ? parent->_children : Roots, [](const SceneObject* child) { return child->_hasEnded; });
    if (parent) parent->SubtreeChanged();
  }
  _doomedComponents.clear();
  _doomedObjects.clear();
  FreeGraveyard();
}

void World::StartTimer(std::shared_ptr<Component::Timer> timer) {
  const double due = timer->Due;
  _timers.push({due, _timerOrder++, std::move(timer)});
}

// A call that comes a little late keeps the rhythm. Those missed in a pause do not follow.
void World::SetNextDue(Component::Timer& timer, double nowSeconds) {
  constexpr double PAUSE_SECONDS = 0.5;
  timer.Due += timer.Period;
  const double late = nowSeconds - timer.Due;
  if (late > PAUSE_SECONDS) timer.Due += timer.Period * (std::floor(late / timer.Period) + 1);
}

void World::RunTimers(double nowSeconds) {
  std::vector<DueTimer> due;
  while (!_timers.empty() && _timers.top().Due <= nowSeconds) {
    due.push_back(_timers.top());
    _timers.pop();
  }
  for (const auto& [time, order, timer] : due) {
    if (timer->IsCancelled || timer->Owner->_isDoomed) continue;
    const auto callback = std::exchange(timer->Callback, nullptr);  // it may cancel or restart its own timer
    const bool isRepeated = timer->Period > 0;
    if (isRepeated)
      SetNextDue(*timer, nowSeconds);
    else
      timer->Owner->CancelTimer(timer->Name);
    Guarded(callback);
    if (!isRepeated || timer->IsCancelled) continue;
    timer->Callback = callback;
    StartTimer(timer);
  }
}

void World::RunFirstFrameHooks() {
  while (!_firstFrame.empty()) {  // the hooks may bring new ones
    auto components = std::exchange(_firstFrame, {});
    std::sort(components.begin(), components.end(), [](auto* a, auto* b) { return a->_creation < b->_creation; });
    for (Component* component : components) {
      if (!component->_isRunning || component->_hadFirstFrame) continue;
      component->_hadFirstFrame = true;
      GuardedHook(component->_isDoomed, [&] { component->OnFirstFrame(); });
    }
  }
}

void World::HookList::Enter(Component* component) {
  if (!std::exchange(component->*IsIn, true)) Components.push_back(component);
}

void World::HookList::Run() {
  const std::size_t count = Components.size();  // those that appear meanwhile wait for their first-frame hook
  for (std::size_t i = 0; i < count; ++i) {
    Component* component = Components[i];
    if (!component->_isRunning || !component->_hadFirstFrame) continue;
    GuardedHook(component->_isDoomed, [&] { (component->*Hook)(); });
  }
}

void World::HookList::DropResting() {
  if (!std::exchange(HasResting, false)) return;
  std::erase_if(Components, [this](Component* component) {
    if (!component->_isRunning) component->*IsIn = false;
    return !component->_isRunning;
  });
}

void World::Visit(const std::function<void(Component&)>& visit) {
  std::vector<Ref<Component>> components;
  const std::function<void(const SceneObject&)> collect = [&](const SceneObject& object) {
    if (!object._isActiveInScene) return;
    for (Component* component : object._components) components.emplace_back(component);
    for (const SceneObject* child : object._children) collect(*child);
  };
  for (const SceneObject* root : Roots) collect(*root);
  for (const auto& component : components)
    if (component) Guarded([&] { visit(*component); });
}

}  // namespace plom

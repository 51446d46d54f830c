#include "Scene.h"

#include <cxxabi.h>

#include <cstdlib>

#include "World.h"

namespace plom {
namespace {

void Visit(const SceneObject& object, const std::function<bool(const SceneObject&)>& isEnough, bool& isOver) {
  if (isOver || object.IsBeingDestroyed() || !object.IsActive()) return;
  isOver = isEnough(object);
  for (const SceneObject* child : object.Children()) Visit(*child, isEnough, isOver);
}

void VisitActive(const std::function<bool(const SceneObject&)>& isEnough) {
  bool isOver = false;
  for (const SceneObject* root : RootObjects()) Visit(*root, isEnough, isOver);
}

// Names may repeat among siblings: the first whose path leads on counts.
SceneObject* FindActive(const std::vector<SceneObject*>& siblings, std::string_view path) {
  const auto end = path.find('/');
  for (SceneObject* object : siblings) {
    if (object->IsBeingDestroyed() || !object->IsActive() || object->Name() != path.substr(0, end)) continue;
    if (end == std::string_view::npos) return object;
    if (SceneObject* found = FindActive(object->Children(), path.substr(end + 1))) return found;
  }
  return nullptr;
}

}  // namespace

const std::vector<SceneObject*>& RootObjects() { return World::Current().Roots; }

SceneObject* FindObject(std::string_view nameOrPath) {
  if (nameOrPath.starts_with('/')) return FindActive(RootObjects(), nameOrPath.substr(1));
  SceneObject* found = nullptr;
  VisitActive([&](const SceneObject& object) {
    if (object.Name() != nameOrPath) return false;
    found = const_cast<SceneObject*>(&object);
    return true;
  });
  return found;
}

std::vector<SceneObject*> FindObjectsWithTag(std::string_view tag) {
  std::vector<SceneObject*> found;
  VisitActive([&](const SceneObject& object) {
    if (object.Tag() == tag) found.push_back(const_cast<SceneObject*>(&object));
    return false;
  });
  return found;
}

void FailWithoutSingleton(const std::type_info& type) {
  const std::unique_ptr<char, void (*)(void*)> name(abi::__cxa_demangle(type.name(), nullptr, nullptr, nullptr),
                                                    std::free);
  throw std::logic_error("The scene has no " + std::string(name ? name.get() : type.name()) + ".");
}

}  // namespace plom

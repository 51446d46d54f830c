#include "Scene.h"

#include <cxxabi.h>

#include <cstdlib>

#include "World.h"

namespace plom {
namespace {

SceneObject* FindActiveByName(const std::vector<SceneObject*>& siblings, std::string_view name) {
  for (SceneObject* object : siblings) {
    if (object->IsBeingDestroyed() || !object->IsActive()) continue;
    if (object->Name() == name) return object;
    if (SceneObject* found = FindActiveByName(object->Children(), name)) return found;
  }
  return nullptr;
}

// Returns the first object for which the complete path exists, as siblings may have the same name.
SceneObject* FindActiveByPath(const std::vector<SceneObject*>& siblings, std::string_view path) {
  const auto end = path.find('/');
  for (SceneObject* object : siblings) {
    if (object->IsBeingDestroyed() || !object->IsActive() || object->Name() != path.substr(0, end)) continue;
    if (end == std::string_view::npos) return object;
    if (SceneObject* found = FindActiveByPath(object->Children(), path.substr(end + 1))) return found;
  }
  return nullptr;
}

}  // namespace

const std::vector<SceneObject*>& RootObjects() { return World::Current().Roots; }

SceneObject* FindObject(std::string_view nameOrPath) {
  return nameOrPath.starts_with('/') ? FindActiveByPath(RootObjects(), nameOrPath.substr(1))
                                     : FindActiveByName(RootObjects(), nameOrPath);
}

void FailWithoutSingleton(const std::type_info& type) {
  const std::unique_ptr<char, void (*)(void*)> name(abi::__cxa_demangle(type.name(), nullptr, nullptr, nullptr),
                                                    std::free);
  throw std::logic_error("The scene has no " + std::string(name ? name.get() : type.name()) + ".");
}

}  // namespace plom

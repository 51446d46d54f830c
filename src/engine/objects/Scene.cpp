/*
 * Searches the current world's object tree depth-first for an active object, by name at any depth
 * or, with a leading slash, by path from the root. Inactive objects and those being destroyed are
 * skipped together with everything below them.
 */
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

// Siblings may have the same name, so the search goes on until it finds an object with the complete path.
SceneObject* FindActiveByPath(const std::vector<SceneObject*>& siblings, std::string_view path) {
  const auto slashIndex = path.find('/');
  for (SceneObject* object : siblings) {
    if (object->IsBeingDestroyed() || !object->IsActive() || object->Name() != path.substr(0, slashIndex)) continue;
    // This was the last part of the path. For "/A/B", the first call gets "A/B", matches A and
    // searches its children for "B".
    if (slashIndex == std::string_view::npos) return object;
    if (SceneObject* found = FindActiveByPath(object->Children(), path.substr(slashIndex + 1))) return found;
  }
  return nullptr;
}

}  // namespace

const std::vector<SceneObject*>& RootObjects() { return World::Current().Roots; }

SceneObject* FindObject(std::string_view nameOrPath) {
  return nameOrPath.starts_with('/') ? FindActiveByPath(RootObjects(), nameOrPath.substr(1))
                                     : FindActiveByName(RootObjects(), nameOrPath);
}

void ThrowMissingSingleton(const std::type_info& type) {
  // __cxa_demangle allocates the text with malloc, hence std::free. It returns null on failure;
  // the message then shows the raw type name.
  const std::unique_ptr<char, void (*)(void*)> name(abi::__cxa_demangle(type.name(), nullptr, nullptr, nullptr),
                                                    std::free);
  throw std::logic_error("The scene has no " + std::string(name ? name.get() : type.name()) + ".");
}

}  // namespace plom

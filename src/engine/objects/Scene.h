// Functions that search the complete scene. Only RootObjects() includes objects that are being destroyed.
#pragma once

#include <stdexcept>
#include <string_view>
#include <typeinfo>
#include <vector>

#include "SceneObject.h"

namespace plom {

const std::vector<SceneObject*>& RootObjects();  // includes inactive objects

// Finds an active object by its exact name, or by its path from the root, such as "/Root/Child".
SceneObject* FindObject(std::string_view nameOrPath);

// Returns the first component of this type in the scene, or null. By default, inactive objects are skipped.
template <class T>
T* FindComponent(bool includeInactive = false) {
  for (const SceneObject* root : RootObjects())
    if (T* found = root->IsBeingDestroyed() ? nullptr : root->GetInChildren<T>(includeInactive)) return found;
  return nullptr;
}

template <class T>
std::vector<T*> FindComponents(bool includeInactive = false) {
  std::vector<T*> found;
  for (const SceneObject* root : RootObjects())
    if (!root->IsBeingDestroyed())
      for (T* component : root->GetAllInChildren<T>(includeInactive)) found.push_back(component);
  return found;
}

[[noreturn]] void ThrowMissingSingleton(const std::type_info& type);

template <class T>
T& SingletonOf() {
  static Ref<T> instance;
  if (!instance) instance = FindComponent<T>();
  if (!instance) ThrowMissingSingleton(typeid(T));
  return *instance;
}

}  // namespace plom

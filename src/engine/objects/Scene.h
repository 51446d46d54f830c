// Searches over all objects of the scene. Objects being destroyed are passed by.
#pragma once

#include <functional>
#include <string_view>
#include <vector>

#include "SceneObject.h"

namespace plom {

// Active objects, by exact name or by a path that starts with "/".
SceneObject* FindObject(std::string_view nameOrPath);
std::vector<SceneObject*> FindObjectsWithTag(std::string_view tag);
std::vector<SceneObject*> RootObjects();  // inactive ones too

// Components on active objects; inactive ones too when asked for.
template <class T>
T* FindComponent(bool includeInactive = false);
template <class T>
std::vector<T*> FindComponents(bool includeInactive = false);

}  // namespace plom

// What rooms that are not built yet will draw, for now without anything to see.
#pragma once

#include "SceneObject.h"

namespace plom {

// A placemark's mark on the ground.
inline Ref<SceneObject> CreateProjection(const std::string& name) { return SceneObject::Create(name); }

}  // namespace plom

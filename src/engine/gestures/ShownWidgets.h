// What can be hit somewhere on the screen. Whoever draws widgets knows it.
#pragma once

#include <vector>

#include "SceneObject.h"

namespace plom {

using ShownWidgets = std::vector<Ref<SceneObject>>;
void SetShownWidgets(ShownWidgets (*list)());

}  // namespace plom

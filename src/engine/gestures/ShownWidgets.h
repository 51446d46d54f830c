// All widgets that a touch can hit anywhere on the screen. The canvases provide the function that lists them.
#pragma once

#include <vector>

#include "SceneObject.h"

namespace plom {

using ShownWidgets = std::vector<Ref<SceneObject>>;
void SetShownWidgets(ShownWidgets (*list)());

}  // namespace plom

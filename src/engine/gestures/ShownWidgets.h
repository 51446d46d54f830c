// The list of all widgets that a touch may hit. The canvases provide the function that creates this list.
#pragma once

#include <vector>

#include "SceneObject.h"

namespace plom {

using ShownWidgets = std::vector<Ref<SceneObject>>;
void SetShownWidgetsFunction(ShownWidgets (*listShownWidgets)());

}  // namespace plom

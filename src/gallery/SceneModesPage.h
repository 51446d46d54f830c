// Shows the demo site in all display modes of the scene. Each button at the lower edge switches to the next value.
#pragma once

#include "SceneObject.h"

namespace plom {

void BuildSceneModesPage(SceneObject& root);

}  // namespace plom

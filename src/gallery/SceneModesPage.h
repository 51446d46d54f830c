// Shows the demo site in all display modes of the scene. Each button at the lower edge switches one option to its
// next value.
#pragma once

#include "SceneObject.h"

namespace plom {

void BuildSceneModesPage(SceneObject& root);

}  // namespace plom

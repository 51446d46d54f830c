// The demo site in every way in which the scene can be shown; each button at the lower edge turns to the next one.
#pragma once

#include "SceneObject.h"

namespace plom {

void BuildSceneModesPage(SceneObject& root);

}  // namespace plom

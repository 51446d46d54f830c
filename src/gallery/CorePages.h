// What the services show over the screen.
#pragma once

#include "SceneObject.h"

namespace plom {

void BuildToastsPage(SceneObject& root);
void BuildLoaderPage(SceneObject& root);

}  // namespace plom

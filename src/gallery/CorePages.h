// Messages and the loading indicator, which may appear on any screen.
#pragma once

#include "SceneObject.h"

namespace plom {

void BuildToastsPage(SceneObject& root);
void BuildLoaderPage(SceneObject& root);

}  // namespace plom

// Shows the two backgrounds of all screens with their widgets: glass over the scene, and an opaque sheet.
#pragma once

#include "SceneObject.h"

namespace plom {

void BuildLookPage(SceneObject& root);

}  // namespace plom

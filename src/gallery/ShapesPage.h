// Shows all shapes of point objects side by side.
#pragma once

#include "SceneObject.h"

namespace plom {

void BuildShapesPage(SceneObject& root);

}  // namespace plom

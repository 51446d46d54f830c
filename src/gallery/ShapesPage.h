// Every shape of a point object, side by side.
#pragma once

#include "SceneObject.h"

namespace plom {

void BuildShapesPage(SceneObject& root);

}  // namespace plom

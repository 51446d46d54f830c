// Shows the shapes of point objects side by side, except ManholeSymmetric and ManholeAsymmetric.
#pragma once

#include "SceneObject.h"

namespace plom {

void BuildShapesPage(SceneObject& root);

}  // namespace plom

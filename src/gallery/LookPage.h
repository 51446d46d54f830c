// What every screen is made of: glass over the scene, and a sheet.
#pragma once

#include "SceneObject.h"

namespace plom {

void BuildLookPage(SceneObject& root);

}  // namespace plom

// What the phone's tracking has found: its planes and points.
#pragma once

#include "SceneObject.h"

namespace plom {

void BuildPlanesPage(SceneObject& root);

}  // namespace plom

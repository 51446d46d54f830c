// Shows the planes and points that the phone's tracking has detected.
#pragma once

#include "SceneObject.h"

namespace plom {

void BuildPlanesPage(SceneObject& root);

}  // namespace plom

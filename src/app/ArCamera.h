// The camera that draws the scene over the phone's camera image. It follows the phone's pose, as tracking reports it.
#pragma once

#include "SceneObject.h"

namespace plom {

// Creates the camera as "MainCamera", a child of origin. Tracking starts in the camera's first frame.
void BuildArCamera(SceneObject& origin);

}  // namespace plom

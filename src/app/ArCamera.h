// The eye of the scene: it stands and looks where the phone's tracking says, in front of the phone's camera image.
#pragma once

#include "SceneObject.h"

namespace plom {

// A child "MainCamera" of the session's origin; starts the tracking.
void BuildArCamera(SceneObject& origin);

}  // namespace plom

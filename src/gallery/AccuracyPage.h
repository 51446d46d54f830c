// What tells how good the position is.
#pragma once

#include "SceneObject.h"

namespace plom {

// The accuracy bubbles in all three degrees of detail, for each state of a receiver.
void BuildAccuracyPage(SceneObject& root);

}  // namespace plom

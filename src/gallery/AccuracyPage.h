// Displays of the position's accuracy.
#pragma once

#include "SceneObject.h"

namespace plom {

// Shows the accuracy bubbles in all three sizes, for six different receivers.
void BuildAccuracyPage(SceneObject& root);

}  // namespace plom

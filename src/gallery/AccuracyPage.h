// A page of the gallery with the bubbles that show the accuracy of positions.
#pragma once

#include "SceneObject.h"

namespace plom {

// Shows the accuracy bubbles in all three levels of detail, for six states of a receiver.
void BuildAccuracyPage(SceneObject& root);

}  // namespace plom

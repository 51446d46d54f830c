// Objects and widgets of the engine.
#pragma once

#include "SceneObject.h"

namespace plom {

// Shows objects in front of the camera image: a lit tube, a dashed line, a transparent surface over other objects,
// texts and a sprite.
void BuildScenePage(SceneObject& root);
// Shows one widget of each type.
void BuildWidgetsPage(SceneObject& root);
// Shows a list that the user can scroll.
void BuildListPage(SceneObject& root);

}  // namespace plom

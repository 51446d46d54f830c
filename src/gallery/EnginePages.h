// What the engine itself draws.
#pragma once

#include "SceneObject.h"

namespace plom {

// Over the street: a lit tube, a dashed band, a blended surface with something beneath it, texts and a sprite.
void BuildScenePage(SceneObject& root);
// One of each widget.
void BuildWidgetsPage(SceneObject& root);
// A list that scrolls.
void BuildListPage(SceneObject& root);

}  // namespace plom

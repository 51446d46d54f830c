// The two sliders at the scene's edges: how much shines through, and where the scene is cut.
#pragma once

#include "SceneSliders.h"

namespace plom {

void BuildTransparencySlider(SceneObject& root);
void BuildCrossSectionSlider(SceneObject& root);

}  // namespace plom

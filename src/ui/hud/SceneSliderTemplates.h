// The two sliders at the edges of the screen: transparency of the scene, and position of the cross-section.
#pragma once

#include "SceneSliders.h"

namespace plom {

void BuildTransparencySlider(SceneObject& root);
void BuildCrossSectionSlider(SceneObject& root);

}  // namespace plom

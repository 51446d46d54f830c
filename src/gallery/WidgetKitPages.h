// Screens made of the widget kit.
#pragma once

#include "SceneObject.h"

namespace plom {

// A form that rises above the keyboard, options with their dialog, a panel that flicks slide up, hints and a timer; in
// an upright and a lying variant.
void BuildWidgetKitPage(SceneObject& root);

}  // namespace plom

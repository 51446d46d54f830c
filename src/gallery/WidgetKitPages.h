// A screen with widgets of src/ui/widgets.
#pragma once

#include "SceneObject.h"

namespace plom {

// Shows a form that moves above the keyboard, an option with its dialog, a panel that slides up after a flick, a hint
// and a timer. Portrait and landscape have their own variants.
void BuildWidgetKitPage(SceneObject& root);

}  // namespace plom

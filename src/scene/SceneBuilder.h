// Puts the scene's managers together. The session, the user's location manager, the root "DynamicObjects" and the main
// camera must be there.
#pragma once

#include "MobileCursorState.h"
#include "PlacemarkSelector.h"
#include "SceneLayersManager.h"
#include "SceneManager.h"

namespace plom {

// On an object of its own, which holds all of them.
SceneManager& BuildScene(Ref<ILoaderController> loader = nullptr);

}  // namespace plom

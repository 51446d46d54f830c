// Creates the scene's managers. The session, the user's location manager, the object "DynamicObjects" and the main
// camera must exist before.
#pragma once

#include "MobileCursorState.h"
#include "PlacemarkSelector.h"
#include "SceneLayersManager.h"
#include "SceneManager.h"

namespace plom {

// Adds all managers to a new object. The loader is the overlay that is visible while the scene loads; it may be null.
SceneManager& BuildScene(Ref<ILoaderController> loader = nullptr);

}  // namespace plom

// Creates the scene's managers. These must exist before: the session, the user's location manager, the object
// "DynamicObjects" and the main camera.
#pragma once

#include "MobileCursorState.h"
#include "PlacemarkSelector.h"
#include "SceneLayersManager.h"
#include "SceneManager.h"

namespace plom {

// Adds all managers to a new object. The loader is the overlay that is visible while the scene loads; it may be null.
SceneManager& BuildScene(Ref<ILoaderController> loader = nullptr);

}  // namespace plom

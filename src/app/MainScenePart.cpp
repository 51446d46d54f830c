/*
 * Forwards to the main state machine, which is looked up anew on each call.
 */
#include "MainScenePart.h"

#include "MobileMainSceneManager.h"
#include "Scene.h"

namespace plom {

MobileMainSceneManager& MainScenePart::Main() const { return SingletonOf<MobileMainSceneManager>(); }

void MainScenePart::TriggerEvent(MainSceneEvent event) const { Main().TriggerEvent(event); }

}  // namespace plom

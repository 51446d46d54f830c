#include "MainScenePart.h"

#include "MobileMainSceneManager.h"

namespace plom {

MobileMainSceneManager& MainScenePart::Main() const { return *Object().Get<MobileMainSceneManager>(); }

void MainScenePart::TriggerEvent(MainSceneEvent event) const { Main().TriggerEvent(event); }

}  // namespace plom

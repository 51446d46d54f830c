#include "MainScenePart.h"

#include "MobileMainSceneManager.h"

namespace plom {

MobileMainSceneManager& MainScenePart::Main() const { return *Object().Get<MobileMainSceneManager>(); }

void MainScenePart::TriggerEvent(MainSceneEvent event) const { Main().TriggerEvent(event); }

void MainScenePart::Missing(const std::string& what) {
  if (_told.insert(what).second) _log->LogWarning("Not built yet: " + what + ".");
}

}  // namespace plom

// What stands on the main scene's object beside the machine: one component for each piece of the application. The rows
// of MainSceneTable.cpp name its public methods.
#pragma once

#include "Component.h"
#include "LogManager.h"
#include "MainSceneStates.h"

namespace plom {

class MobileMainSceneManager;

class MainScenePart : public Component {
 protected:
  MobileMainSceneManager& Main() const;
  void TriggerEvent(MainSceneEvent event) const;

  const LogPtr _log = LogManager::GetLogger("MobileMainSceneManager");  // one name for all that the scene does
};

}  // namespace plom

// What stands on the main scene's object beside the machine: one component for each piece of the application. The rows
// of MainSceneTable.cpp name its public methods.
#pragma once

#include <set>
#include <string>

#include "Component.h"
#include "LogManager.h"
#include "MainSceneStates.h"

namespace plom {

class MobileMainSceneManager;

class MainScenePart : public Component {
 protected:
  MobileMainSceneManager& Main() const;
  void TriggerEvent(MainSceneEvent event) const;
  // For an action whose screen or service does not exist yet: the log says once what is missing. Where the machine
  // waits for the screen to close, the stand-in raises that event at once, so that the application goes on.
  void Missing(const std::string& what);

 private:
  const LogPtr _log = LogManager::GetLogger<MainScenePart>();
  std::set<std::string> _told;
};

}  // namespace plom

// What stands on the main scene's object beside the machine: one component for each piece of the application. The rows
// of MainSceneTable.cpp name its public methods. Parts find each other, and the machine finds them, by SingletonOf; one
// that another's constructor asks comes first in BuildMainScene.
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
  // Each time there is news.
  template <class... Arguments>
  void TriggerOn(Event<Arguments...>& news, MainSceneEvent event) {
    news.AddListener(this, [this, event](const Arguments&...) { TriggerEvent(event); });
  }

  const LogPtr _log = LogManager::GetLogger("MobileMainSceneManager");  // one name for all that the scene does
};

}  // namespace plom

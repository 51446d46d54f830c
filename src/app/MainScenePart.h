// Base class of the application's parts, such as Menus and Maps. They are components of the same object as
// MobileMainSceneManager, whose transition table (MainSceneTable.cpp) calls their public methods. Parts find each other
// by SingletonOf(). If the constructor of a part needs another part, BuildMainScene() must add the other one first.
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
  // Each time the source event is raised, triggers the given event of the main state machine.
  template <class... Arguments>
  void TriggerEventWhen(Event<Arguments...>& source, MainSceneEvent event) {
    source.AddListener(this, [this, event](const Arguments&...) { TriggerEvent(event); });
  }

  const LogPtr _log = LogManager::GetLogger("MobileMainSceneManager");  // the same for all parts
};

}  // namespace plom

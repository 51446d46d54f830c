// Forwards the entries of the engine's log to the remote log. If the settings enable it, it also writes them to daily
// files. Create it after the session's ExecutionContext.
#pragma once

#include <memory>

#include "Component.h"
#include "EngineLog.h"
#include "LogMessage.h"

namespace plom {

class LogHandlersManager : public Component {
 public:
  // Throws if there is no session or no token for the remote log. Then no entries are forwarded.
  void OnCreated() override;
  void OnDestroyed() override;

 private:
  Subscription _remoteHandler;
  Subscription _fileHandler;
};

}  // namespace plom

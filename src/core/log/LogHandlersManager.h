// Hands every entry of the engine's log on to the remote log, and to the daily file when that is switched on. Create it
// behind the session's ExecutionContext.
#pragma once

#include <memory>

#include "Component.h"
#include "EngineLog.h"
#include "LogMessage.h"

namespace plom {

class LogHandlersManager : public Component {
 public:
  // Throws, and nothing is logged outside the engine, when the session or the log service's token is missing.
  void OnCreated() override;
  void OnDestroyed() override;

 private:
  Subscription _remoteHandler;
  Subscription _fileHandler;
};

}  // namespace plom

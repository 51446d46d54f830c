// Forwards the entries of the engine's log to the remote log and, if the settings enable the file log, to daily files.
// Create this component after the session's ExecutionContext.
#pragma once

#include <memory>

#include "Component.h"
#include "EngineLog.h"
#include "LogMessage.h"

namespace plom {

class LogHandlersManager : public Component {
 public:
  // Throws, and forwards no entries, if the session or the token for the remote log is missing.
  void OnCreated() override;
  void OnDestroyed() override;

 private:
  Subscription _remoteSubscription;
  Subscription _fileSubscription;
};

}  // namespace plom

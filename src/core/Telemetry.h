// Reports usage events with the session, device and company they belong to. Main thread only.
#pragma once

#include <functional>
#include <memory>

#include "ExecutionContext.h"
#include "IEventPublisher.h"
#include "ILog.h"

namespace plom {

// The scene object on which the publisher's routines run.
class TelemetryPlaceholder : public Component {};

class Telemetry {
 public:
  using PublisherFactory = std::function<std::unique_ptr<IEventPublisher>(TelemetryPlaceholder& host)>;

  // How events leave the phone; given once at start, before the first event. Until then they go to the log.
  static void SetPublisherFactory(PublisherFactory factory);

  // Made on first use. Fails without a session or the scene's root, and the next use tries again.
  static Telemetry& Instance();

  // Never fails: a problem is logged.
  void Send(std::string_view eventType, JsonMap<std::string> data = {});

 private:
  Telemetry();
  TelemetryEvent MakeEvent(std::string_view eventType, JsonMap<std::string> data) const;

  const Ref<ExecutionContext> _session;
  const std::string _deviceId;
  Ref<TelemetryPlaceholder> _placeholder;
  std::unique_ptr<IEventPublisher> _publisher;
  LogPtr _log;
};

}  // namespace plom

// Sends usage events, with their session, device and company, to the organisation. Main thread only.
#pragma once

#include <functional>
#include <memory>

#include "ExecutionContext.h"
#include "IEventPublisher.h"
#include "ILog.h"

namespace plom {

// An empty component, on which the publisher of telemetry runs its routines.
class TelemetryPlaceholder : public Component {};

class Telemetry {
 public:
  using PublisherFactory = std::function<std::unique_ptr<IEventPublisher>(TelemetryPlaceholder& hostObject)>;

  // Sets how events are sent. Call it once at start, before the first event. Without a factory, events are only logged.
  static void SetPublisherFactory(PublisherFactory factory);

  // Returns the shared instance, and creates it if necessary. Throws if there is no session or no scene root.
  static Telemetry& Instance();

  // Sends an event of this type with the data. Never throws: failures are logged.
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

// Adds the session, device and company to usage events, and sends them to the backend. Main thread only.
#pragma once

#include <functional>
#include <memory>

#include "ExecutionContext.h"
#include "IEventPublisher.h"
#include "ILog.h"

namespace plom {

// An empty component that runs the routines of the event publisher.
class TelemetryPlaceholder : public Component {};

class Telemetry {
 public:
  using PublisherFactory = std::function<std::unique_ptr<IEventPublisher>(TelemetryPlaceholder& routineHost)>;

  // Sets the factory of the event publisher. Call it once, before the first event. By default, events are only logged.
  static void SetPublisherFactory(PublisherFactory factory);

  // Returns the shared instance, and creates it if necessary. Throws if there is no session or no scene root.
  static Telemetry& Instance();

  // Sends an event of this type with the data. Never throws: failures are logged.
  void Send(std::string_view eventType, JsonMap<std::string> data = {});

 private:
  Telemetry();
  TelemetryEvent MakeEvent(std::string_view eventType, JsonMap<std::string> data) const;

  const Ref<ExecutionContext> _sessionProperties;
  const std::string _deviceId;
  Ref<TelemetryPlaceholder> _routineHost;
  std::unique_ptr<IEventPublisher> _publisher;
  LogPtr _log;
};

}  // namespace plom

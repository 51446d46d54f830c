// Interface for sending usage events.
#pragma once

#include "TelemetryEvent.h"

namespace plom {

class IEventPublisher {
 public:
  virtual ~IEventPublisher() = default;
  virtual void SendEvent(const TelemetryEvent& event) = 0;  // returns without waiting for the network
};

// Logs events instead of sending them. Ignores the frequent "user_location".
class LogEventPublisher : public IEventPublisher {
 public:
  void SendEvent(const TelemetryEvent& event) override;
};

}  // namespace plom

// Posts usage events to the backend without waiting for the answers.
#pragma once

#include "Component.h"
#include "IEventPublisher.h"
#include "RestClient.h"

namespace plom {

class HttpEventPublisher : public IEventPublisher {
 public:
  // The requests run on the host.
  HttpEventPublisher(Component& host, std::string backendServerUrl, SessionPtr executionContext);

  void SendEvent(const TelemetryEvent& event) override;

 private:
  Ref<Component> _host;
  RestClient _client;
};

}  // namespace plom

// Sends usage events to the backend and ignores the responses.
#pragma once

#include "Component.h"
#include "IEventPublisher.h"
#include "RestClient.h"

namespace plom {

class HttpEventPublisher : public IEventPublisher {
 public:
  // The host component runs the routines that send the requests.
  HttpEventPublisher(Component& host, std::string backendServerUrl, SessionPtr executionContext);

  void SendEvent(const TelemetryEvent& event) override;

 private:
  Ref<Component> _host;
  RestClient _client;
};

}  // namespace plom

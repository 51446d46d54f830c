/*
 * Posts each usage event as JSON through RestClient and runs the request as a routine on the host
 * component, so the caller neither waits for it nor sees a failure.
 */
#include "HttpEventPublisher.h"

#include "Constants.h"

namespace plom {

HttpEventPublisher::HttpEventPublisher(Component& host, std::string backendServerUrl, SessionPtr executionContext)
    : _host(&host),
      _client(std::move(backendServerUrl), std::move(executionContext),
              {{"api-version", std::string(Constants::API_VERSION)}}) {}

void HttpEventPublisher::SendEvent(const TelemetryEvent& event) {
  // No authorization, so events can also be sent before a user has signed in.
  const auto sendTask = AsTask(_client.Send({.Method = "POST",
                                             .UrlTemplate = "/api/telemetry?api-version={api-version}",
                                             .Body = ToJson(event),
                                             .IsIdempotent = true,
                                             .IsAuthorized = false}));
  RunCoroutine(sendTask, *_host);  // a failure is only logged
}

}  // namespace plom

// Asks the identity service for leave to listen to a shared receiver.
#pragma once

#include "RestClient.h"

namespace plom {

class GnssBridgeAPIClient {
 public:
  GnssBridgeAPIClient(std::string apiDomain, SessionPtr executionContext);

  // A new access token for the signed-in device.
  RoutineOf<std::string> GetAccessToken() const;

 private:
  static RoutineOf<std::string> ReadToken(RestClient client);

  RestClient _client;
};

}  // namespace plom

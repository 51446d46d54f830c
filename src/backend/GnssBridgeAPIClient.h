// Requests access to the positions of a shared receiver from the identity service.
#pragma once

#include "RestClient.h"

namespace plom {

class GnssBridgeAPIClient {
 public:
  GnssBridgeAPIClient(std::string apiDomain, SessionPtr executionContext);

  // Returns a new access token for the signed-in device.
  RoutineOf<std::string> GetAccessToken() const;

 private:
  static RoutineOf<std::string> ReadToken(RestClient client);

  RestClient _client;
};

}  // namespace plom

// Requests access tokens for the relay that shares the positions of a GNSS receiver with other devices.
#pragma once

#include "RestClient.h"

namespace plom {

class GnssBridgeAPIClient {
 public:
  GnssBridgeAPIClient(std::string apiDomain, SessionPtr executionContext);

  // Returns a new access token for the signed-in device.
  RoutineOf<std::string> GetAccessToken() const;

 private:
  static RoutineOf<std::string> RequestToken(RestClient client);

  RestClient _client;
};

}  // namespace plom

/*
 * Posts a request for a token and yields the Data member of the answer.
 */
#include "GnssBridgeAPIClient.h"

#include "Task.h"

namespace plom {
namespace {

constexpr const char* IDENTITY_CLIENT_REQUEST = "/api/gnssbridgeaccess/create";

struct GnssBridgeClientIndetityModel {
  std::string Data;  // the token
};
PLOM_DESCRIBE(GnssBridgeClientIndetityModel, Data)

}  // namespace

GnssBridgeAPIClient::GnssBridgeAPIClient(std::string apiDomain, SessionPtr executionContext)
    : _client(std::move(apiDomain), std::move(executionContext)) {}

RoutineOf<std::string> GnssBridgeAPIClient::GetAccessToken() const { return RequestToken(_client); }

// Static, with its own copy of the client: the coroutine's frame owns what it uses, so the routine
// does not depend on the GnssBridgeAPIClient that started it.
RoutineOf<std::string> GnssBridgeAPIClient::RequestToken(RestClient client) {
  // The answer contains the token itself, hence HasSecretResponse.
  RestRequest request{.Method = "POST", .UrlTemplate = IDENTITY_CLIENT_REQUEST, .HasSecretResponse = true};
  const auto tokenTask = AsTask(client.Read<GnssBridgeClientIndetityModel>(request));
  co_yield tokenTask.Run();
  const std::string token = tokenTask.Result().Data;
  co_yield token;
}

}  // namespace plom

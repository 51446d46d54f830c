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

RoutineOf<std::string> GnssBridgeAPIClient::GetAccessToken() const { return ReadToken(_client); }

RoutineOf<std::string> GnssBridgeAPIClient::ReadToken(RestClient client) {
  RestRequest request{.Method = "POST", .Resource = IDENTITY_CLIENT_REQUEST, .HasSecretResponse = true};
  const auto requesting = AsTask(client.Read<GnssBridgeClientIndetityModel>(request));
  co_yield requesting.Run();
  const std::string token = requesting.Result().Data;
  co_yield token;
}

}  // namespace plom

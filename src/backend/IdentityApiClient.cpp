#include "IdentityApiClient.h"

#include "AppSettings.h"
#include "HttpTaskFactory.h"
#include "Refusal.h"

namespace plom {
namespace {

constexpr const char* REFRESH_ACCESS_TOKEN_URL = "api/identity/refreshaccesstoken";
constexpr const char* SIGN_IN_DEVICE_URL = "api/identity/signindevice";
constexpr const char* SIGN_IN_BY_SHARED_LINK_URL = "api/identity/signinsharedlink";
constexpr const char* SIGN_IN_SUPER_DEVICE_URL = "api/identity/signinsuperdevice";
constexpr const char* SIGN_IN_SUPER_DEVICE_BY_DEVICE_ID = "api/identity/signinsuperdevicebydeviceid";

struct DeviceSignIn {
  std::string Token;
  plom::DeviceType DeviceType{};
  std::string DeviceId;
  std::string DeviceName;
};
PLOM_DESCRIBE(DeviceSignIn, Token, DeviceType, DeviceId, DeviceName)

struct SharedLinkSignIn {
  std::string SharedLinkData;
  plom::DeviceType DeviceType{};
  std::string DeviceId;
  std::string DeviceName;
};
PLOM_DESCRIBE(SharedLinkSignIn, SharedLinkData, DeviceType, DeviceId, DeviceName)

struct TokenRefresh {
  std::string Data;
};
PLOM_DESCRIBE(TokenRefresh, Data)

HttpHeaders SharedLinkHeader(const std::string& sharedLinkToken) {
  if (sharedLinkToken.empty()) return {};
  return {{"x-shared-link-token", sharedLinkToken}};
}

// Returns the identity with all its tokens: those that the service has not renewed stay valid. Throws if there is no
// new access token, as an identity without one would sign the user out.
IdentityPtr WithTokens(const IdentityPtr& identity, const std::string& refreshToken,
                       const std::string& sharedLinkToken) {
  if (!identity || identity->AccessToken.empty())
    throw std::runtime_error("The identity service returned no new access token.");
  auto complete = std::make_shared<IdentityViewModel>(*identity);
  if (complete->RefreshToken.empty()) complete->RefreshToken = refreshToken;
  if (complete->SharedLinkToken.empty()) complete->SharedLinkToken = sharedLinkToken;
  return complete;
}

RoutineOf<IdentityPtr> ReadRenewedIdentity(RoutineOf<IdentityPtr> refreshing, std::string refreshToken,
                                           std::string sharedLinkToken) {
  const auto task = AsTask(std::move(refreshing));
  co_yield task.Run();
  co_yield WithTokens(task.Result(), refreshToken, sharedLinkToken);
}

Async<IdentityPtr> ReadRenewedIdentity(Async<HttpResponsePtr> refreshing, std::string refreshToken,
                                       std::string sharedLinkToken) {
  const HttpResponsePtr response = co_await refreshing;
  if (!IsSuccessStatus(response->Status))
    throw UnexpectedStatus(
        Format("Unable to refresh access token. Response: {0} {1}", response->Status, StatusText(response->Status)),
        IsWebPage(*response) ? 0 : response->Status);
  co_return WithTokens(ParseResponse<IdentityPtr>(response->Body), refreshToken, sharedLinkToken);
}

}  // namespace

IdentityApiClient::IdentityApiClient(std::string apiDomain, SessionPtr executionContext)
    : _client(std::move(apiDomain), std::move(executionContext)) {}

RoutineOf<IdentityPtr> IdentityApiClient::SignInDeviceCoroutine(const std::string& secureLink, bool superDevice,
                                                                DeviceType deviceType, const std::string& deviceId,
                                                                const std::string& deviceName) const {
  return Post(superDevice ? SIGN_IN_SUPER_DEVICE_URL : SIGN_IN_DEVICE_URL,
              ToJson(DeviceSignIn{secureLink, deviceType, deviceId, deviceName}));
}

RoutineOf<IdentityPtr> IdentityApiClient::SignInBySharedLink(const std::string& sharedLinkData, DeviceType deviceType,
                                                             const std::string& deviceId,
                                                             const std::string& deviceName) const {
  return Post(SIGN_IN_BY_SHARED_LINK_URL, ToJson(SharedLinkSignIn{sharedLinkData, deviceType, deviceId, deviceName}));
}

RoutineOf<IdentityPtr> IdentityApiClient::SignInSuperDeviceByDeviceId(DeviceType deviceType,
                                                                      const std::string& deviceId,
                                                                      const std::string& deviceName) const {
  const std::string& token = AppSettings::Instance().DeviceSignInToken;
  return Post(SIGN_IN_SUPER_DEVICE_BY_DEVICE_ID, ToJson(DeviceSignIn{token, deviceType, deviceId, deviceName}));
}

RoutineOf<IdentityPtr> IdentityApiClient::RefreshAccessToken(const std::string& refreshToken,
                                                             const std::string& sharedLinkToken) const {
  return ReadRenewedIdentity(Post(REFRESH_ACCESS_TOKEN_URL, ToJson(TokenRefresh{refreshToken}), sharedLinkToken),
                             refreshToken, sharedLinkToken);
}

Async<IdentityPtr> IdentityApiClient::RefreshAccessTokenAsync(std::string refreshToken, std::string sharedLinkToken,
                                                              std::stop_token stop) const {
  constexpr bool HAS_SECRET_RESPONSE = true;
  HttpRequest request = _client.Build({.Method = "POST",
                                       .Resource = REFRESH_ACCESS_TOKEN_URL,
                                       .Headers = SharedLinkHeader(sharedLinkToken),
                                       .Body = ToJson(TokenRefresh{refreshToken}),
                                       .ContentType = JSON_IN_UTF8});
  return ReadRenewedIdentity(
      HttpTaskFactory::CreateHttpTask(std::move(request), _client.Session(), std::move(stop), HAS_SECRET_RESPONSE),
      std::move(refreshToken), std::move(sharedLinkToken));
}

RoutineOf<IdentityPtr> IdentityApiClient::Post(const char* resource, std::string body,
                                               const std::string& sharedLinkToken) const {
  return _client.Read<IdentityPtr>({.Method = "POST",
                                    .Resource = resource,
                                    .Headers = SharedLinkHeader(sharedLinkToken),
                                    .Body = std::move(body),
                                    .IsAuthorized = false,
                                    .HasSecretResponse = true});
}

}  // namespace plom

/*
 * Sends the sign-in and token-refresh requests of the identity service and turns the responses
 * into identities. The sign-in methods and RefreshAccessToken write a JSON body and hand it to
 * RequestIdentity, which sends it without authorization and marks the response as secret.
 * RefreshAccessTokenAsync builds its own request instead, because it returns an Async operation
 * with a stop token. Both refresh paths end in AddMissingTokens, which insists on an access token
 * and carries over previous tokens that the response left out.
 */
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

// Body of two sign-in requests. SignInDeviceCoroutine puts the secure link into Token, and
// SignInSuperDeviceByDeviceId puts the token from the app settings there.
struct DeviceSignInRequest {
  std::string Token;
  plom::DeviceType DeviceType{};
  std::string DeviceId;
  std::string DeviceName;
};
PLOM_DESCRIBE(DeviceSignInRequest, Token, DeviceType, DeviceId, DeviceName)

struct SharedLinkSignInRequest {
  std::string SharedLinkData;
  plom::DeviceType DeviceType{};
  std::string DeviceId;
  std::string DeviceName;
};
PLOM_DESCRIBE(SharedLinkSignInRequest, SharedLinkData, DeviceType, DeviceId, DeviceName)

struct TokenRefreshRequest {
  std::string Data;  // the refresh token
};
PLOM_DESCRIBE(TokenRefreshRequest, Data)

HttpHeaders SharedLinkHeader(const std::string& sharedLinkToken) {
  // Without a shared link the header is left out entirely, instead of being sent with an empty
  // value.
  if (sharedLinkToken.empty()) return {};
  return {{"x-shared-link-token", sharedLinkToken}};
}

// Returns the renewed identity. If it lacks the refresh token or the shared-link token, adds the previous one, which
// stays valid. Throws if there is no access token, as an identity without it would sign the user out.
IdentityPtr AddMissingTokens(const IdentityPtr& identity, const std::string& refreshToken,
                             const std::string& sharedLinkToken) {
  // Checked before anything is copied, so a null identity is not dereferenced below.
  if (!identity || identity->AccessToken.empty())
    throw std::runtime_error("The identity service returned no new access token.");
  // Works on a copy, so the identity that was passed in stays unchanged. For example, a response
  // with a new access token but no refresh token yields the new access token together with the
  // refresh token that was sent.
  auto completeIdentity = std::make_shared<IdentityViewModel>(*identity);
  if (completeIdentity->RefreshToken.empty()) completeIdentity->RefreshToken = refreshToken;
  if (completeIdentity->SharedLinkToken.empty()) completeIdentity->SharedLinkToken = sharedLinkToken;
  return completeIdentity;
}

// The tokens are taken by value because this coroutine uses them after it has been suspended, when
// a caller's strings may be gone.
RoutineOf<IdentityPtr> LoadRenewedIdentity(RoutineOf<IdentityPtr> renewalRequest, std::string refreshToken,
                                           std::string sharedLinkToken) {
  const auto renewalTask = AsTask(std::move(renewalRequest));
  co_yield renewalTask.Run();
  co_yield AddMissingTokens(renewalTask.Result(), refreshToken, sharedLinkToken);
}

Async<IdentityPtr> LoadRenewedIdentity(Async<HttpResponsePtr> renewalRequest, std::string refreshToken,
                                       std::string sharedLinkToken) {
  // This overload receives the raw response, so it has to check the status and parse the body
  // itself before the tokens are completed.
  const HttpResponsePtr response = co_await renewalRequest;
  // The message keeps the real status, but for a web page the exception carries 0 instead. Code
  // that reacts to the exception's status therefore does not mistake a page's 401, for example,
  // for an answer of the identity service.
  if (!IsSuccessStatus(response->Status))
    throw UnexpectedStatus(
        Format("Unable to refresh access token. Response: {0} {1}", response->Status, StatusText(response->Status)),
        IsWebPage(*response) ? 0 : response->Status);
  co_return AddMissingTokens(ParseResponse<IdentityPtr>(response->Body), refreshToken, sharedLinkToken);
}

}  // namespace

IdentityApiClient::IdentityApiClient(std::string apiDomain, SessionPtr executionContext)
    : _client(std::move(apiDomain), std::move(executionContext)) {}

RoutineOf<IdentityPtr> IdentityApiClient::SignInDeviceCoroutine(const std::string& secureLink, bool superDevice,
                                                                DeviceType deviceType, const std::string& deviceId,
                                                                const std::string& deviceName) const {
  // The body is written before this method returns, so the reference parameters need not outlive
  // the call.
  return RequestIdentity(superDevice ? SIGN_IN_SUPER_DEVICE_URL : SIGN_IN_DEVICE_URL,
                         ToJson(DeviceSignInRequest{secureLink, deviceType, deviceId, deviceName}));
}

RoutineOf<IdentityPtr> IdentityApiClient::SignInBySharedLink(const std::string& sharedLinkData, DeviceType deviceType,
                                                             const std::string& deviceId,
                                                             const std::string& deviceName) const {
  return RequestIdentity(SIGN_IN_BY_SHARED_LINK_URL,
                         ToJson(SharedLinkSignInRequest{sharedLinkData, deviceType, deviceId, deviceName}));
}

RoutineOf<IdentityPtr> IdentityApiClient::SignInSuperDeviceByDeviceId(DeviceType deviceType,
                                                                      const std::string& deviceId,
                                                                      const std::string& deviceName) const {
  // Read at the time of the call, so a changed setting applies to the next sign-in.
  const std::string& signInToken = AppSettings::Instance().DeviceSignInToken;
  return RequestIdentity(SIGN_IN_SUPER_DEVICE_BY_DEVICE_ID,
                         ToJson(DeviceSignInRequest{signInToken, deviceType, deviceId, deviceName}));
}

RoutineOf<IdentityPtr> IdentityApiClient::RefreshAccessToken(const std::string& refreshToken,
                                                             const std::string& sharedLinkToken) const {
  // The shared-link token is used twice: as a request header, and as the fallback if the response
  // has none.
  return LoadRenewedIdentity(
      RequestIdentity(REFRESH_ACCESS_TOKEN_URL, ToJson(TokenRefreshRequest{refreshToken}), sharedLinkToken),
      refreshToken, sharedLinkToken);
}

Async<IdentityPtr> IdentityApiClient::RefreshAccessTokenAsync(std::string refreshToken, std::string sharedLinkToken,
                                                              std::stop_token stop) const {
  constexpr bool HAS_SECRET_RESPONSE = true;
  // The request gets its own copy of the refresh token here. This must come before the return
  // statement, which moves both tokens away.
  HttpRequest request = _client.Build({.Method = "POST",
                                       .UrlTemplate = REFRESH_ACCESS_TOKEN_URL,
                                       .Headers = SharedLinkHeader(sharedLinkToken),
                                       .Body = ToJson(TokenRefreshRequest{refreshToken}),
                                       .ContentType = JSON_UTF8_CONTENT_TYPE});
  return LoadRenewedIdentity(HttpTaskFactory::CreateHttpTask(std::move(request), _client.SessionProperties(),
                                                             std::move(stop), HAS_SECRET_RESPONSE),
                             std::move(refreshToken), std::move(sharedLinkToken));
}

RoutineOf<IdentityPtr> IdentityApiClient::RequestIdentity(const char* urlTemplate, std::string body,
                                                          const std::string& sharedLinkToken) const {
  // No authorization is requested, since a sign-in has no access token yet and a refresh is there
  // to replace the old one. Sign-ins leave sharedLinkToken at its default and so send no
  // shared-link header.
  return _client.Read<IdentityPtr>({.Method = "POST",
                                    .UrlTemplate = urlTemplate,
                                    .Headers = SharedLinkHeader(sharedLinkToken),
                                    .Body = std::move(body),
                                    .IsAuthorized = false,
                                    .HasSecretResponse = true});
}

}  // namespace plom

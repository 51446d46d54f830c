// Signs the device in and renews its access token.
#pragma once

#include "RestClient.h"

namespace plom {

// The sign-in methods return null for an empty response. The refresh methods throw if the response has no access token.
class IdentityApiClient {
 public:
  IdentityApiClient(std::string apiDomain, SessionPtr executionContext);

  RoutineOf<IdentityPtr> SignInDeviceCoroutine(const std::string& secureLink, bool superDevice, DeviceType deviceType,
                                               const std::string& deviceId, const std::string& deviceName) const;
  RoutineOf<IdentityPtr> SignInBySharedLink(const std::string& sharedLinkData, DeviceType deviceType,
                                            const std::string& deviceId, const std::string& deviceName) const;
  RoutineOf<IdentityPtr> SignInSuperDeviceByDeviceId(DeviceType deviceType, const std::string& deviceId,
                                                     const std::string& deviceName) const;
  RoutineOf<IdentityPtr> RefreshAccessToken(const std::string& refreshToken, const std::string& sharedLinkToken) const;
  Async<IdentityPtr> RefreshAccessTokenAsync(std::string refreshToken, std::string sharedLinkToken,
                                             std::stop_token stop) const;

 private:
  RoutineOf<IdentityPtr> RequestIdentity(const char* urlTemplate, std::string body,
                                         const std::string& sharedLinkToken = {}) const;

  RestClient _client;
};

}  // namespace plom

// Signs the device in and out, renews its access token, and knows what kind of device it is.
#pragma once

#include "CompaniesManager.h"
#include "EncryptedXmlSerializer.h"
#include "IdentityApiClient.h"

namespace plom {

enum class DeviceRole : std::uint8_t { Device, SuperDevice };  // a super device works for every company
PLOM_DESCRIBE_ENUM(DeviceRole, Device, SuperDevice)

// The identity stands in the session under "IdentityData" from the first sign-in on; signing out leaves an empty one.
class IdentityManager : public Component {
 public:
  IdentityManager(const std::string& identityServerUrl, SessionPtr session, EncryptedXmlSerializer storage,
                  Ref<CompaniesManager> companies);

  // Each yields the new IdentityPtr, after the device's companies have been loaded.
  Routine SignIn(const std::string& signInToken, const std::string& companySlug) const;
  Routine SignInBySharedLink(const std::string& sharedLinkData) const;  // not remembered after a restart
  Routine SignInByDeviceId() const;
  Routine AccessTokenRefresh(const std::string& refreshToken) const;

  std::string GetDeviceRefreshToken() const;  // empty for none
  void SignOut() const;

  DeviceRole GetDeviceRole() const;  // std::invalid_argument before the first sign-in
  Routine LoadDeviceCompanies() const;

  static bool IsSignInTokenForSuperdevice(std::string_view companySlug);

 private:
  enum class Remember { No, Yes };
  static Routine SignInBy(const IdentityManager* manager, Routine request, Remember remember);
  static Routine Refresh(const IdentityManager* manager, Routine request);
  void SaveRefreshToken(const std::string& refreshToken) const;
  std::string RefreshTokenKey() const;
  DeviceType GetDeviceType() const { return _session->GetProperty<DeviceType>("DeviceType"); }
  std::string Text(std::string_view property) const { return _session->GetProperty<std::string>(property); }

  IdentityApiClient _identityApiClient;
  SessionPtr _session;
  EncryptedXmlSerializer _storage;
  Ref<CompaniesManager> _companiesManager;
};

}  // namespace plom

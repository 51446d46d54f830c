// Signs the device in and out, refreshes its access token, and returns its role.
#pragma once

#include "CompaniesManager.h"
#include "EncryptedXmlSerializer.h"
#include "IdentityApiClient.h"

namespace plom {

enum class DeviceRole : std::uint8_t { Device, SuperDevice };  // a super device has access to all companies
PLOM_DESCRIBE_ENUM(DeviceRole, Device, SuperDevice)

// Stores the identity in the session property "IdentityData". Signing out replaces the identity by an empty one.
class IdentityManager : public Component {
 public:
  IdentityManager(const std::string& identityServerUrl, std::shared_ptr<SignInSession> session,
                  EncryptedXmlSerializer storage, Ref<CompaniesManager> companiesManager);

  // The sign-in functions and AccessTokenRefresh() yield the new identity. Call LoadDeviceCompanies() afterwards.
  RoutineOf<IdentityPtr> SignIn(const std::string& signInToken, const std::string& companySlug);
  RoutineOf<IdentityPtr> SignInBySharedLink(const std::string& sharedLinkData);  // lasts until a restart
  RoutineOf<IdentityPtr> SignInByDeviceId();
  RoutineOf<IdentityPtr> AccessTokenRefresh(const std::string& refreshToken);

  // Starts a transaction, in which the user can sign in with another identity. Until a company has been activated, the
  // rest of the application uses the previous identity and companies, and the stored token stays the same.
  // RollBackTransaction() discards the new identity.
  void BeginTransaction();
  void RollBackTransaction();

  // Returns the refresh token of the current identity. If it has none, returns the refresh token that is stored on the
  // phone, or an empty text.
  std::string GetDeviceRefreshToken() const;
  void SignOut();
  void ClearIdentity();  // keeps the stored refresh token, which can be tried again

  IdentityPtr Identity() const;      // throws std::invalid_argument before the first sign-in
  DeviceRole GetDeviceRole() const;  // throws std::invalid_argument before the first sign-in
  // True if all these conditions are met:
  //  - The service has refused a request of this identity as forbidden or not found.
  //  - The identity has teams, but the active team is not one of them.
  //  - The device is not a super device.
  bool HasLostTeamAccess() const;
  Routine LoadDeviceCompanies() const;

  static bool IsSignInTokenForSuperdevice(std::string_view companySlug);

  void OnCreated() override;

 private:
  enum class SaveToken { No, Yes };
  static RoutineOf<IdentityPtr> RunSignInRequest(IdentityManager* manager, RoutineOf<IdentityPtr> request,
                                                 SaveToken saveToken);
  static RoutineOf<IdentityPtr> RefreshIdentity(IdentityManager* manager, RoutineOf<IdentityPtr> request);
  void SaveRefreshToken();
  std::string RefreshTokenKey() const;
  DeviceType GetDeviceType() const { return _signInSession->GetProperty<DeviceType>("DeviceType"); }
  std::string SessionPropertyText(std::string_view property) const {
    return _signInSession->GetProperty<std::string>(property);
  }

  IdentityApiClient _identityApiClient;
  std::shared_ptr<SignInSession> _signInSession;
  EncryptedXmlSerializer _encryptedStorage;
  Ref<CompaniesManager> _companiesManager;
  std::string _refreshTokenToSave;  // of a new sign-in, until the transaction ends; otherwise empty
};

}  // namespace plom

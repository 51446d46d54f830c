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
  IdentityManager(const std::string& identityServerUrl, std::shared_ptr<SignInSession> session,
                  EncryptedXmlSerializer storage, Ref<CompaniesManager> companies);

  // Each yields the new identity. LoadDeviceCompanies follows.
  RoutineOf<IdentityPtr> SignIn(const std::string& signInToken, const std::string& companySlug);
  RoutineOf<IdentityPtr> SignInBySharedLink(const std::string& sharedLinkData);  // not remembered after a restart
  RoutineOf<IdentityPtr> SignInByDeviceId();
  RoutineOf<IdentityPtr> AccessTokenRefresh(const std::string& refreshToken);

  // Whoever signs in from now on does so for good only when a company has been chosen. Until then the application and
  // the phone keep the identity and companies of before, and RollBackTransaction brings them back here.
  void BeginTransaction();
  void RollBackTransaction();

  // Of the present identity, else of whom the phone remembers; empty for none.
  std::string GetDeviceRefreshToken() const;
  void SignOut();
  void Forget();  // for this run only: the next start tries the stored token again

  IdentityPtr Identity() const;      // std::invalid_argument before the first sign-in
  DeviceRole GetDeviceRole() const;  // the same
  // It was forbidden something, or that was not found, and it works for other teams than the active one.
  bool HasLostTeamAccess() const;
  Routine LoadDeviceCompanies() const;

  static bool IsSignInTokenForSuperdevice(std::string_view companySlug);

  void OnCreated() override;

 private:
  enum class Remember { No, Yes };
  static RoutineOf<IdentityPtr> SignInBy(IdentityManager* manager, RoutineOf<IdentityPtr> request, Remember remember);
  static RoutineOf<IdentityPtr> Refresh(IdentityManager* manager, RoutineOf<IdentityPtr> request);
  void SaveRefreshToken();
  std::string RefreshTokenKey() const;
  DeviceType GetDeviceType() const { return _session->GetProperty<DeviceType>("DeviceType"); }
  std::string Text(std::string_view property) const { return _session->GetProperty<std::string>(property); }

  IdentityApiClient _identityApiClient;
  std::shared_ptr<SignInSession> _session;
  EncryptedXmlSerializer _storage;
  Ref<CompaniesManager> _companiesManager;
  std::string _refreshTokenToSave;  // once its sign-in holds for good; empty for none
};

}  // namespace plom

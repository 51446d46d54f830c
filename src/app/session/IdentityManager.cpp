#include "IdentityManager.h"

#include "EngineLog.h"

namespace plom {
namespace {

constexpr const char* REFRESH_TOKEN_KEY_PREFIX = "refreshToken";
constexpr std::string_view SUPER_DEVICE_ROLE_NAME = "SuperDevice";
constexpr std::string_view SYSTEM_ACCESS_TYPE = "system";  // the company of tokens for super devices
constexpr std::string_view IDENTITY_PROPERTY = "IdentityData";

IdentityPtr IdentityOf(const Task<IdentityPtr>& request) {
  IdentityPtr identity = request.Result();
  if (!identity) throw std::runtime_error("The identity service answered without an identity.");
  return identity;
}

}  // namespace

IdentityManager::IdentityManager(const std::string& identityServerUrl, SessionPtr session,
                                 EncryptedXmlSerializer storage, Ref<CompaniesManager> companies)
    : _identityApiClient(identityServerUrl, session),
      _session(std::move(session)),
      _storage(std::move(storage)),
      _companiesManager(std::move(companies)) {}

Routine IdentityManager::SignIn(const std::string& signInToken, const std::string& companySlug) const {
  return SignInBy(this,
                  _identityApiClient.SignInDeviceCoroutine(signInToken, IsSignInTokenForSuperdevice(companySlug),
                                                           GetDeviceType(), Text("DeviceId"), Text("DeviceName")),
                  Remember::Yes);
}

Routine IdentityManager::SignInBySharedLink(const std::string& sharedLinkData) const {
  return SignInBy(
      this,
      _identityApiClient.SignInBySharedLink(sharedLinkData, GetDeviceType(), Text("DeviceId"), Text("DeviceName")),
      Remember::No);
}

Routine IdentityManager::SignInByDeviceId() const {
  return SignInBy(this,
                  _identityApiClient.SignInSuperDeviceByDeviceId(GetDeviceType(), Text("DeviceId"), Text("DeviceName")),
                  Remember::Yes);
}

// Nothing is stored: the token that was used stays the device's.
Routine IdentityManager::AccessTokenRefresh(const std::string& refreshToken) const {
  return Refresh(this, _identityApiClient.RefreshAccessToken(refreshToken, {}));
}

Routine IdentityManager::Refresh(const IdentityManager* manager, Routine request) {
  const auto refreshing = AsTask<IdentityPtr>(std::move(request));
  co_yield refreshing.Run();
  const IdentityPtr identity = IdentityOf(refreshing);
  manager->_session->SetProperty(IDENTITY_PROPERTY, identity);
  co_yield manager->LoadDeviceCompanies();
  co_yield identity;
}

Routine IdentityManager::SignInBy(const IdentityManager* manager, Routine request, Remember remember) {
  const auto signingIn = AsTask<IdentityPtr>(std::move(request));
  co_yield signingIn.Run();
  const IdentityPtr identity = IdentityOf(signingIn);
  WriteLog(LogKind::Info, "Sign in process successfully finished.");
  manager->_session->SetProperty(IDENTITY_PROPERTY, identity);
  if (remember == Remember::Yes) manager->SaveRefreshToken(identity->RefreshToken);
  co_yield manager->LoadDeviceCompanies();
  co_yield identity;
}

// Whoever has signed in stays so for this run, even if the phone cannot keep the token.
void IdentityManager::SaveRefreshToken(const std::string& refreshToken) const {
  try {
    _storage.Save(RefreshTokenKey(), refreshToken);
  } catch (const std::exception& error) {
    WriteLog(LogKind::Error, std::string("The sign-in will not survive a restart. ") + error.what());
  }
}

std::string IdentityManager::GetDeviceRefreshToken() const {
  IdentityPtr identity;
  if (_session->TryGetProperty(IDENTITY_PROPERTY, identity)) return identity->RefreshToken;
  return _storage.Load(RefreshTokenKey()).value_or("");
}

void IdentityManager::SignOut() const {
  _session->SetProperty(IDENTITY_PROPERTY, IdentityPtr(std::make_shared<IdentityViewModel>()));
  _storage.Remove(RefreshTokenKey());
}

DeviceRole IdentityManager::GetDeviceRole() const {
  const auto identity = _session->GetProperty<IdentityPtr>(IDENTITY_PROPERTY);
  const auto isSuper = [](const std::string& role) { return EqualsIgnoreCase(role, SUPER_DEVICE_ROLE_NAME); };
  return std::any_of(identity->Roles.begin(), identity->Roles.end(), isSuper) ? DeviceRole::SuperDevice
                                                                              : DeviceRole::Device;
}

Routine IdentityManager::LoadDeviceCompanies() const {
  if (GetDeviceRole() == DeviceRole::SuperDevice) return _companiesManager->SuperDeviceCompaniesLoading();
  const auto identity = _session->GetProperty<IdentityPtr>(IDENTITY_PROPERTY);
  return _companiesManager->DeviceCompaniesLoading(identity->CompaniesSlugs, identity->TeamSlugsPerCompany);
}

bool IdentityManager::IsSignInTokenForSuperdevice(std::string_view companySlug) {
  return EqualsIgnoreCase(companySlug, SYSTEM_ACCESS_TYPE);
}

std::string IdentityManager::RefreshTokenKey() const {
  return REFRESH_TOKEN_KEY_PREFIX + PercentEncode(Text("DeviceId"));
}

}  // namespace plom

/*
 * Turns the answers of the identity service into the session's current identity, and keeps the
 * refresh token that restores the sign-in after a restart. The sign-in requests share one path,
 * which stores the identity in the session and sets its refresh token aside, while a refresh only
 * replaces the identity. Outside a transaction, the token goes to the encrypted storage at once;
 * inside one, it waits until a company becomes active, or a rollback drops it. The device role and
 * the loading of companies read the session's identity, so one must be set before.
 */
#include "IdentityManager.h"

#include "EngineLog.h"

namespace plom {
namespace {

constexpr const char* REFRESH_TOKEN_KEY_PREFIX = "refreshToken";
constexpr std::string_view SUPER_DEVICE_ROLE_NAME = "SuperDevice";
constexpr std::string_view SYSTEM_ACCESS_TYPE = "system";  // the company slug in sign-in links of super devices
constexpr std::string_view IDENTITY_PROPERTY = "IdentityData";

IdentityPtr IdentityFromResponse(const Task<IdentityPtr>& identityTask) {
  IdentityPtr identity = identityTask.Result();
  if (!identity) throw std::runtime_error("The response has no identity.");
  return identity;
}

}  // namespace

// The API client gets a copy of the session pointer before the manager moves it. Members are
// initialised in the order of their declaration, so _identityApiClient must stay declared before
// _signInSession.
IdentityManager::IdentityManager(const std::string& identityServerUrl, std::shared_ptr<SignInSession> session,
                                 EncryptedXmlSerializer storage, Ref<CompaniesManager> companiesManager)
    : _identityApiClient(identityServerUrl, session),
      _signInSession(std::move(session)),
      _encryptedStorage(std::move(storage)),
      _companiesManager(std::move(companiesManager)) {}

void IdentityManager::OnCreated() {
  // Saves a token that was held back during a transaction.
  _companiesManager->OnActiveCompanyUpdated.AddListener(this, &IdentityManager::SaveRefreshToken);
}

// The company slug only decides whether this is a super device sign-in: "System" gives true, the
// slug of a company gives false.
RoutineOf<IdentityPtr> IdentityManager::SignIn(const std::string& signInToken, const std::string& companySlug) {
  return RunSignInRequest(
      this,
      _identityApiClient.SignInDeviceCoroutine(signInToken, IsSignInTokenForSuperdevice(companySlug), GetDeviceType(),
                                               SessionPropertyText("DeviceId"), SessionPropertyText("DeviceName")),
      SaveToken::Yes);
}

RoutineOf<IdentityPtr> IdentityManager::SignInBySharedLink(const std::string& sharedLinkData) {
  return RunSignInRequest(
      this,
      _identityApiClient.SignInBySharedLink(sharedLinkData, GetDeviceType(), SessionPropertyText("DeviceId"),
                                            SessionPropertyText("DeviceName")),
      SaveToken::No);
}

RoutineOf<IdentityPtr> IdentityManager::SignInByDeviceId() {
  return RunSignInRequest(this,
                          _identityApiClient.SignInSuperDeviceByDeviceId(
                              GetDeviceType(), SessionPropertyText("DeviceId"), SessionPropertyText("DeviceName")),
                          SaveToken::Yes);
}

// Refreshes the identity. The refresh token that is stored on the phone and a guest's shared link stay the same.
RoutineOf<IdentityPtr> IdentityManager::AccessTokenRefresh(const std::string& refreshToken) {
  IdentityPtr currentIdentity;
  _signInSession->TryGetProperty(IDENTITY_PROPERTY, currentIdentity);
  return RefreshIdentity(this, _identityApiClient.RefreshAccessToken(
                                   refreshToken, currentIdentity ? currentIdentity->SharedLinkToken : ""));
}

RoutineOf<IdentityPtr> IdentityManager::RefreshIdentity(IdentityManager* manager, RoutineOf<IdentityPtr> request) {
  const auto refreshTask = AsTask(std::move(request));
  co_yield refreshTask.Run();
  // Throws on a response without an identity, before the session changes, so the previous identity
  // stays.
  const IdentityPtr identity = IdentityFromResponse(refreshTask);
  manager->_signInSession->SetProperty(IDENTITY_PROPERTY, identity);
  co_yield identity;
}

RoutineOf<IdentityPtr> IdentityManager::RunSignInRequest(IdentityManager* manager, RoutineOf<IdentityPtr> request,
                                                         SaveToken saveToken) {
  const auto signInTask = AsTask(std::move(request));
  co_yield signInTask.Run();
  const IdentityPtr identity = IdentityFromResponse(signInTask);
  WriteLog(LogKind::Info, "Sign in process successfully finished.");
  manager->_signInSession->SetProperty(IDENTITY_PROPERTY, identity);
  // For a shared link, this also discards a token that is still waiting from an earlier sign-in.
  manager->_refreshTokenToSave = saveToken == SaveToken::Yes ? identity->RefreshToken : "";
  if (!manager->_signInSession->IsInTransaction()) manager->SaveRefreshToken();
  co_yield identity;
}

void IdentityManager::BeginTransaction() {
  _companiesManager->StopLoading();
  _signInSession->BeginTransaction();
}

void IdentityManager::RollBackTransaction() {
  if (!_signInSession->IsInTransaction()) return;
  _signInSession->RollBack();
  // Without this, the next activation of a company would save the token of the sign-in that was
  // rolled back.
  _refreshTokenToSave.clear();
  _companiesManager->ResumeLoading();
}

// Saves the new refresh token on the phone, if there is one. If this fails, the sign-in is lost at the next restart.
void IdentityManager::SaveRefreshToken() {
  // Empties the field first, so later company updates write nothing, and a failed save is not
  // repeated.
  const std::string refreshToken = std::exchange(_refreshTokenToSave, {});
  if (refreshToken.empty()) return;
  try {
    _encryptedStorage.Save(RefreshTokenKey(), refreshToken);
  } catch (const std::exception& error) {
    WriteLog(LogKind::Error, std::string("The sign-in will be lost at the next restart. ") + error.what());
  }
}

// The token of the current identity comes first, then the stored one, then an empty string. After
// a guest's sign-in this can be the guest's token, although the phone stores another.
std::string IdentityManager::GetDeviceRefreshToken() const {
  IdentityPtr identity;
  _signInSession->TryGetProperty(IDENTITY_PROPERTY, identity);
  if (identity && !identity->RefreshToken.empty()) return identity->RefreshToken;
  return _encryptedStorage.Load(RefreshTokenKey()).value_or("");
}

void IdentityManager::SignOut() {
  ClearIdentity();
  _encryptedStorage.Remove(RefreshTokenKey());
}

// Leaves the stored refresh token in place, unlike SignOut. The new identity is empty rather than
// null, because GetDeviceRole and LoadDeviceCompanies dereference it; without roles, it counts as
// Device.
void IdentityManager::ClearIdentity() {
  _companiesManager->StopLoading();
  _signInSession->SetProperty(IDENTITY_PROPERTY, IdentityPtr(std::make_shared<IdentityViewModel>()));
}

IdentityPtr IdentityManager::Identity() const { return _signInSession->GetProperty<IdentityPtr>(IDENTITY_PROPERTY); }

DeviceRole IdentityManager::GetDeviceRole() const {
  const IdentityPtr identity = Identity();
  const auto isSuperDeviceRole = [](const std::string& role) { return EqualsIgnoreCase(role, SUPER_DEVICE_ROLE_NAME); };
  return std::any_of(identity->Roles.begin(), identity->Roles.end(), isSuperDeviceRole) ? DeviceRole::SuperDevice
                                                                                        : DeviceRole::Device;
}

// True if the refused identity is still the current one and has teams, but not the active team.
// With the teams {a: [x], b: []}, the active team a/y gives true and a/x gives false. If all lists
// are empty, the result is false.
bool IdentityManager::HasLostTeamAccess() const {
  IdentityPtr currentIdentity, forbiddenIdentity;
  CompanyPtr activeCompany;
  _signInSession->TryGetProperty(IDENTITY_PROPERTY, currentIdentity);
  _signInSession->TryGetProperty("ForbiddenIdentity", forbiddenIdentity);
  _signInSession->TryGetProperty("ActiveCompany", activeCompany);
  // Compares the pointers, not the contents, so a refusal no longer counts once another identity
  // object is set. The null check must come before GetDeviceRole, which needs an identity.
  if (!currentIdentity || currentIdentity != forbiddenIdentity || !activeCompany ||
      GetDeviceRole() == DeviceRole::SuperDevice)
    return false;
  const auto& teamSlugsPerCompany = currentIdentity->TeamSlugsPerCompany;
  const bool hasAnyTeam =
      std::ranges::any_of(teamSlugsPerCompany, [](const auto& entry) { return !entry.second.empty(); });
  const auto* activeCompanyTeamSlugs = FindByKey(teamSlugsPerCompany, activeCompany->Slug);
  return hasAnyTeam &&
         (!activeCompanyTeamSlugs || std::ranges::count(*activeCompanyTeamSlugs, activeCompany->TeamSlug) == 0);
}

// Not a coroutine itself: the role and the lists are read at the call, not when the returned
// routine runs.
Routine IdentityManager::LoadDeviceCompanies() const {
  if (GetDeviceRole() == DeviceRole::SuperDevice) return _companiesManager->SuperDeviceCompaniesLoading();
  const IdentityPtr identity = Identity();
  return _companiesManager->DeviceCompaniesLoading(identity->CompaniesSlugs, identity->TeamSlugsPerCompany);
}

bool IdentityManager::IsSignInTokenForSuperdevice(std::string_view companySlug) {
  return EqualsIgnoreCase(companySlug, SYSTEM_ACCESS_TYPE);
}

// The key depends on the device ID, so a token saved under one ID is not found under another. The
// ID "a b" gives "refreshTokena%20b".
std::string IdentityManager::RefreshTokenKey() const {
  return REFRESH_TOKEN_KEY_PREFIX + PercentEncode(SessionPropertyText("DeviceId"));
}

}  // namespace plom

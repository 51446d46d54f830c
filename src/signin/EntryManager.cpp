#include "EntryManager.h"

#include "CompanyButtonController.h"
#include "Constants.h"
#include "EngineLog.h"
#include "ExecutionContext.h"
#include "Localisation.h"
#include "NotificationManager.h"
#include "NotifyUser.h"
#include "Phone.h"
#include "Refusal.h"
#include "RetryPause.h"
#include "Scene.h"
#include "Screens.h"
#include "System.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

constexpr char QR_CODE_RESULT_SPLIT_SYMBOL = '|';
constexpr const char* REQUEST_FAILED = "SystemMessages/did_not_work";
constexpr double QR_CODE_RETRY_SECONDS = 3;

// Parses "token|company|team". Ignores all further parts.
SignInTokenData ReadQrCode(const std::string& text) {
  const std::vector<std::string> parts = Split(text, QR_CODE_RESULT_SPLIT_SYMBOL);
  if (parts.size() < 3) throw std::runtime_error("This is not a sign-in code.");
  return {parts[0], parts[1], parts[2], SignInTokenType::OneTimeToken};
}

using Team = std::pair<std::string, std::string>;  // the slugs of the company and the team

// Returns the identity's only team. Empty if there are several teams or none.
std::optional<Team> OnlyTeamOf(const IdentityViewModel& identity) {
  std::set<Team> teams;
  for (const std::string& company : identity.CompaniesSlugs)
    if (const auto* slugs = FindIn(identity.TeamSlugsPerCompany, company))
      for (const std::string& slug : *slugs) teams.emplace(company, slug);
  return teams.size() == 1 ? std::optional(*teams.begin()) : std::nullopt;
}

}  // namespace

EntryManager::EntryManager()
    : _fsm(this, EntryState::TokenRefreshing, "EntryManager"), _log(LogManager::GetLogger<EntryManager>()) {}

const char* EntryManager::RefusalTextKeyOf(const SignInTokenData& token) {
  return token.Type == SignInTokenType::SharedLink ? "SignIn/shared_link_refused" : "SignIn/token_refused";
}

void EntryManager::InitData(Ref<QrCodeDetector> qrCodeDetector, std::shared_ptr<IExternalSignInRequestAdapter> adapter,
                            TaskType task) {
  ThrowIfEmpty(qrCodeDetector, "qrCodeDetector");
  ThrowIfEmpty(adapter, "externalSignInRequestAdapter");
  _qrCodeDetector = std::move(qrCodeDetector);
  _signInRequestAdapter = std::move(adapter);
  _taskType = task;
}

void EntryManager::OnFirstFrame() {
  if (_hasSignInEnded) return;
  _log->LogInfo("Start.");
  _identityManager = &SingletonOf<IdentityManager>();
  _companiesManager = &SingletonOf<CompaniesManager>();
  ExecutionContext::Instance().TryGetProperty("ActiveCompany", _previousCompany);
  _loader = &SceneObject::Create("SignInLoader")->Add<LoaderController>();
  _loader->WithTimoutNotification = true;  // keeps the loader visible after its timeout
  _companiesManager->OnActiveCompanyUpdated.AddListener(this, &EntryManager::CompanyActivated);
  if (_taskType == TaskType::AddingCompany) _identityManager->BeginTransaction();
  BuildStateMachine();
  StartRoutine(_fsm.StartFsm());
}

void EntryManager::BuildStateMachine() {
  using enum EntryState;
  using Event = EntryEvent;
  _fsm.CreateState(TokenRefreshing).Enter(&EntryManager::RefreshToken);
  _fsm.CreateState(SignInByDeeplink)
      .Enter(&EntryManager::SignInByWaitingLink)
      .Exit(&EntryManager::StopListeningToLinks);
  _fsm.CreateState(SignIn).Enter(&EntryManager::EnterSignIn).Exit(&EntryManager::ExitSignIn);
  _fsm.CreateState(CompanySelection)
      .Enter(&EntryManager::StartCompanySelection)
      .Exit(&EntryManager::StopCompanySelection);
  _fsm.CreateState(End);

  constexpr std::nullopt_t SAME_STATE = std::nullopt;
  const struct {
    EntryState From;
    Event On;
    std::optional<EntryState> To;
    void (EntryManager::*Do)() = nullptr;
  } rows[]{{TokenRefreshing, Event::AccessTokenRefreshed, SignInByDeeplink},
           {TokenRefreshing, Event::RefreshTokenIsnotFound, SignIn},
           {TokenRefreshing, Event::RefreshAccessTokenFailed, SignIn},
           {TokenRefreshing, Event::RefreshTokenSkipped, SignIn},

           {SignInByDeeplink, Event::DeepLinkTriggered, SAME_STATE, &EntryManager::SignInByToken},
           {SignInByDeeplink, Event::SignedIn, CompanySelection},
           {SignInByDeeplink, Event::SignInFailed, CompanySelection},  // uses the stored identity instead
           {SignInByDeeplink, Event::SignInSkipped, CompanySelection},
           {SignInByDeeplink, Event::SignedInBySharedLink, CompanySelection},
           {SignInByDeeplink, Event::SignBySharedLinkFailed, CompanySelection},
           {SignInByDeeplink, Event::RefreshAccessTokenFailed, SignIn},

           {SignIn, Event::AccessTokenRefreshed, CompanySelection},
           {SignIn, Event::SignedIn, CompanySelection},
           {SignIn, Event::SignedInBySharedLink, CompanySelection},
           {SignIn, Event::QrCodeDetected, SAME_STATE, &EntryManager::SignInByToken},
           {SignIn, Event::DeepLinkTriggered, SAME_STATE, &EntryManager::SignInByToken},
           {SignIn, Event::DebugSignInTriggered, SAME_STATE, &EntryManager::SignInByDeviceId},
           {SignIn, Event::SignInCanceled, End, &EntryManager::NotifySignInCanceled},
           {SignIn, Event::SignInFailed, SAME_STATE, &EntryManager::RetryNow},
           {SignIn, Event::SignBySharedLinkFailed, SAME_STATE, &EntryManager::RetryNow},
           {SignIn, Event::RefreshAccessTokenFailed, SAME_STATE, &EntryManager::RetryLater},

           {CompanySelection, Event::CompanySelected, End, &EntryManager::NotifyCompanySelected},
           {CompanySelection, Event::SignInCanceled, End, &EntryManager::NotifySignInCanceled},
           {CompanySelection, Event::DeepLinkTriggered, SignIn, &EntryManager::SignInByToken},
           {CompanySelection, Event::QrCodeDetected, SignIn, &EntryManager::SignInByToken},
           {CompanySelection, Event::RefreshAccessTokenFailed, SignIn, &EntryManager::RetryNow},
           {CompanySelection, Event::SignInFailed, SAME_STATE},
           {CompanySelection, Event::SignBySharedLinkFailed, SAME_STATE}};
  for (const auto& [from, on, to, action] : rows)
    _fsm.AddTransition(from, on, to, action ? decltype(_fsm)::Action(action) : nullptr);
}

void EntryManager::OnDestroyed() {
  End();
  if (_loader) Destroy(Ref<SceneObject>(&_loader->Object()));
}

void EntryManager::ReloadCompanies() {
  if (!_hasSignInEnded) _fsm.TriggerEvent(EntryEvent::RefreshAccessTokenFailed);
}

void EntryManager::CancelAddingCompany() {
  if (_hasSignInEnded || _taskType == TaskType::SignIn) return;
  End();
  _fsm.TriggerEvent(EntryEvent::SignInCanceled);
}

// Ends the sign-in at once. The state machine handles the final event only later, and until then a running sign-in
// attempt must not continue.
void EntryManager::End() {
  if (std::exchange(_hasSignInEnded, true)) return;
  _signInAttempt.Stop();
  StopListeningToLinks();
  HideSignInScreen();
  ShowProgress(false);
  CloseCompaniesMenuRequested.Invoke();
  if (_identityManager) _identityManager->RollBackTransaction();
}

void EntryManager::CompanyActivated() {
  if (_hasSignInEnded) return;
  End();
  _fsm.TriggerEvent(EntryEvent::CompanySelected);
}

void EntryManager::NotifyCompanySelected() {
  _log->LogInfo("Notify about selected company.");
  ShowActiveTeam();
  CompanySelected.Invoke();
}

void EntryManager::NotifySignInCanceled() {
  _log->LogInfo("Notify about sign in canceled.");
  SignInCanceled.Invoke();
}

// Tells the user which team is active now, because new records are added to it. After a sign-in by link or code, after
// adding a company, or after a change of the team, the message is a complete sentence. Otherwise it consists of the
// names, and is only shown at the application's start.
void EntryManager::ShowActiveTeam() const {
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  const bool hasTeamChanged =
      _previousCompany && (_previousCompany->Id != company->Id || _previousCompany->TeamSlug != company->TeamSlug);
  const bool saysNowActive = _taskType == TaskType::AddingCompany || HasSignedInByToken() || hasTeamChanged;
  if (!saysNowActive && _previousCompany) return;
  const bool hasTeam = company->TeamSlug != CompanyButtonController::DEFAULT_TEAM_SLUG;
  const std::string names = hasTeam ? company->Name + ", " + company->TeamName : company->Name;
  SingletonOf<NotificationManager>().ShowNotification(
      NotificationType::Info, saysNowActive ? Format(Localise("CompanySelection/now_active"), names) : names);
}

// ---- sign-in by the stored token ----

Routine EntryManager::RefreshToken() {
  _log->LogInfo("Refresh access token.");
  if (_taskType == TaskType::AddingCompany) {
    _fsm.TriggerEvent(EntryEvent::RefreshTokenSkipped);
    co_return;
  }
  co_yield WaitForNetwork();
  if (_identityManager->GetDeviceRefreshToken().empty()) {
    _log->LogInfo("Can't find refersh token.");
    _fsm.TriggerEvent(EntryEvent::RefreshTokenIsnotFound);
    co_return;
  }
  _signInSource.emplace();
  ShowProgress(true);
  const auto refreshing = AsTask(RefreshSignIn());
  co_yield refreshing.Run();
  _fsm.TriggerEvent(refreshing.Result() ? EntryEvent::AccessTokenRefreshed : EntryEvent::RefreshAccessTokenFailed);
}

Routine EntryManager::WaitForNetwork() {
  const auto isReachable = [] { return CurrentPhone().System->IsNetworkReachable(); };
  if (isReachable()) co_return;
  auto& notifications = SingletonOf<NotificationManager>();
  const Guid notice =
      notifications.ShowNotificationPermanent(NotificationType::Warning, Localise("SystemMessages/no_internet"));
  while (!isReachable()) co_yield Seconds{Constants::WAITING_INTERNET_CONNECTION_DELAY};
  notifications.HideNotification(notice);
}

// Refreshes the access token and loads the companies. Yields true if there are companies. If a guest's shared link has
// expired, tries the refresh token that is stored on the phone.
RoutineOf<bool> EntryManager::RefreshSignIn() {
  const std::string token = _identityManager->GetDeviceRefreshToken();
  const auto refreshing = AsTask(_identityManager->AccessTokenRefresh(token));
  co_yield refreshing.Run();
  if (!refreshing.IsFaulted()) {
    const auto loading = AsTask(LoadCompanies());
    co_yield loading.Run();
    co_yield loading.Result();
    co_return;
  }
  if (RequiresNewSignIn(refreshing.Exception())) {
    _log->LogInfo("Can't refresh access token, sign in is required.");
    _identityManager->ClearIdentity();
    _signInTokenData = {};
    const std::string storedToken = _identityManager->GetDeviceRefreshToken();
    if (_taskType == TaskType::SignIn && !storedToken.empty() && storedToken != token) {
      _signInSource.emplace();
      const auto retrying = AsTask(RefreshSignIn());
      co_yield retrying.Run();
      co_yield retrying.Result();
      co_return;
    }
    _signInSource.reset();
  }
  co_yield false;
}

// Yields true if the identity has companies. Without them, the user cannot work.
RoutineOf<bool> EntryManager::LoadCompanies() {
  const auto loading = AsTask(_identityManager->LoadDeviceCompanies());
  co_yield loading.Run();
  if (loading.IsFaulted()) _log->LogException(loading.Exception());
  co_yield !loading.IsFaulted() && !_companiesManager->DeviceCompanies().empty();
}

void EntryManager::RetryNow() {
  _signInAttempt.Stop();
  _signInAttempt = StartRoutine(RetryRefresh(0));
}

void EntryManager::RetryLater() { _signInAttempt = StartRoutine(RetryRefresh(RetryPause::SIGN_IN_SECONDS)); }

// Retries the token refresh and the loading of companies, until both succeed or the service refuses the token. So the
// user needs no new code if the service is down for a moment, or if the identity has no companies yet.
Routine EntryManager::RetryRefresh(double firstPauseSeconds) {
  ShowProgress(_signInSource && firstPauseSeconds == 0);
  UpdateHelpText();
  for (double pause = firstPauseSeconds; _signInSource; pause = RetryPause::SIGN_IN_SECONDS) {
    co_yield Seconds{pause};
    const auto refreshing = AsTask(RefreshSignIn());
    co_yield refreshing.Run();
    if (refreshing.Result()) {
      _fsm.TriggerEvent(EntryEvent::AccessTokenRefreshed);
      co_return;
    }
    ShowProgress(false);
    UpdateHelpText();
  }
}

// ---- links and codes ----

// From now on, handles each sign-in link that arrives. Links that arrived earlier are handled at once.
void EntryManager::StartListeningToLinks() {
  _log->LogInfo("Start listen deep links.");
  _linkSubscription = _signInRequestAdapter->OnSignInByTokenRequested([this](const SignInTokenData& token) {
    _signInRequestAdapter->ClearUnprocessedSignInTriggeredEvents();
    HandleToken(token, EntryEvent::DeepLinkTriggered);
  });
}

void EntryManager::StopListeningToLinks() {
  if (!_linkSubscription) return;
  _log->LogInfo("Stop listen deep links.");
  _linkSubscription = nullptr;
}

// Signs in with a new token, and stops the current attempt. If the token is already in use, nothing changes, because
// the service would refuse it the second time. For an invalid token, only shows a message.
void EntryManager::HandleToken(const SignInTokenData& token, EntryEvent event) {
  if (!token.IsValid()) {
    const bool isSharedLink = token.Type == SignInTokenType::SharedLink;
    _log->LogError(isSharedLink ? "Invalid shared link data" : "Token data isn't valid");
    NotifyUser(NotificationType::Warning, RefusalTextKeyOf(token));
    if (!_signInTokenData.IsValid())
      _fsm.TriggerEvent(isSharedLink ? EntryEvent::SignBySharedLinkFailed : EntryEvent::SignInFailed);
    return;
  }
  if (token == _signInTokenData) return;
  _signInTokenData = token;
  _isTokenUnused = true;
  _signInAttempt.Stop();
  CloseCompaniesMenuRequested.Invoke();
  _fsm.TriggerEvent(event);
}

void EntryManager::SignInByToken() {
  if (!std::exchange(_isTokenUnused, false)) return;
  const SignInTokenData& token = _signInTokenData;
  const bool isSharedLink = token.Type == SignInTokenType::SharedLink;
  _log->LogInfo(isSharedLink ? "Sign in by shared link." : "Sign in.");
  StartAttempt(token, isSharedLink ? _identityManager->SignInBySharedLink(token.Data)
                                   : _identityManager->SignIn(token.Data, token.CompanySlug));
}

void EntryManager::SignInByDeviceId() {
  _log->LogInfo("Sign in by device id.");
  StartAttempt({}, _identityManager->SignInByDeviceId());
}

void EntryManager::StartAttempt(const SignInTokenData& token, RoutineOf<IdentityPtr> request) {
  if (_hasSignInEnded) return;
  _signInAttempt.Stop();
  ShowProgress(true);
  _signInAttempt = StartRoutine(SignInAndLoadCompanies(token, std::move(request)));
}

Routine EntryManager::SignInAndLoadCompanies(SignInTokenData token, RoutineOf<IdentityPtr> request) {
  const bool isSharedLink = token.Type == SignInTokenType::SharedLink;
  const auto signingIn = AsTask(std::move(request));
  co_yield signingIn.Run();
  if (!signingIn.IsFaulted()) {
    _signInSource = token;
    const auto loading = AsTask(LoadCompanies());
    co_yield loading.Run();
    const EntryEvent signedIn = isSharedLink ? EntryEvent::SignedInBySharedLink : EntryEvent::SignedIn;
    _fsm.TriggerEvent(loading.Result() ? signedIn : EntryEvent::RefreshAccessTokenFailed);
    co_return;
  }
  _log->LogException(signingIn.Exception());
  _signInTokenData = {};
  const bool isRefused = IsRefused(signingIn.Exception());
  if (!isRefused) _ignoredCodes->clear();
  if (token.IsValid()) NotifyUser(NotificationType::Warning, isRefused ? RefusalTextKeyOf(token) : REQUEST_FAILED);
  _fsm.TriggerEvent(isSharedLink ? EntryEvent::SignBySharedLinkFailed : EntryEvent::SignInFailed);
}

void EntryManager::SignInByWaitingLink() {
  _signInRequestAdapter->HasUnprocessedSignIn() ? StartListeningToLinks()
                                                : _fsm.TriggerEvent(EntryEvent::SignInSkipped);
}

// ---- the company ----

void EntryManager::StartCompanySelection() {
  if (_hasSignInEnded) return;
  _log->LogInfo("Start company selection.");
  ShowProgress(true);
  if (!_isTokenUnused) _signInAttempt = StartRoutine(OpenCompany());
  StartListeningToLinks();
}

void EntryManager::StopCompanySelection() {
  _log->LogInfo("Stop company selection.");
  _signInAttempt.Stop();
  StopListeningToLinks();
  CloseCompaniesMenuRequested.Invoke();
}

// Opens the only team, or the team that the token names. If this is not possible, the user chooses in the company menu.
Routine EntryManager::OpenCompany() {
  if (const auto team = TeamToOpen()) {
    const auto lock =
        _taskType == TaskType::AddingCompany ? CompaniesManager::Lock::CheckNow : CompaniesManager::Lock::CheckLater;
    const auto updating = AsTask(_companiesManager->UpdateActiveCompany(team->first, team->second, lock));
    co_yield updating.Run();
    if (!updating.IsFaulted()) co_return;
    WriteLog(LogKind::Error, Format("Unable to set active company to {0}/{1}. {2}", team->first, team->second,
                                    MessageOf(updating.Exception())));
  }
  ShowProgress(false);
  CompanyMenuRequested.Invoke(false, _taskType == TaskType::AddingCompany);
}

std::optional<std::pair<std::string, std::string>> EntryManager::TeamToOpen() const {
  const IdentityPtr identity = _identityManager->Identity();
  if (_identityManager->GetDeviceRole() == DeviceRole::Device)
    if (const auto team = OnlyTeamOf(*identity)) return team;
  if (!_signInSource->IsValid() || IdentityManager::IsSignInTokenForSuperdevice(_signInSource->CompanySlug)) return {};
  for (const std::string& company : identity->CompaniesSlugs) {
    const auto* teams = FindIn(identity->TeamSlugsPerCompany, company);
    _log->LogInfo(teams ? company + " ||| " + Join(*teams, ",") : company);
  }
  return std::pair(_signInSource->CompanySlug, _signInSource->TeamSlug);
}

// ---- the sign-in screen ----

void EntryManager::EnterSignIn() {
  if (_hasSignInEnded) return;
  ShowSignInScreen();
  RetryLater();
  StartListeningToLinks();
}

void EntryManager::ExitSignIn() {
  HideSignInScreen();
  StopListeningToLinks();
  _signInAttempt.Stop();
}

void EntryManager::ShowSignInScreen() {
  _log->LogInfo("Show sign in menu.");
  _signInMenu = &OpenScreen<SignInMenuController>(&BuildSignInMenu, "SignInMenu");
  _signInMenu->InitData(_taskType == TaskType::AddingCompany);
  _signInMenu->CloseSignInRequested.AddListener(this, &EntryManager::CancelAddingCompany);
  _log->LogInfo("Start read qr code.");
  _qrCodeRoutine = StartRoutine(ReadQrCodes(this));
  _log->LogInfo("Start listen debug sign in.");
  _debugSignInSubscription = _signInRequestAdapter->OnSignInByDeviceIdRequested(
      [this] { _fsm.TriggerEvent(EntryEvent::DebugSignInTriggered); });
}

void EntryManager::HideSignInScreen() {
  if (!_signInMenu) return;
  _log->LogInfo("Hide sign in menu.");
  CloseScreen(_signInMenu);
  _log->LogInfo("Stop read qr code.");
  _qrCodeRoutine.Stop();
  if (_qrCodeDetector) _qrCodeDetector->CancelQrCodeScanning();
  _log->LogInfo("Stop listen debug sign in.");
  _debugSignInSubscription = nullptr;
}

void EntryManager::UpdateHelpText() const {
  if (_signInMenu) _signInMenu->UpdateHelpText(_signInSource.has_value());
}

// Reads one QR code after the other, even during a sign-in attempt. A code is not used a second time, unless its
// request has failed without being refused by the service.
Routine EntryManager::ReadQrCodes(EntryManager* entry) {
  while (true) {
    entry->_log->LogInfo("Read qr code.");
    const auto scanning = AsTask(entry->_qrCodeDetector->ScanQrCodeWithRetry(entry->_ignoredCodes));
    co_yield scanning.Run();
    const std::string text = scanning.Result();
    if (text.empty()) co_return;
    entry->_ignoredCodes->insert(text);
    try {
      entry->HandleToken(ReadQrCode(text), EntryEvent::QrCodeDetected);
    } catch (...) {
      entry->_log->LogInfo("Retry qr code read.");
      entry->_log->LogException(std::current_exception());
    }
    co_yield Seconds{QR_CODE_RETRY_SECONDS};
  }
}

void EntryManager::ShowProgress(bool isWorking) {
  if (!_loader) return;
  if (!isWorking)
    _loader->ResetLoaderAfterTimeout();
  else if (!_loader->IsShown())
    _loader->ShowLoader();
}

}  // namespace plom

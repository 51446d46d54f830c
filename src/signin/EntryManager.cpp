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
constexpr const char* REQUEST_FAILED_TEXT_KEY = "SystemMessages/did_not_work";
constexpr double QR_CODE_RETRY_SECONDS = 3;

// Parses "token|company|team". Ignores all parts after the team.
SignInTokenData ParseQrCode(const std::string& text) {
  const std::vector<std::string> parts = Split(text, QR_CODE_RESULT_SPLIT_SYMBOL);
  if (parts.size() < 3) throw std::runtime_error("This is not a sign-in code.");
  return {parts[0], parts[1], parts[2], SignInTokenType::OneTimeToken};
}

using Team = std::pair<std::string, std::string>;  // the slugs of the company and the team

// Returns the identity's only team, or nullopt if there are several teams or none.
std::optional<Team> OnlyTeamOf(const IdentityViewModel& identity) {
  std::set<Team> teams;
  for (const std::string& companySlug : identity.CompaniesSlugs)
    if (const auto* teamSlugs = FindByKey(identity.TeamSlugsPerCompany, companySlug))
      for (const std::string& teamSlug : *teamSlugs) teams.emplace(companySlug, teamSlug);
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
  ExecutionContext::Instance().TryGetProperty("ActiveCompany", _companyBeforeSignIn);
  _loader = &SceneObject::Create("SignInLoader")->Add<LoaderController>();
  _loader->WithTimoutNotification = true;  // keeps the loading overlay visible after a timeout
  _companiesManager->OnActiveCompanyUpdated.AddListener(this, &EntryManager::OnCompanyActivated);
  if (_taskType == TaskType::AddingCompany) _identityManager->BeginTransaction();
  BuildStateMachine();
  StartRoutine(_fsm.StartFsm());
}

void EntryManager::BuildStateMachine() {
  using enum EntryState;
  using Event = EntryEvent;
  _fsm.CreateState(TokenRefreshing).Enter(&EntryManager::RefreshToken);
  _fsm.CreateState(SignInByDeeplink)
      .Enter(&EntryManager::SignInByPendingLink)
      .Exit(&EntryManager::StopListeningToLinks);
  _fsm.CreateState(SignIn).Enter(&EntryManager::EnterSignInState).Exit(&EntryManager::ExitSignInState);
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
  } transitions[]{{TokenRefreshing, Event::AccessTokenRefreshed, SignInByDeeplink},
                  {TokenRefreshing, Event::RefreshTokenIsnotFound, SignIn},
                  {TokenRefreshing, Event::RefreshAccessTokenFailed, SignIn},
                  {TokenRefreshing, Event::RefreshTokenSkipped, SignIn},

                  {SignInByDeeplink, Event::DeepLinkTriggered, SAME_STATE, &EntryManager::SignInByToken},
                  {SignInByDeeplink, Event::SignedIn, CompanySelection},
                  {SignInByDeeplink, Event::SignInFailed, CompanySelection},  // continues with the stored identity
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
                  {SignIn, Event::SignInFailed, SAME_STATE, &EntryManager::RetryTokenRefreshNow},
                  {SignIn, Event::SignBySharedLinkFailed, SAME_STATE, &EntryManager::RetryTokenRefreshNow},
                  {SignIn, Event::RefreshAccessTokenFailed, SAME_STATE, &EntryManager::RetryTokenRefreshLater},

                  {CompanySelection, Event::CompanySelected, End, &EntryManager::NotifyCompanySelected},
                  {CompanySelection, Event::SignInCanceled, End, &EntryManager::NotifySignInCanceled},
                  {CompanySelection, Event::DeepLinkTriggered, SignIn, &EntryManager::SignInByToken},
                  {CompanySelection, Event::QrCodeDetected, SignIn, &EntryManager::SignInByToken},
                  {CompanySelection, Event::RefreshAccessTokenFailed, SignIn, &EntryManager::RetryTokenRefreshNow},
                  {CompanySelection, Event::SignInFailed, SAME_STATE},
                  {CompanySelection, Event::SignBySharedLinkFailed, SAME_STATE}};
  for (const auto& [state, event, nextState, action] : transitions)
    _fsm.AddTransition(state, event, nextState, action ? decltype(_fsm)::Action(action) : nullptr);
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

// Stops the sign-in attempt, closes the screens, and rolls back an open transaction. This must happen at once, so it is
// not left to the state machine, which handles events with a delay.
void EntryManager::End() {
  if (std::exchange(_hasSignInEnded, true)) return;
  _signInAttempt.Stop();
  StopListeningToLinks();
  HideSignInScreen();
  SetLoaderVisible(false);
  CloseCompaniesMenuRequested.Invoke();
  if (_identityManager) _identityManager->RollBackTransaction();
}

void EntryManager::OnCompanyActivated() {
  if (_hasSignInEnded) return;
  End();
  _fsm.TriggerEvent(EntryEvent::CompanySelected);
}

void EntryManager::NotifyCompanySelected() {
  _log->LogInfo("Notify about selected company.");
  ShowActiveTeamToast();
  CompanySelected.Invoke();
}

void EntryManager::NotifySignInCanceled() {
  _log->LogInfo("Notify about sign in canceled.");
  SignInCanceled.Invoke();
}

// Shows which team is active, because new records are added to this team:
//  - after a sign-in by link or code, after adding a company, or if the team has changed: in a full sentence
//  - otherwise, at the application's start: only the names of company and team
//  - in all other cases: no message
void EntryManager::ShowActiveTeamToast() const {
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  const bool hasTeamChanged = _companyBeforeSignIn && (_companyBeforeSignIn->Id != company->Id ||
                                                       _companyBeforeSignIn->TeamSlug != company->TeamSlug);
  const bool isFullSentence = _taskType == TaskType::AddingCompany || HasSignedInByCodeOrLink() || hasTeamChanged;
  if (!isFullSentence && _companyBeforeSignIn) return;
  const bool hasTeamName = company->TeamSlug != CompanyButtonController::DEFAULT_TEAM_SLUG;
  const std::string companyAndTeam = hasTeamName ? company->Name + ", " + company->TeamName : company->Name;
  SingletonOf<NotificationManager>().ShowNotification(
      NotificationType::Info,
      isFullSentence ? Format(Localise("CompanySelection/now_active"), companyAndTeam) : companyAndTeam);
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
  SetLoaderVisible(true);
  const auto refreshTask = AsTask(RefreshTokenAndLoadCompanies());
  co_yield refreshTask.Run();
  _fsm.TriggerEvent(refreshTask.Result() ? EntryEvent::AccessTokenRefreshed : EntryEvent::RefreshAccessTokenFailed);
}

Routine EntryManager::WaitForNetwork() {
  const auto isNetworkReachable = [] { return CurrentPhone().System->IsNetworkReachable(); };
  if (isNetworkReachable()) co_return;
  auto& notificationManager = SingletonOf<NotificationManager>();
  const Guid noticeId =
      notificationManager.ShowNotificationPermanent(NotificationType::Warning, Localise("SystemMessages/no_internet"));
  while (!isNetworkReachable()) co_yield Seconds{Constants::WAITING_INTERNET_CONNECTION_DELAY};
  notificationManager.HideNotification(noticeId);
}

// Refreshes the access token and loads the companies. Yields true if there are companies. If the service refuses the
// refresh token of a guest's shared link, tries the refresh token that is stored on the phone.
RoutineOf<bool> EntryManager::RefreshTokenAndLoadCompanies() {
  const std::string refreshToken = _identityManager->GetDeviceRefreshToken();
  const auto refreshTask = AsTask(_identityManager->AccessTokenRefresh(refreshToken));
  co_yield refreshTask.Run();
  if (!refreshTask.IsFaulted()) {
    const auto loadingTask = AsTask(LoadCompanies());
    co_yield loadingTask.Run();
    co_yield loadingTask.Result();
    co_return;
  }
  if (RequiresNewSignIn(refreshTask.Exception())) {
    _log->LogInfo("Can't refresh access token, sign in is required.");
    _identityManager->ClearIdentity();
    _signInTokenData = {};
    const std::string storedToken = _identityManager->GetDeviceRefreshToken();
    if (_taskType == TaskType::SignIn && !storedToken.empty() && storedToken != refreshToken) {
      _signInSource.emplace();
      const auto retryTask = AsTask(RefreshTokenAndLoadCompanies());
      co_yield retryTask.Run();
      co_yield retryTask.Result();
      co_return;
    }
    _signInSource.reset();
  }
  co_yield false;
}

// Loads the companies of the identity. Yields true if there is at least one.
RoutineOf<bool> EntryManager::LoadCompanies() {
  const auto loadingTask = AsTask(_identityManager->LoadDeviceCompanies());
  co_yield loadingTask.Run();
  if (loadingTask.IsFaulted()) _log->LogException(loadingTask.Exception());
  co_yield !loadingTask.IsFaulted() && !_companiesManager->DeviceCompanies().empty();
}

void EntryManager::RetryTokenRefreshNow() {
  _signInAttempt.Stop();
  _signInAttempt = StartRoutine(RetryTokenRefresh(0));
}

void EntryManager::RetryTokenRefreshLater() {
  _signInAttempt = StartRoutine(RetryTokenRefresh(RetryPause::SIGN_IN_PAUSE_SECONDS));
}

// Retries the token refresh and the loading of companies, until both succeed or the service refuses the token. Because
// of this, the user needs no new code if the service is down for a moment, or if the identity has no companies yet.
Routine EntryManager::RetryTokenRefresh(double firstPauseSeconds) {
  SetLoaderVisible(_signInSource && firstPauseSeconds == 0);
  UpdateInstructions();
  for (double pauseSeconds = firstPauseSeconds; _signInSource; pauseSeconds = RetryPause::SIGN_IN_PAUSE_SECONDS) {
    co_yield Seconds{pauseSeconds};
    const auto refreshTask = AsTask(RefreshTokenAndLoadCompanies());
    co_yield refreshTask.Run();
    if (refreshTask.Result()) {
      _fsm.TriggerEvent(EntryEvent::AccessTokenRefreshed);
      co_return;
    }
    SetLoaderVisible(false);
    UpdateInstructions();
  }
}

// ---- links and codes ----

// From now on, handles each sign-in link that arrives. Links that arrived earlier are handled at once.
void EntryManager::StartListeningToLinks() {
  _log->LogInfo("Start listen deep links.");
  _linkSubscription = _signInRequestAdapter->OnSignInByTokenRequested([this](const SignInTokenData& token) {
    _signInRequestAdapter->ClearUnprocessedSignInTriggeredEvents();
    HandleSignInToken(token, EntryEvent::DeepLinkTriggered);
  });
}

void EntryManager::StopListeningToLinks() {
  if (!_linkSubscription) return;
  _log->LogInfo("Stop listen deep links.");
  _linkSubscription = nullptr;
}

// Handles a token from a link or a code:
//  - a new token: stops the current attempt, and signs in with this token
//  - the token that is in use already: does nothing, because the service may refuse a token that is sent twice
//  - an incomplete token: shows a message. The sign-in fails, unless a complete token is already in use.
void EntryManager::HandleSignInToken(const SignInTokenData& token, EntryEvent event) {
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
  _isSignInTokenUnused = true;
  _signInAttempt.Stop();
  CloseCompaniesMenuRequested.Invoke();
  _fsm.TriggerEvent(event);
}

void EntryManager::SignInByToken() {
  if (!std::exchange(_isSignInTokenUnused, false)) return;
  const SignInTokenData& token = _signInTokenData;
  const bool isSharedLink = token.Type == SignInTokenType::SharedLink;
  _log->LogInfo(isSharedLink ? "Sign in by shared link." : "Sign in.");
  StartSignInAttempt(token, isSharedLink ? _identityManager->SignInBySharedLink(token.Data)
                                         : _identityManager->SignIn(token.Data, token.CompanySlug));
}

void EntryManager::SignInByDeviceId() {
  _log->LogInfo("Sign in by device id.");
  StartSignInAttempt({}, _identityManager->SignInByDeviceId());
}

void EntryManager::StartSignInAttempt(const SignInTokenData& token, RoutineOf<IdentityPtr> request) {
  if (_hasSignInEnded) return;
  _signInAttempt.Stop();
  SetLoaderVisible(true);
  _signInAttempt = StartRoutine(SignInAndLoadCompanies(token, std::move(request)));
}

Routine EntryManager::SignInAndLoadCompanies(SignInTokenData token, RoutineOf<IdentityPtr> request) {
  const bool isSharedLink = token.Type == SignInTokenType::SharedLink;
  const auto signInTask = AsTask(std::move(request));
  co_yield signInTask.Run();
  if (!signInTask.IsFaulted()) {
    _signInSource = token;
    const auto loadingTask = AsTask(LoadCompanies());
    co_yield loadingTask.Run();
    const EntryEvent signedInEvent = isSharedLink ? EntryEvent::SignedInBySharedLink : EntryEvent::SignedIn;
    _fsm.TriggerEvent(loadingTask.Result() ? signedInEvent : EntryEvent::RefreshAccessTokenFailed);
    co_return;
  }
  _log->LogException(signInTask.Exception());
  _signInTokenData = {};
  const bool isTokenRefused = IsRequestRefused(signInTask.Exception());
  if (!isTokenRefused) _ignoredQrCodes->clear();
  if (token.IsValid())
    NotifyUser(NotificationType::Warning, isTokenRefused ? RefusalTextKeyOf(token) : REQUEST_FAILED_TEXT_KEY);
  _fsm.TriggerEvent(isSharedLink ? EntryEvent::SignBySharedLinkFailed : EntryEvent::SignInFailed);
}

void EntryManager::SignInByPendingLink() {
  _signInRequestAdapter->HasUnprocessedSignIn() ? StartListeningToLinks()
                                                : _fsm.TriggerEvent(EntryEvent::SignInSkipped);
}

// ---- the company ----

void EntryManager::StartCompanySelection() {
  if (_hasSignInEnded) return;
  _log->LogInfo("Start company selection.");
  SetLoaderVisible(true);
  if (!_isSignInTokenUnused) _signInAttempt = StartRoutine(OpenCompanyOrMenu());
  StartListeningToLinks();
}

void EntryManager::StopCompanySelection() {
  _log->LogInfo("Stop company selection.");
  _signInAttempt.Stop();
  StopListeningToLinks();
  CloseCompaniesMenuRequested.Invoke();
}

// Opens the identity's only team, or the team that the sign-in code or link names. Requests the company menu if there
// is no such team, or if it cannot be opened.
Routine EntryManager::OpenCompanyOrMenu() {
  if (const auto team = TeamToOpen()) {
    const auto unlockCheck = _taskType == TaskType::AddingCompany ? CompaniesManager::UnlockCheck::Now
                                                                  : CompaniesManager::UnlockCheck::Later;
    const auto activationTask = AsTask(_companiesManager->UpdateActiveCompany(team->first, team->second, unlockCheck));
    co_yield activationTask.Run();
    if (!activationTask.IsFaulted()) co_return;
    WriteLog(LogKind::Error, Format("Unable to set active company to {0}/{1}. {2}", team->first, team->second,
                                    MessageOf(activationTask.Exception())));
  }
  SetLoaderVisible(false);
  CompanyMenuRequested.Invoke(false, _taskType == TaskType::AddingCompany);
}

std::optional<std::pair<std::string, std::string>> EntryManager::TeamToOpen() const {
  const IdentityPtr identity = _identityManager->Identity();
  if (_identityManager->GetDeviceRole() == DeviceRole::Device)
    if (const auto team = OnlyTeamOf(*identity)) return team;
  if (!_signInSource->IsValid() || IdentityManager::IsSignInTokenForSuperdevice(_signInSource->CompanySlug)) return {};
  for (const std::string& companySlug : identity->CompaniesSlugs) {
    const auto* teamSlugs = FindByKey(identity->TeamSlugsPerCompany, companySlug);
    _log->LogInfo(teamSlugs ? companySlug + " ||| " + Join(*teamSlugs, ",") : companySlug);
  }
  return std::pair(_signInSource->CompanySlug, _signInSource->TeamSlug);
}

// ---- the sign-in screen ----

void EntryManager::EnterSignInState() {
  if (_hasSignInEnded) return;
  ShowSignInScreen();
  RetryTokenRefreshLater();
  StartListeningToLinks();
}

void EntryManager::ExitSignInState() {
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

void EntryManager::UpdateInstructions() const {
  if (_signInMenu) _signInMenu->UpdateInstructions(_signInSource.has_value());
}

// Reads one QR code after the other, even during a sign-in attempt. Each code is used only once. But if a sign-in fails
// without a refusal, for example because of a lost connection, all codes can be used again.
Routine EntryManager::ReadQrCodes(EntryManager* manager) {
  while (true) {
    manager->_log->LogInfo("Read qr code.");
    const auto scanTask = AsTask(manager->_qrCodeDetector->ScanQrCodeWithRetry(manager->_ignoredQrCodes));
    co_yield scanTask.Run();
    const std::string qrCodeText = scanTask.Result();
    if (qrCodeText.empty()) co_return;
    manager->_ignoredQrCodes->insert(qrCodeText);
    try {
      manager->HandleSignInToken(ParseQrCode(qrCodeText), EntryEvent::QrCodeDetected);
    } catch (...) {
      manager->_log->LogInfo("Retry qr code read.");
      manager->_log->LogException(std::current_exception());
    }
    co_yield Seconds{QR_CODE_RETRY_SECONDS};
  }
}

void EntryManager::SetLoaderVisible(bool isVisible) {
  if (!_loader) return;
  if (!isVisible)
    _loader->ResetLoaderAfterTimeout();
  else if (!_loader->IsShown())
    _loader->ShowLoader();
}

}  // namespace plom

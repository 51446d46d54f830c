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

// "token|company|team"; what follows is ignored.
SignInTokenData ReadQrCode(const std::string& text) {
  const std::vector<std::string> parts = Split(text, QR_CODE_RESULT_SPLIT_SYMBOL);
  if (parts.size() < 3) throw std::runtime_error("The code is no sign-in code.");
  return {parts[0], parts[1], parts[2], SignInTokenType::OneTimeToken};
}

using Team = std::pair<std::string, std::string>;  // the slugs of the company and the team

// Unless there are several, or none. A company without teams offers nothing to choose.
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

const char* EntryManager::RefusalTermOf(const SignInTokenData& token) {
  return token.Type == SignInTokenType::SharedLink ? "SignIn/shared_link_refused" : "SignIn/token_refused";
}

void EntryManager::InitData(Ref<QrCodeDetector> qrCodeDetector, std::shared_ptr<IExternalSignInRequestAdapter> adapter,
                            TaskType task) {
  ThrowIfEmpty(qrCodeDetector, "qrCodeDetector");
  ThrowIfEmpty(adapter, "externalSignInRequestAdapter");
  _qrCodeDetector = std::move(qrCodeDetector);
  _adapter = std::move(adapter);
  _task = task;
}

void EntryManager::OnFirstFrame() {
  if (_isOver) return;
  _log->LogInfo("Start.");
  _identityManager = &SingletonOf<IdentityManager>();
  _companiesManager = &SingletonOf<CompaniesManager>();
  ExecutionContext::Instance().TryGetProperty("ActiveCompany", _companyBefore);
  _loader = &SceneObject::Create("SignInLoader")->Add<LoaderController>();
  _loader->WithTimoutNotification = true;  // it stays as long as work goes on
  _companiesManager->OnActiveCompanyUpdated.AddListener(this, &EntryManager::CompanyActivated);
  if (_task == TaskType::AddingCompany) _identityManager->BeginTransaction();
  Describe();
  StartRoutine(_fsm.StartFsm());
}

void EntryManager::Describe() {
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

  constexpr std::nullopt_t STAYS = std::nullopt;
  const struct {
    EntryState From;
    Event On;
    std::optional<EntryState> To;
    void (EntryManager::*Do)() = nullptr;
  } rows[]{{TokenRefreshing, Event::AccessTokenRefreshed, SignInByDeeplink},
           {TokenRefreshing, Event::RefreshTokenIsnotFound, SignIn},
           {TokenRefreshing, Event::RefreshAccessTokenFailed, SignIn},
           {TokenRefreshing, Event::RefreshTokenSkipped, SignIn},

           {SignInByDeeplink, Event::DeepLinkTriggered, STAYS, &EntryManager::SignInByToken},
           {SignInByDeeplink, Event::SignedIn, CompanySelection},
           {SignInByDeeplink, Event::SignInFailed, CompanySelection},  // as who he was
           {SignInByDeeplink, Event::SignInSkipped, CompanySelection},
           {SignInByDeeplink, Event::SignedInBySharedLink, CompanySelection},
           {SignInByDeeplink, Event::SignBySharedLinkFailed, CompanySelection},
           {SignInByDeeplink, Event::RefreshAccessTokenFailed, SignIn},

           {SignIn, Event::AccessTokenRefreshed, CompanySelection},
           {SignIn, Event::SignedIn, CompanySelection},
           {SignIn, Event::SignedInBySharedLink, CompanySelection},
           {SignIn, Event::QrCodeDetected, STAYS, &EntryManager::SignInByToken},
           {SignIn, Event::DeepLinkTriggered, STAYS, &EntryManager::SignInByToken},
           {SignIn, Event::DebugSignInTriggered, STAYS, &EntryManager::SignInByDeviceId},
           {SignIn, Event::SignInCanceled, End, &EntryManager::NotifySignInCanceled},
           {SignIn, Event::SignInFailed, STAYS, &EntryManager::TryAgain},
           {SignIn, Event::SignBySharedLinkFailed, STAYS, &EntryManager::TryAgain},
           {SignIn, Event::RefreshAccessTokenFailed, STAYS, &EntryManager::TryAgainLater},

           {CompanySelection, Event::CompanySelected, End, &EntryManager::NotifyCompanySelected},
           {CompanySelection, Event::SignInCanceled, End, &EntryManager::NotifySignInCanceled},
           {CompanySelection, Event::DeepLinkTriggered, SignIn, &EntryManager::SignInByToken},
           {CompanySelection, Event::QrCodeDetected, SignIn, &EntryManager::SignInByToken},
           {CompanySelection, Event::RefreshAccessTokenFailed, SignIn, &EntryManager::TryAgain},
           {CompanySelection, Event::SignInFailed, STAYS},
           {CompanySelection, Event::SignBySharedLinkFailed, STAYS}};
  for (const auto& [from, on, to, action] : rows)
    _fsm.AddTransition(from, on, to, action ? decltype(_fsm)::Action(action) : nullptr);
}

void EntryManager::OnDestroyed() {
  End();
  if (_loader) Destroy(Ref<SceneObject>(&_loader->Object()));
}

void EntryManager::ReloadCompanies() {
  if (!_isOver) _fsm.TriggerEvent(EntryEvent::RefreshAccessTokenFailed);
}

void EntryManager::CancelAddingCompany() {
  if (_isOver || _task == TaskType::SignIn) return;
  End();
  _fsm.TriggerEvent(EntryEvent::SignInCanceled);
}

// At once: nothing that is under way may lead anywhere before the machine has heard of the end.
void EntryManager::End() {
  if (std::exchange(_isOver, true)) return;
  _trying.Stop();
  StopListeningToLinks();
  HideSignInScreen();
  ShowWorking(false);
  CloseCompaniesMenuRequested.Invoke();
  if (_identityManager) _identityManager->RollBackTransaction();
}

void EntryManager::CompanyActivated() {
  if (_isOver) return;
  End();
  _fsm.TriggerEvent(EntryEvent::CompanySelected);
}

void EntryManager::NotifyCompanySelected() {
  _log->LogInfo("Notify about selected company.");
  TellWhereTheUserIs();
  CompanySelected.Invoke();
}

void EntryManager::NotifySignInCanceled() {
  _log->LogInfo("Notify about sign in canceled.");
  SignInCanceled.Invoke();
}

// What the user records from now on goes there. Any page may hold a link, or the office has moved him: that is said in
// words. At a start the names are enough for whoever has taken another team's phone.
void EntryManager::TellWhereTheUserIs() const {
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  const bool isElsewhere =
      _companyBefore && (_companyBefore->Id != company->Id || _companyBefore->TeamSlug != company->TeamSlug);
  const bool isNews = _task == TaskType::AddingCompany || HasSignedInByToken() || isElsewhere;
  if (!isNews && _companyBefore) return;
  const bool hasTeam = company->TeamSlug != CompanyButtonController::DEFAULT_TEAM_SLUG;
  const std::string names = hasTeam ? company->Name + ", " + company->TeamName : company->Name;
  SingletonOf<NotificationManager>().ShowNotification(
      NotificationType::Info, isNews ? Format(Localise("CompanySelection/now_active"), names) : names);
}

// ---- whoever is known already ----

Routine EntryManager::RefreshToken() {
  _log->LogInfo("Refresh access token.");
  if (_task == TaskType::AddingCompany) {
    _fsm.TriggerEvent(EntryEvent::RefreshTokenSkipped);
    co_return;
  }
  co_yield WaitForNetwork();
  if (_identityManager->GetDeviceRefreshToken().empty()) {
    _log->LogInfo("Can't find refersh token.");
    _fsm.TriggerEvent(EntryEvent::RefreshTokenIsnotFound);
    co_return;
  }
  _signedInBy.emplace();
  ShowWorking(true);
  const auto renewing = AsTask(Renew());
  co_yield renewing.Run();
  _fsm.TriggerEvent(renewing.Result() ? EntryEvent::AccessTokenRefreshed : EntryEvent::RefreshAccessTokenFailed);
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

// Yields whether the user is let in. A guest whose link has ended is again whom the phone remembers.
RoutineOf<bool> EntryManager::Renew() {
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
    _identityManager->Forget();
    _signInTokenData = {};
    const std::string remembered = _identityManager->GetDeviceRefreshToken();
    if (_task == TaskType::SignIn && !remembered.empty() && remembered != token) {
      _signedInBy.emplace();
      const auto renewing = AsTask(Renew());
      co_yield renewing.Run();
      co_yield renewing.Result();
      co_return;
    }
    _signedInBy.reset();
  }
  co_yield false;
}

// An identity is of use once there is a company that it may work for.
RoutineOf<bool> EntryManager::LoadCompanies() {
  const auto loading = AsTask(_identityManager->LoadDeviceCompanies());
  co_yield loading.Run();
  if (loading.IsFaulted()) _log->LogException(loading.Exception());
  co_yield !loading.IsFaulted() && !_companiesManager->DeviceCompanies().empty();
}

void EntryManager::TryAgain() {
  _trying.Stop();
  _trying = StartRoutine(KeepTrying(0));
}

void EntryManager::TryAgainLater() { _trying = StartRoutine(KeepTrying(RetryPause::SIGN_IN_SECONDS)); }

// Nobody should need a new code because the service is down for a moment, or has no companies yet.
Routine EntryManager::KeepTrying(double firstPauseSeconds) {
  ShowWorking(_signedInBy && firstPauseSeconds == 0);
  UpdateHelpText();
  for (double pause = firstPauseSeconds; _signedInBy; pause = RetryPause::SIGN_IN_SECONDS) {
    co_yield Seconds{pause};
    const auto renewing = AsTask(Renew());
    co_yield renewing.Run();
    if (renewing.Result()) {
      _fsm.TriggerEvent(EntryEvent::AccessTokenRefreshed);
      co_return;
    }
    ShowWorking(false);
    UpdateHelpText();
  }
}

// ---- links and codes ----

// Those that came before are used now. One that comes when the pass is over waits for the next.
void EntryManager::StartListeningToLinks() {
  _log->LogInfo("Start listen deep links.");
  _links = _adapter->OnSignInByTokenRequested([this](const SignInTokenData& token) {
    _adapter->ClearUnprocessedSignInTriggeredEvents();
    Use(token, EntryEvent::DeepLinkTriggered);
  });
}

void EntryManager::StopListeningToLinks() {
  if (!_links) return;
  _log->LogInfo("Stop listen deep links.");
  _links = nullptr;
}

// From now on the newest token alone counts. What is in use already changes nothing: it would be refused the second
// time.
void EntryManager::Use(const SignInTokenData& token, EntryEvent news) {
  if (!token.IsValid()) {
    const bool isSharedLink = token.Type == SignInTokenType::SharedLink;
    _log->LogError(isSharedLink ? "Invalid shared link data" : "Token data isn't valid");
    NotifyUser(NotificationType::Warning, RefusalTermOf(token));
    if (!_signInTokenData.IsValid())
      _fsm.TriggerEvent(isSharedLink ? EntryEvent::SignBySharedLinkFailed : EntryEvent::SignInFailed);
    return;
  }
  if (token == _signInTokenData) return;
  _signInTokenData = token;
  _isTokenNew = true;
  _trying.Stop();
  CloseCompaniesMenuRequested.Invoke();
  _fsm.TriggerEvent(news);
}

void EntryManager::SignInByToken() {
  if (!std::exchange(_isTokenNew, false)) return;
  const SignInTokenData& token = _signInTokenData;
  const bool isSharedLink = token.Type == SignInTokenType::SharedLink;
  _log->LogInfo(isSharedLink ? "Sign in by shared link." : "Sign in.");
  Try(token, isSharedLink ? _identityManager->SignInBySharedLink(token.Data)
                          : _identityManager->SignIn(token.Data, token.CompanySlug));
}

void EntryManager::SignInByDeviceId() {
  _log->LogInfo("Sign in by device id.");
  Try({}, _identityManager->SignInByDeviceId());
}

void EntryManager::Try(const SignInTokenData& token, RoutineOf<IdentityPtr> request) {
  if (_isOver) return;
  _trying.Stop();
  ShowWorking(true);
  _trying = StartRoutine(GetIn(token, std::move(request)));
}

Routine EntryManager::GetIn(SignInTokenData token, RoutineOf<IdentityPtr> request) {
  const bool isSharedLink = token.Type == SignInTokenType::SharedLink;
  const auto signingIn = AsTask(std::move(request));
  co_yield signingIn.Run();
  if (!signingIn.IsFaulted()) {
    _signedInBy = token;
    const auto loading = AsTask(LoadCompanies());
    co_yield loading.Run();
    const EntryEvent signedIn = isSharedLink ? EntryEvent::SignedInBySharedLink : EntryEvent::SignedIn;
    _fsm.TriggerEvent(loading.Result() ? signedIn : EntryEvent::RefreshAccessTokenFailed);
    co_return;
  }
  _log->LogException(signingIn.Exception());
  _signInTokenData = {};
  const bool isRefused = IsRefused(signingIn.Exception());
  if (!isRefused) _passedOverCodes->clear();
  if (token.IsValid()) NotifyUser(NotificationType::Warning, isRefused ? RefusalTermOf(token) : REQUEST_FAILED);
  _fsm.TriggerEvent(isSharedLink ? EntryEvent::SignBySharedLinkFailed : EntryEvent::SignInFailed);
}

void EntryManager::SignInByWaitingLink() {
  _adapter->HasUnprocessedSignIn() ? StartListeningToLinks() : _fsm.TriggerEvent(EntryEvent::SignInSkipped);
}

// ---- the company ----

void EntryManager::StartCompanySelection() {
  if (_isOver) return;
  _log->LogInfo("Start company selection.");
  ShowWorking(true);
  if (!_isTokenNew) _trying = StartRoutine(OpenCompany());
  StartListeningToLinks();
}

void EntryManager::StopCompanySelection() {
  _log->LogInfo("Stop company selection.");
  _trying.Stop();
  StopListeningToLinks();
  CloseCompaniesMenuRequested.Invoke();
}

// The only team, or the one that the token names; else the user chooses.
Routine EntryManager::OpenCompany() {
  if (const auto team = TeamToOpen()) {
    const auto lock =
        _task == TaskType::AddingCompany ? CompaniesManager::Lock::CheckNow : CompaniesManager::Lock::CheckLater;
    const auto updating = AsTask(_companiesManager->UpdateActiveCompany(team->first, team->second, lock));
    co_yield updating.Run();
    if (!updating.IsFaulted()) co_return;
    WriteLog(LogKind::Error, Format("Unable to set active company to {0}/{1}. {2}", team->first, team->second,
                                    MessageOf(updating.Exception())));
  }
  ShowWorking(false);
  CompanyMenuRequested.Invoke(false, _task == TaskType::AddingCompany);
}

std::optional<std::pair<std::string, std::string>> EntryManager::TeamToOpen() const {
  const IdentityPtr identity = _identityManager->Identity();
  if (_identityManager->GetDeviceRole() == DeviceRole::Device)
    if (const auto team = OnlyTeamOf(*identity)) return team;
  if (!_signedInBy->IsValid() || IdentityManager::IsSignInTokenForSuperdevice(_signedInBy->CompanySlug)) return {};
  for (const std::string& company : identity->CompaniesSlugs) {
    const auto* teams = FindIn(identity->TeamSlugsPerCompany, company);
    _log->LogInfo(teams ? company + " ||| " + Join(*teams, ",") : company);
  }
  return std::pair(_signedInBy->CompanySlug, _signedInBy->TeamSlug);
}

// ---- the sign-in screen ----

void EntryManager::EnterSignIn() {
  if (_isOver) return;
  ShowSignInScreen();
  TryAgainLater();
  StartListeningToLinks();
}

void EntryManager::ExitSignIn() {
  HideSignInScreen();
  StopListeningToLinks();
  _trying.Stop();
}

void EntryManager::ShowSignInScreen() {
  _log->LogInfo("Show sign in menu.");
  _signInMenu = &OpenScreen<SignInMenuController>(&BuildSignInMenu, "SignInMenu");
  _signInMenu->InitData(_task == TaskType::AddingCompany);
  _signInMenu->CloseSignInRequested.AddListener(this, &EntryManager::CancelAddingCompany);
  _log->LogInfo("Start read qr code.");
  _qrReading = StartRoutine(ReadQrCodes(this));
  _log->LogInfo("Start listen debug sign in.");
  _debugSignIn = _adapter->OnSignInByDeviceIdRequested([this] { _fsm.TriggerEvent(EntryEvent::DebugSignInTriggered); });
}

void EntryManager::HideSignInScreen() {
  if (!_signInMenu) return;
  _log->LogInfo("Hide sign in menu.");
  CloseScreen(_signInMenu);
  _log->LogInfo("Stop read qr code.");
  _qrReading.Stop();
  if (_qrCodeDetector) _qrCodeDetector->CancelQrCodeScanning();
  _log->LogInfo("Stop listen debug sign in.");
  _debugSignIn = nullptr;
}

void EntryManager::UpdateHelpText() const {
  if (_signInMenu) _signInMenu->UpdateHelpText(_signedInBy.has_value());
}

// One code after the other, also while one is being used. None counts twice, unless the service could not tell what it
// thinks of it.
Routine EntryManager::ReadQrCodes(EntryManager* entry) {
  while (true) {
    entry->_log->LogInfo("Read qr code.");
    const auto scanning = AsTask(entry->_qrCodeDetector->ScanQrCodeWithRetry(entry->_passedOverCodes));
    co_yield scanning.Run();
    const std::string text = scanning.Result();
    if (text.empty()) co_return;
    entry->_passedOverCodes->insert(text);
    try {
      entry->Use(ReadQrCode(text), EntryEvent::QrCodeDetected);
    } catch (...) {
      entry->_log->LogInfo("Retry qr code read.");
      entry->_log->LogException(std::current_exception());
    }
    co_yield Seconds{QR_CODE_RETRY_SECONDS};
  }
}

void EntryManager::ShowWorking(bool isWorking) {
  if (!_loader) return;
  if (!isWorking)
    _loader->ResetLoaderAfterTimeout();
  else if (!_loader->IsShown())
    _loader->ShowLoader();
}

}  // namespace plom

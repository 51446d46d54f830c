#include "EntryManager.h"

#include "CompanyButtonController.h"
#include "Constants.h"
#include "EngineLog.h"
#include "ExecutionContext.h"
#include "ExpectGiven.h"
#include "Localisation.h"
#include "NotificationManager.h"
#include "Phone.h"
#include "Refusal.h"
#include "Scene.h"
#include "Screens.h"
#include "System.h"

namespace plom {
namespace {

constexpr const char* SIGN_IN_ISNT_VALID_MESSAGE = "Sign-in token isn't valid";
constexpr const char* SHARED_LINK_ISNT_VALID_MESSAGE = "Shared link isn't valid";
constexpr char QR_CODE_RESULT_SPLIT_SYMBOL = '|';
constexpr const char* REQUEST_FAILED = "SystemMessages/request_failed_or_time_out";
constexpr double QR_CODE_RETRY_SECONDS = 3;
constexpr double SERVICE_RETRY_SECONDS = 5;

// "token|company|team"; what follows is ignored.
SignInTokenData ReadQrCode(const std::string& text) {
  const std::vector<std::string> parts = Split(text, QR_CODE_RESULT_SPLIT_SYMBOL);
  if (parts.size() < 3) throw std::runtime_error("The code is no sign-in code.");
  return {parts[0], parts[1], parts[2], SignInTokenType::OneTimeToken};
}

bool NamesOne(const std::vector<std::string>& slugs) {
  return !slugs.empty() && std::ranges::all_of(slugs, [&](const std::string& slug) { return slug == slugs.front(); });
}

}  // namespace

EntryManager::EntryManager() : _log(LogManager::GetLogger<EntryManager>()) {}

void EntryManager::InitData(Ref<QrCodeDetector> qrCodeDetector, std::shared_ptr<IExternalSignInRequestAdapter> adapter,
                            TaskType task) {
  ExpectGiven(qrCodeDetector, "qrCodeDetector");
  ExpectGiven(adapter, "externalSignInRequestAdapter");
  _qrCodeDetector = std::move(qrCodeDetector);
  _adapter = std::move(adapter);
  _task = task;
}

void EntryManager::OnFirstFrame() {
  if (_isOver) return;
  _log->LogInfo("Start.");
  _identityManager = &SingletonOf<IdentityManager>();
  _companiesManager = &SingletonOf<CompaniesManager>();
  _loader = &SceneObject::Create("SignInLoader")->Add<LoaderController>();
  _loader->WithTimoutNotification = true;  // it stays as long as work goes on
  _companiesManager->OnActiveCompanyUpdated.AddListener(this, &EntryManager::OnCompanyActivated);
  if (_task == TaskType::SignIn) {
    _trying = StartRoutine(Start(this));
  } else {
    _identityManager->BeginTrial();
    ShowSignInScreen();
    ListenToLinks();
  }
}

void EntryManager::OnDestroyed() {
  End();
  if (_loader) Destroy(Ref<SceneObject>(&_loader->Object()));
}

void EntryManager::GiveUp() {
  if (_isOver || _task == TaskType::SignIn) return;
  End();
  _log->LogInfo("Notify about sign in canceled.");
  SignInCanceled.Invoke();
}

void EntryManager::End() {
  if (std::exchange(_isOver, true)) return;
  _trying.Stop();
  _links = nullptr;
  HideSignInScreen();
  ShowWorking(false);
  CloseCompaniesMenuRequested.Invoke();
  if (_identityManager) _identityManager->EndTrial();
}

void EntryManager::OnCompanyActivated() {
  if (_isOver) return;
  End();
  _log->LogInfo("Notify about selected company.");
  if (_task == TaskType::AddingCompany || (_signedInBy && _signedInBy->IsValid())) TellWhereTheUserIs();
  CompanySelected.Invoke();
}

// Any page may hold a link, and what the user records from now on goes there.
void EntryManager::TellWhereTheUserIs() {
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  const bool hasTeam = company->TeamSlug != CompanyButtonController::DEFAULT_TEAM_SLUG;
  const std::string name = hasTeam ? company->Name + ", " + company->TeamName : company->Name;
  SingletonOf<NotificationManager>().ShowNotification(NotificationType::Info,
                                                      Format(Localise("CompanySelection/now_active"), name));
}

// ---- the stored token ----

Routine EntryManager::Start(EntryManager* entry) {
  co_yield NextFrame{};
  entry->_log->LogInfo("Refresh access token.");
  co_yield WaitForNetwork();
  if (!entry->_identityManager->GetDeviceRefreshToken().empty()) {
    entry->_signedInBy.emplace();
    co_yield EnterWithPatience(entry, Identity::Known);
  } else {
    entry->_log->LogInfo("Can't find refersh token.");
    entry->ShowSignInScreen();
    entry->ListenToLinks();
  }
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

// ---- links and codes ----

// Those that came before are used now. One that comes when the pass is over waits for the next.
void EntryManager::ListenToLinks() {
  if (_links) return;
  _log->LogInfo("Start listen deep links.");
  _links = _adapter->OnSignInByTokenRequested([this](const SignInTokenData& token) {
    _adapter->ClearUnprocessedSignInTriggeredEvents();
    SignInByToken(token);
  });
}

void EntryManager::SignInByToken(const SignInTokenData& token) {
  const bool isSharedLink = token.Type == SignInTokenType::SharedLink;
  const char* refusal = isSharedLink ? SHARED_LINK_ISNT_VALID_MESSAGE : SIGN_IN_ISNT_VALID_MESSAGE;
  if (!token.IsValid()) {
    _log->LogError(isSharedLink ? "Invalid shared link data" : ToText(token));
    return Warn(refusal);
  }
  _log->LogInfo(isSharedLink ? "Sign in by shared link." : "Sign in.");
  Try(token,
      isSharedLink ? _identityManager->SignInBySharedLink(token.Data)
                   : _identityManager->SignIn(token.Data, token.CompanySlug),
      refusal);
}

void EntryManager::SignInByDeviceId() {
  _log->LogInfo("Sign in by device id.");
  Try({}, _identityManager->SignInByDeviceId(), nullptr);
}

// What is in use already changes nothing: it would be refused the second time.
void EntryManager::Try(const SignInTokenData& token, RoutineOf<IdentityPtr> request, const char* refusal) {
  if (_inUse == token) return;
  _inUse = token;
  _trying.Stop();
  CloseCompaniesMenuRequested.Invoke();
  if (_task == TaskType::AddingCompany) ShowSignInScreen();  // whose cross leads back
  ShowWorking(true);
  _trying = StartRoutine(SignIn(this, token, std::move(request), refusal));
}

Routine EntryManager::SignIn(EntryManager* entry, SignInTokenData token, RoutineOf<IdentityPtr> request,
                             const char* refusal) {
  co_yield NextFrame{};  // of several that have waited only the newest is used
  const auto signingIn = AsTask(std::move(request));
  co_yield signingIn.Run();
  if (!signingIn.IsFaulted()) {
    entry->_signedInBy = token;
    co_yield EnterWithPatience(entry, Identity::New);
    co_return;
  }
  entry->_log->LogException(signingIn.Exception());
  entry->_inUse.reset();
  if (!IsRefused(signingIn.Exception())) entry->_passedOverCodes->clear();
  if (refusal) entry->Warn(refusal);
  // Whoever was signed in already stays so.
  if (entry->_signedInBy) co_yield EnterWithPatience(entry, Identity::Known);
  entry->ShowWorking(false);
}

// ---- the company ----

// Nobody should need a new code because the service is down for a moment, or has no companies yet.
Routine EntryManager::EnterWithPatience(EntryManager* entry, Identity identity) {
  IdentityManager& manager = *entry->_identityManager;
  entry->ShowWorking(true);
  for (bool isFirstTry = true;; isFirstTry = false) {
    if (identity == Identity::Known) {
      const auto refreshing = AsTask(manager.AccessTokenRefresh(manager.GetDeviceRefreshToken()));
      co_yield refreshing.Run();
      if (!refreshing.IsFaulted()) {
        identity = Identity::New;
      } else if (IsRefused(refreshing.Exception())) {
        entry->_log->LogInfo("Can't refresh access token, sign in is required.");
        manager.Forget();
        entry->_signedInBy.reset();
      }
    }
    if (!entry->_signedInBy) entry->ShowSignInScreen();
    entry->ListenToLinks();
    co_yield NextFrame{};  // a link that has waited takes over
    if (!entry->_signedInBy) break;

    if (identity == Identity::New) {
      entry->ShowWorking(true);
      const auto opening = AsTask(OpenCompany(entry));
      co_yield opening.Run();
      if (opening.Result()) co_return;
    }
    identity = Identity::Known;
    if (isFirstTry) entry->Warn(Localise(REQUEST_FAILED));
    entry->ShowSignInScreen();  // another code may help
    entry->ShowWorking(false);
    co_yield Seconds{SERVICE_RETRY_SECONDS};
  }
  entry->ShowWorking(false);
}

// The only team, or the one that the token names; else the user chooses. False when there is none.
RoutineOf<bool> EntryManager::OpenCompany(EntryManager* entry) {
  entry->_log->LogInfo("Start company selection.");
  const auto loading = AsTask(entry->_identityManager->LoadDeviceCompanies());
  co_yield loading.Run();
  if (loading.IsFaulted()) {
    entry->_log->LogException(loading.Exception());
    co_yield false;
    co_return;
  }
  if (const auto team = entry->TeamToOpen()) {
    const auto lock = entry->_task == TaskType::AddingCompany ? CompaniesManager::Lock::AskedForNow
                                                              : CompaniesManager::Lock::AskedForLater;
    const auto updating = AsTask(entry->_companiesManager->UpdateActiveCompany(team->first, team->second, lock));
    co_yield updating.Run();
    if (updating.IsFaulted())
      WriteLog(LogKind::Error, Format("Unable to set active company to {0}/{1}. {2}", team->first, team->second,
                                      MessageOf(updating.Exception())));
  }
  if (entry->_companiesManager->DeviceCompanies().empty()) {
    co_yield false;
    co_return;
  }
  entry->HideSignInScreen();
  entry->ShowWorking(false);
  entry->CompanyMenuRequested.Invoke(false, entry->_task == TaskType::AddingCompany);
  co_yield true;
}

std::optional<std::pair<std::string, std::string>> EntryManager::TeamToOpen() const {
  const IdentityPtr identity = _identityManager->Identity();
  if (_identityManager->GetDeviceRole() == DeviceRole::Device && NamesOne(identity->CompaniesSlugs)) {
    const std::string& company = identity->CompaniesSlugs.front();
    const auto* teams = FindIn(identity->TeamSlugsPerCompany, company);
    if (teams && NamesOne(*teams)) return std::pair(company, teams->front());
  }
  if (!_signedInBy->IsValid() || IdentityManager::IsSignInTokenForSuperdevice(_signedInBy->CompanySlug)) return {};
  for (const std::string& company : identity->CompaniesSlugs) {
    const auto* teams = FindIn(identity->TeamSlugsPerCompany, company);
    _log->LogInfo(teams ? company + " ||| " + Join(*teams, ",") : company);
  }
  return std::pair(_signedInBy->CompanySlug, _signedInBy->TeamSlug);
}

// ---- what the user sees ----

void EntryManager::ShowSignInScreen() {
  if (_signInMenu) return;
  _log->LogInfo("Show sign in menu.");
  auto& menu = OpenScreen<SignInMenuController>(&BuildSignInMenu, "SignInMenu");
  _signInMenu = &menu.Object();
  menu.InitData(_task == TaskType::AddingCompany);
  menu.CloseSignInRequested.AddListener(this, &EntryManager::GiveUp);
  _log->LogInfo("Start read qr code.");
  _qrReading = StartRoutine(ReadQrCodes(this));
  _log->LogInfo("Start listen debug sign in.");
  _debugSignIn = _adapter->OnSignInByDeviceIdRequested([this] { SignInByDeviceId(); });
}

void EntryManager::HideSignInScreen() {
  if (!_signInMenu) return;
  _log->LogInfo("Hide sign in menu.");
  Destroy(_signInMenu);
  _signInMenu = nullptr;
  _log->LogInfo("Stop read qr code.");
  _qrReading.Stop();
  if (_qrCodeDetector) _qrCodeDetector->CancelQrCodeScanning();
  _log->LogInfo("Stop listen debug sign in.");
  _debugSignIn = nullptr;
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
      entry->SignInByToken(ReadQrCode(text));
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

void EntryManager::Warn(const std::string& text) const {
  SingletonOf<NotificationManager>().ShowNotification(NotificationType::Warning, text);
}

}  // namespace plom

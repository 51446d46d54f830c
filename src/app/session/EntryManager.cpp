#include "EntryManager.h"

#include "Constants.h"
#include "EngineLog.h"
#include "ExpectGiven.h"
#include "Localisation.h"
#include "NotificationManager.h"
#include "Phone.h"
#include "Scene.h"
#include "Screens.h"
#include "System.h"
#include "TransitionTableFsm.h"

namespace plom {

enum class EntryState { TokenRefreshing, SignInByDeeplink, SignIn, CompanySelection, End };
PLOM_DESCRIBE_ENUM(EntryState, TokenRefreshing, SignInByDeeplink, SignIn, CompanySelection, End)

enum class EntryEvent {
  AccessTokenRefreshed,
  RefreshTokenIsnotFound,
  RefreshAccessTokenFailed,
  RefreshTokenSkipped,
  SignedIn,
  SignInCanceled,
  CompanySelected,
  SignInFailed,
  SignInSkipped,
  SignedInBySharedLink,
  SignBySharedLinkFailed,
  QrCodeDetected,
  DeepLinkTriggered,
  DebugSignInTriggered
};
PLOM_DESCRIBE_ENUM(EntryEvent, AccessTokenRefreshed, RefreshTokenIsnotFound, RefreshAccessTokenFailed,
                   RefreshTokenSkipped, SignedIn, SignInCanceled, CompanySelected, SignInFailed, SignInSkipped,
                   SignedInBySharedLink, SignBySharedLinkFailed, QrCodeDetected, DeepLinkTriggered,
                   DebugSignInTriggered)

class EntryManager::Machine : public TransitionTableFsm<EntryEvent, EntryState, EntryManager> {
 public:
  using TransitionTableFsm::TransitionTableFsm;
};

namespace {

constexpr const char* SIGN_IN_ISNT_VALID_MESSAGE = "Sign-in token isn't valid";
constexpr const char* SHARED_LINK_ISNT_VALID_MESSAGE = "Shared link isn't valid";
constexpr char QR_CODE_RESULT_SPLIT_SYMBOL = '|';
constexpr const char* REQUEST_FAILED = "SystemMessages/request_failed_or_time_out";
constexpr double QR_CODE_RETRY_SECONDS = 3;
constexpr double SERVICE_RETRY_SECONDS = 5;

// What failed may go well later, unlike what the service has refused.
bool IsRefused(const std::exception_ptr& failure) {
  constexpr int REQUEST_TIMEOUT = 408, TOO_MANY_REQUESTS = 429;
  try {
    std::rethrow_exception(failure);
  } catch (const RequestFailure& request) {
    const int status = request.Status();
    return status >= 400 && status < 500 && status != REQUEST_TIMEOUT && status != TOO_MANY_REQUESTS;
  } catch (...) {
    return false;  // a damaged answer
  }
}

// "token|company|team"; what follows is ignored.
SignInTokenData ReadQrCode(const std::string& text) {
  const std::vector<std::string> parts = Split(text, QR_CODE_RESULT_SPLIT_SYMBOL);
  if (parts.size() < 3) throw std::runtime_error("The code is no sign-in code.");
  return {parts[0], parts[1], parts[2], SignInTokenType::OneTimeToken};
}

// The company and team of an identity that has no other.
std::optional<std::pair<std::string, std::string>> OnlyTeamOf(const IdentityViewModel& identity) {
  if (identity.CompaniesSlugs.size() != 1) return {};
  const std::string& company = identity.CompaniesSlugs.front();
  const auto* teams = FindIn(identity.TeamSlugsPerCompany, company);
  if (!teams || teams->size() != 1) return {};
  return std::pair(company, teams->front());
}

}  // namespace

EntryManager::EntryManager() : _log(LogManager::GetLogger<EntryManager>()) {}
EntryManager::~EntryManager() = default;

void EntryManager::InitData(Ref<QrCodeDetector> qrCodeDetector, std::shared_ptr<IExternalSignInRequestAdapter> adapter,
                            TaskType task) {
  ExpectGiven(qrCodeDetector, "qrCodeDetector");
  ExpectGiven(adapter, "externalSignInRequestAdapter");
  _qrCodeDetector = std::move(qrCodeDetector);
  _adapter = std::move(adapter);
  _task = task;
}

void EntryManager::OnFirstFrame() {
  _log->LogInfo("Start.");
  _identityManager = &SingletonOf<IdentityManager>();
  _companiesManager = &SingletonOf<CompaniesManager>();
  _loader = &SceneObject::Create("SignInLoader")->Add<LoaderController>();
  _companiesManager->OnActiveCompanyUpdated.AddListener(this, [this] { Trigger(EntryEvent::CompanySelected); });
  _machine = std::make_unique<Machine>(this, EntryState::TokenRefreshing, "EntryManager");
  DescribeStates();
  DescribeTransitions();
  StartRoutine(_machine->StartFsm());
}

void EntryManager::OnDestroyed() {
  Destroy(_signInMenu);
  if (_loader) Destroy(Ref<SceneObject>(&_loader->Object()));
}

void EntryManager::DescribeStates() {
  using Entry = EntryManager;
  _machine->CreateState(EntryState::TokenRefreshing).Enter([](Entry& entry) { return RefreshStoredToken(&entry); });
  _machine->CreateState(EntryState::SignInByDeeplink)
      .Enter([](Entry& entry) { entry.SignInByWaitingLink(); })
      .Exit([](Entry& entry) { entry.StopListenDeepLinks(); });
  _machine->CreateState(EntryState::SignIn).Enter([](Entry& entry) { entry.EnterSignIn(); }).Exit([](Entry& entry) {
    entry.ExitSignIn();
  });
  _machine->CreateState(EntryState::CompanySelection)
      .Enter([](Entry& entry) { entry.StartCompanySelection(); })
      .Exit([](Entry& entry) { entry.StopCompanySelection(); });
  _machine->CreateState(EntryState::End).Enter([](Entry& entry) {
    entry._adapter->ClearUnprocessedSignInTriggeredEvents();
  });
}

void EntryManager::DescribeTransitions() {
  using Entry = EntryManager;
  using enum EntryEvent;
  const auto add = [this](EntryState from, EntryEvent event, std::optional<EntryState> to,
                          Machine::Action action = {}) { _machine->AddTransition(from, event, to, std::move(action)); };
  const auto signInByTokenType = [](Entry& entry) { entry.SignInByTokenType(); };

  add(EntryState::TokenRefreshing, AccessTokenRefreshed, EntryState::SignInByDeeplink);
  for (const EntryEvent event : {RefreshTokenIsnotFound, RefreshAccessTokenFailed, RefreshTokenSkipped})
    add(EntryState::TokenRefreshing, event, EntryState::SignIn);

  // The device is signed in already, whatever becomes of the link.
  add(EntryState::SignInByDeeplink, DeepLinkTriggered, {}, signInByTokenType);
  for (const EntryEvent event : {SignedIn, SignInFailed, SignInSkipped, SignedInBySharedLink, SignBySharedLinkFailed})
    add(EntryState::SignInByDeeplink, event, EntryState::CompanySelection);

  for (const EntryEvent event : {AccessTokenRefreshed, SignedIn, SignedInBySharedLink})
    add(EntryState::SignIn, event, EntryState::CompanySelection);
  for (const EntryEvent event : {QrCodeDetected, DeepLinkTriggered})
    add(EntryState::SignIn, event, {}, signInByTokenType);
  add(EntryState::SignIn, DebugSignInTriggered, {}, [](Entry& entry) { entry.SignInByDeviceId(); });
  add(EntryState::SignIn, EntryEvent::SignInCanceled, EntryState::End, [](Entry& entry) {
    entry._log->LogInfo("Notify about sign in canceled.");
    entry._companiesManager->KeepActiveCompany();
    entry.SignInCanceled.Invoke();
  });
  for (const EntryEvent event : {SignInFailed, SignBySharedLinkFailed}) add(EntryState::SignIn, event, {});

  add(EntryState::CompanySelection, RefreshAccessTokenFailed, EntryState::SignIn);
  add(EntryState::CompanySelection, EntryEvent::CompanySelected, EntryState::End, [](Entry& entry) {
    entry._log->LogInfo("Notify about selected company.");
    entry.CompanySelected.Invoke();
  });
}

void EntryManager::Trigger(EntryEvent event) { _machine->TriggerEvent(event); }

void EntryManager::Warn(const std::string& text) const {
  SingletonOf<NotificationManager>().ShowNotification(NotificationType::Warning, text);
}

// ---- the stored token ----

Routine EntryManager::RefreshStoredToken(EntryManager* entry) {
  entry->_log->LogInfo("Refresh access token.");
  if (entry->_task == TaskType::AddingCompany) {
    entry->Trigger(EntryEvent::RefreshTokenSkipped);
    co_return;
  }
  co_yield WaitForNetwork();
  const std::string refreshToken = entry->_identityManager->GetDeviceRefreshToken();
  if (refreshToken.empty()) {
    entry->_log->LogInfo("Can't find refersh token.");
    entry->Trigger(EntryEvent::RefreshTokenIsnotFound);
    co_return;
  }
  const auto refreshing = AsTask<IdentityPtr>(entry->_identityManager->AccessTokenRefresh(refreshToken));
  entry->ShowWorking(true);
  co_yield refreshing.Run();
  entry->ShowWorking(false);
  if (refreshing.IsFaulted()) {
    entry->_log->LogInfo("Can't refresh access token, sign in is required.");
    if (!IsRefused(refreshing.Exception())) {
      entry->Warn(Localise(REQUEST_FAILED));
      entry->WaitForService();
    }
    entry->Trigger(EntryEvent::RefreshAccessTokenFailed);
    co_return;
  }
  entry->_identity = refreshing.Result();
  entry->Trigger(EntryEvent::AccessTokenRefreshed);
}

Routine EntryManager::WaitForNetwork() {
  const auto isReachable = [] { return CurrentPhone().System->IsNetworkReachable(); };
  if (isReachable()) co_return;
  auto& notifications = SingletonOf<NotificationManager>();
  const Guid notice = notifications.ShowNotificationPermanent(NotificationType::Warning,
                                                              Localise("SystemMessages/no_internet"));
  while (!isReachable()) co_yield Seconds{Constants::WAITING_INTERNET_CONNECTION_DELAY};
  notifications.HideNotification(notice);
}

void EntryManager::WaitForService() {
  _isServiceAwaited = true;
  _refreshing = StartRoutine(RefreshWhenServiceIsBack(this));
}

// Nobody should need a new code because the service was down for a moment, or had no companies.
Routine EntryManager::RefreshWhenServiceIsBack(EntryManager* entry) {
  while (true) {
    co_yield Seconds{SERVICE_RETRY_SECONDS};
    const IdentityManager& manager = *entry->_identityManager;
    const auto refreshing = AsTask<IdentityPtr>(manager.AccessTokenRefresh(manager.GetDeviceRefreshToken()));
    co_yield refreshing.Run();
    const bool isDown = refreshing.IsFaulted() ? !IsRefused(refreshing.Exception())
                                               : entry->_companiesManager->DeviceCompanies().empty();
    if (isDown) continue;
    entry->_isServiceAwaited = false;
    if (refreshing.IsFaulted()) co_return;
    entry->_identity = refreshing.Result();
    entry->Trigger(EntryEvent::AccessTokenRefreshed);
    co_return;
  }
}

// ---- links and the sign-in screen ----

void EntryManager::SignInByWaitingLink() {
  if (_adapter->HasUnprocessedSignIn())
    StartListenDeepLinks();
  else
    Trigger(EntryEvent::SignInSkipped);
}

void EntryManager::StartListenDeepLinks() {
  _log->LogInfo("Start listen deep links.");
  _deepLinks = _adapter->OnSignInByTokenRequested([this](const SignInTokenData& data) {
    _adapter->ClearUnprocessedSignInTriggeredEvents();  // used now, and not again when the sign-in screen comes back
    _signInTokenData = data;
    Trigger(EntryEvent::DeepLinkTriggered);
  });
}

void EntryManager::StopListenDeepLinks() {
  _log->LogInfo("Stop listen deep links.");
  _deepLinks = nullptr;
}

void EntryManager::EnterSignIn() {
  ShowSignInMenu();
  _log->LogInfo("Start read qr code.");
  _qrReading = StartRoutine(ReadQrCodes(this));
  StartListenDeepLinks();
  _log->LogInfo("Start listen debug sign in.");
  _debugSignIn = _adapter->OnSignInByDeviceIdRequested([this] { Trigger(EntryEvent::DebugSignInTriggered); });
}

void EntryManager::ExitSignIn() {
  _log->LogInfo("Hide sign in menu.");
  Destroy(_signInMenu);
  _log->LogInfo("Stop read qr code.");
  _qrReading.Stop();
  _qrCodeDetector->CancelQrCodeScanning();
  StopListenDeepLinks();
  _log->LogInfo("Stop listen debug sign in.");
  _debugSignIn = nullptr;
  _refreshing.Stop();
  _signingIn.Stop();
  ShowWorking(false);
}

void EntryManager::ShowSignInMenu() {
  _log->LogInfo("Show sign in menu.");
  auto& menu = OpenScreen<SignInMenuController>(&BuildSignInMenu, "SignInMenu");
  _signInMenu = &menu.Object();
  menu.InitData(_task == TaskType::AddingCompany);
  menu.CloseSignInRequested.AddListener(this, [this] { Trigger(EntryEvent::SignInCanceled); });
}

// One code after the other, until the sign-in screen closes, also while one is being used. None counts twice, unless
// the service could not tell what it thinks of it.
Routine EntryManager::ReadQrCodes(EntryManager* entry) {
  while (true) {
    entry->_log->LogInfo("Read qr code.");
    const auto scanning = AsTask(entry->_qrCodeDetector->ScanQrCodeWithRetry(entry->_passedOverCodes));
    co_yield scanning.Run();
    const std::string text = scanning.Result();
    if (text.empty()) co_return;
    entry->_passedOverCodes->insert(text);
    try {
      entry->_signInTokenData = ReadQrCode(text);
      entry->Trigger(EntryEvent::QrCodeDetected);
    } catch (...) {
      entry->_log->LogInfo("Retry qr code read.");
      entry->_log->LogException(std::current_exception());
    }
    co_yield Seconds{QR_CODE_RETRY_SECONDS};
  }
}

// ---- signing in ----

void EntryManager::SignInByTokenType() {
  _signInTokenData.Type == SignInTokenType::SharedLink ? SignInBySharedLink() : SignInByOneTimeToken();
}

void EntryManager::SignInByOneTimeToken() {
  _log->LogInfo("Sign in.");
  const auto fail = [this] {
    Warn(SIGN_IN_ISNT_VALID_MESSAGE);
    Trigger(EntryEvent::SignInFailed);
  };
  if (_signInTokenData.IsValid())
    return RunSignIn(_signInTokenData.Data,
                     _identityManager->SignIn(_signInTokenData.Data, _signInTokenData.CompanySlug),
                     EntryEvent::SignedIn, fail);
  _log->LogError(ToText(_signInTokenData));
  fail();
}

void EntryManager::SignInBySharedLink() {
  _log->LogInfo("Sign in by shared link.");
  const auto fail = [this] {
    Warn(SHARED_LINK_ISNT_VALID_MESSAGE);
    Trigger(EntryEvent::SignBySharedLinkFailed);
  };
  if (_signInTokenData.IsValid())
    return RunSignIn(_signInTokenData.Data, _identityManager->SignInBySharedLink(_signInTokenData.Data),
                     EntryEvent::SignedInBySharedLink, fail);
  _log->LogError("Invalid shared link data");
  fail();
}

void EntryManager::SignInByDeviceId() {
  _log->LogInfo("Sign in by device id.");
  RunSignIn("", _identityManager->SignInByDeviceId(), EntryEvent::SignedIn, [] {});
}

// The newest counts: another token ends a sign-in that is under way, the same one changes nothing. The stored token, if
// it was waiting for the service, waits on after a failure.
void EntryManager::RunSignIn(const std::string& token, Routine request, EntryEvent done,
                             std::function<void()> onFailure) {
  if (_signingIn.IsRunning() && token == _tokenInUse) return;
  _signingIn.Stop();
  _tokenInUse = token;
  _refreshing.Stop();
  auto signingIn = AsTask<IdentityPtr>(std::move(request));
  signingIn.ContinueWith([=, this, used = _signInTokenData](const Task<IdentityPtr>& task) {
    ShowWorking(false);
    if (!task.IsFaulted()) {
      _identity = task.Result();
      _signInTokenData = used;
      return Trigger(done);
    }
    _log->LogException(task.Exception());
    if (_isServiceAwaited) WaitForService();
    if (!IsRefused(task.Exception())) _passedOverCodes->clear();
    _signInTokenData = {};
    onFailure();
  });
  ShowWorking(true);
  _signingIn = RunCoroutine(signingIn, *this);
}

void EntryManager::ShowWorking(bool isWorking) {
  if (!_loader) return;
  if (!isWorking)
    _loader->ResetLoaderAfterTimeout();
  else if (!_loader->IsShown())
    _loader->ShowLoader();
}

// ---- the company ----

void EntryManager::StartCompanySelection() {
  _log->LogInfo("Start company selection.");
  const bool isOrdinary = _identityManager->GetDeviceRole() == DeviceRole::Device;
  if (const auto only = OnlyTeamOf(*_identity); only && isOrdinary)
    return UpdateActiveCompany(only->first, only->second);

  const SignInTokenData& token = _signInTokenData;
  if (!token.IsValid() || IdentityManager::IsSignInTokenForSuperdevice(token.CompanySlug)) return RequestCompanyMenu();
  for (const std::string& company : _identity->CompaniesSlugs) {
    const auto* teams = FindIn(_identity->TeamSlugsPerCompany, company);
    _log->LogInfo(teams ? company + " ||| " + Join(*teams, ",") : company);
  }
  UpdateActiveCompany(token.CompanySlug, token.TeamSlug);
}

void EntryManager::StopCompanySelection() {
  _log->LogInfo("Stop company selection.");
  CloseCompaniesMenuRequested.Invoke();
}

void EntryManager::UpdateActiveCompany(const std::string& companySlug, const std::string& teamSlug) {
  auto updating = AsTask(_companiesManager->UpdateActiveCompany(companySlug, teamSlug));
  updating.ContinueWith([=, this](const Task<>& task) {
    ShowWorking(false);
    if (!task.IsFaulted()) return;
    WriteLog(LogKind::Error, Format("Unable to set active company to {0}/{1}. {2}", companySlug, teamSlug,
                                    MessageOf(task.Exception())));
    RequestCompanyMenu();
  });
  ShowWorking(true);
  RunCoroutine(updating, *this);
}

// With nothing to choose from, the user waits at the sign-in screen, where another identity can help.
void EntryManager::RequestCompanyMenu() {
  if (!_companiesManager->DeviceCompanies().empty()) return CompanyMenuRequested.Invoke(false, false);
  Warn(Localise(REQUEST_FAILED));
  WaitForService();
  Trigger(EntryEvent::RefreshAccessTokenFailed);
}

}  // namespace plom

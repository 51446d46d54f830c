#include "EntryManager.h"

#include "Constants.h"
#include "EngineLog.h"
#include "ExpectGiven.h"
#include "Localisation.h"
#include "NotificationManager.h"
#include "Phone.h"
#include "Scene.h"
#include "SceneExtensions.h"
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
constexpr double QR_CODE_RETRY_SECONDS = 3;
constexpr double SERVICE_RETRY_SECONDS = 5;

// What failed may go well later, unlike what the service has refused.
bool IsServiceDown(const std::exception_ptr& failure) {
  constexpr int NO_ANSWER = 0, SERVER_ERRORS = 500;
  try {
    std::rethrow_exception(failure);
  } catch (const RequestFailure& request) {
    return request.Status() == NO_ANSWER || request.Status() >= SERVER_ERRORS;
  } catch (...) {
    return false;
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
  _companiesManager->OnActiveCompanyUpdated.AddListener(this, [this] { Trigger(EntryEvent::CompanySelected); });
  _machine = std::make_unique<Machine>(this, EntryState::TokenRefreshing, "EntryManager");
  DescribeStates();
  DescribeTransitions();
  StartRoutine(_machine->StartFsm());
}

void EntryManager::OnDestroyed() { Destroy(_signInMenu); }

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
  co_yield refreshing.Run();
  if (refreshing.IsFaulted()) {
    entry->_log->LogInfo("Can't refresh access token, sign in is required.");
    if (IsServiceDown(refreshing.Exception()))
      entry->_refreshing = entry->StartRoutine(RefreshWhenServiceIsBack(entry));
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
                                                              std::string(Constants::INTERNET_CONNECTION_LOST_MESSAGE));
  while (!isReachable()) co_yield Seconds{Constants::WAITING_INTERNET_CONNECTION_DELAY};
  notifications.HideNotification(notice);
}

// Nobody should need a new code because the service was down for a moment, or had no companies.
Routine EntryManager::RefreshWhenServiceIsBack(EntryManager* entry) {
  while (true) {
    co_yield Seconds{SERVICE_RETRY_SECONDS};
    const IdentityManager& manager = *entry->_identityManager;
    const auto refreshing = AsTask<IdentityPtr>(manager.AccessTokenRefresh(manager.GetDeviceRefreshToken()));
    co_yield refreshing.Run();
    const bool isDown = refreshing.IsFaulted() ? IsServiceDown(refreshing.Exception())
                                               : entry->_companiesManager->DeviceCompanies().empty();
    if (isDown) continue;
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
}

void EntryManager::ShowSignInMenu() {
  _log->LogInfo("Show sign in menu.");
  _signInMenu = &AddToRoot(*Instantiate(&BuildSignInMenu, "SignInMenu"));
  auto& menu = *_signInMenu->Get<SignInMenuController>();
  menu.InitData(_task == TaskType::AddingCompany);
  menu.CloseSignInRequested.AddListener(this, [this] { Trigger(EntryEvent::SignInCanceled); });
}

// One code after the other, until the sign-in screen closes. A refused one is passed over, so that it does not hide the
// next.
Routine EntryManager::ReadQrCodes(EntryManager* entry) {
  std::string passedOver;
  while (true) {
    entry->_log->LogInfo("Read qr code.");
    const auto scanning = AsTask<std::string>(entry->_qrCodeDetector->ScanQrCodeWithRetry(passedOver));
    co_yield scanning.Run();
    const std::string text = scanning.Result();
    if (text.empty()) co_return;
    SignInTokenData data;
    try {
      data = ReadQrCode(text);
      entry->_signInTokenData = data;
      entry->Trigger(EntryEvent::QrCodeDetected);
    } catch (...) {
      entry->_log->LogInfo("Retry qr code read.");
      entry->_log->LogException(std::current_exception());
    }
    co_yield Seconds{QR_CODE_RETRY_SECONDS};
    const Until hasEnded{[entry] { return !entry->_signingIn.IsRunning(); }};
    co_yield hasEnded;
    if (!data.IsValid() || data.Data == entry->_refusedToken) passedOver = text;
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
    return RunSignIn(_identityManager->SignIn(_signInTokenData.Data, _signInTokenData.CompanySlug),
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
    return RunSignIn(_identityManager->SignInBySharedLink(_signInTokenData.Data), EntryEvent::SignedInBySharedLink,
                     fail);
  _log->LogError("Invalid shared link data");
  fail();
}

void EntryManager::SignInByDeviceId() {
  _log->LogInfo("Sign in by device id.");
  RunSignIn(_identityManager->SignInByDeviceId(), EntryEvent::SignedIn, [] {});
}

// One at a time: a token that comes meanwhile is used when this one fails. The stored token, if it was waiting for the
// service, then waits on.
void EntryManager::RunSignIn(Routine request, EntryEvent done, std::function<void()> onFailure) {
  if (_signingIn.IsRunning()) return;
  const bool wasRefreshing = _refreshing.IsRunning();
  _refreshing.Stop();
  auto signingIn = AsTask<IdentityPtr>(std::move(request));
  signingIn.ContinueWith([=, this, used = _signInTokenData](const Task<IdentityPtr>& task) {
    if (!task.IsFaulted()) {
      _identity = task.Result();
      _signInTokenData = used;
      return Trigger(done);
    }
    _log->LogException(task.Exception());
    if (wasRefreshing) _refreshing = StartRoutine(RefreshWhenServiceIsBack(this));
    if (!IsServiceDown(task.Exception())) _refusedToken = used.Data;
    if (_signInTokenData.Data != used.Data) return Trigger(EntryEvent::DeepLinkTriggered);
    _signInTokenData = {};
    onFailure();
  });
  _signingIn = RunCoroutine(signingIn, *this);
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
    if (!task.IsFaulted()) return;
    WriteLog(LogKind::Error, Format("Unable to set active company to {0}/{1}. {2}", companySlug, teamSlug,
                                    MessageOf(task.Exception())));
    RequestCompanyMenu();
  });
  RunCoroutine(updating, *this);
}

// With nothing to choose from, the user waits at the sign-in screen, where another identity can help.
void EntryManager::RequestCompanyMenu() {
  if (!_companiesManager->DeviceCompanies().empty()) return CompanyMenuRequested.Invoke(false, false);
  Warn(Localise("SystemMessages/request_failed_or_time_out"));
  _refreshing = StartRoutine(RefreshWhenServiceIsBack(this));
  Trigger(EntryEvent::RefreshAccessTokenFailed);
}

}  // namespace plom

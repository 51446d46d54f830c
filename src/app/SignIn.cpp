#include "SignIn.h"

#include "CompanySelectionMenuFactory.h"
#include "Constants.h"
#include "DebugTools.h"
#include "Hints.h"
#include "IPlacemarkSelector.h"
#include "Menus.h"
#include "MobileMainSceneManager.h"
#include "NotifyUser.h"
#include "PermissionsManager.h"
#include "Refusal.h"
#include "RetryPause.h"
#include "SceneLayersManager.h"
#include "Screens.h"
#include "SignedIn.h"
#include "Telemetry.h"

namespace plom {
namespace {

constexpr const char* OPEN_LINK = "OpenWaitingLink";

// Brings the entry flow the links that reach the application, and the wish of support staff to sign in by device.
class ExternalSignInRequestAdapter : public IExternalSignInRequestAdapter {
 public:
  ExternalSignInRequestAdapter(Ref<DeepLinkReceiver> receiver, Ref<DebugTools> debugTools)
      : _receiver(std::move(receiver)), _debugTools(std::move(debugTools)) {}

  Subscription OnSignInByTokenRequested(std::function<void(const SignInTokenData&)> handler) override {
    const Subscription token = _receiver->SignInTriggered.Subscribe(handler);
    for (const SignInTokenData& data : _receiver->GetLatestSignInTriggeredEvents()) handler(data);
    return token;
  }
  bool HasUnprocessedSignIn() const override { return _receiver->HasUnprocessedSignInTriggeredEvents(); }
  void ClearUnprocessedSignInTriggeredEvents() override { _receiver->ClearUnprocessedSignInTriggeredEvents(); }
  Subscription OnSignInByDeviceIdRequested(std::function<void()> handler) override {
    return _debugTools->SignInRequested.Subscribe(std::move(handler));
  }

 private:
  Ref<DeepLinkReceiver> _receiver;
  Ref<DebugTools> _debugTools;
};

}  // namespace

void SignIn::OnCreated() {
  if (!PermissionsManager().IsImportantPermissionsGranted()) CreatePermissionScreen();
}

void SignIn::OnFirstFrame() {
  _identityManager = &SingletonOf<IdentityManager>();
  _deepLinkReceiver = &SingletonOf<DeepLinkReceiver>();
  _deepLinkReceiver->SignInTriggered.AddListener(this, [this](const SignInTokenData&) {
    _isFailureTold = false;
    StartTimer(OPEN_LINK, 1, 1, [this] { OpenWaitingLink(); });
    OpenWaitingLink();
  });
  StartTimer("LeaveIfRefused", 1, 1, [this] { LeaveIfRefused(); });
}

void SignIn::OpenWaitingLink() {
  const auto link = _deepLinkReceiver->NewestPendingSignIn();
  if (!link) return CancelTimer(OPEN_LINK);  // it has been used
  if (CanSignInHere(*link)) return SignInHere(*link);
  LeaveForAnotherTeam(MainSceneEvent::SignInByDeepLinkRequested);
}

// What he is at can only be sent by somebody who is signed in, and to the team for which it was made.
bool SignIn::CanSignInHere(const SignInTokenData& link) const {
  if (!MustSignInAgain() || _signingInHere.IsRunning() || MayLeave()) return false;
  if (_entryManager || Main().CurrentState() == MainSceneState::Authentication) return false;
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  return link.IsValid() && link.CompanySlug == company->Slug && link.TeamSlug == company->TeamSlug;
}

void SignIn::SignInHere(const SignInTokenData& link) {
  _log->LogInfo("Sign in without leaving.");
  _signingInHere = StartRoutine(GetIn(link));
}

// A link that could not be tried goes on waiting.
Routine SignIn::GetIn(SignInTokenData link) {
  const auto signingIn =
      AsTask(link.Type == SignInTokenType::SharedLink ? _identityManager->SignInBySharedLink(link.Data)
                                                      : _identityManager->SignIn(link.Data, link.CompanySlug));
  co_yield signingIn.Run();
  if (!signingIn.IsFaulted()) {
    _deepLinkReceiver->Forget(link);
    NotifyUser(NotificationType::Success, "SignIn/signed_in_again");
    _loadingCompanies = StartRoutine(_identityManager->LoadDeviceCompanies());
    co_return;
  }
  _log->LogException(signingIn.Exception());
  if (IsRefused(signingIn.Exception())) {
    _deepLinkReceiver->Forget(link);
    NotifyUser(NotificationType::Warning, EntryManager::RefusalTermOf(link));
    co_return;
  }
  if (!std::exchange(_isFailureTold, true)) NotifyUser(NotificationType::Warning, "SystemMessages/did_not_work");
  StartTimer(OPEN_LINK, RetryPause::SIGN_IN_SECONDS, 1, [this] { OpenWaitingLink(); });
}

// A late answer would change who he is by now.
void SignIn::StopSigningInHere() {
  _signingInHere.Stop();
  _loadingCompanies.Stop();
}

// Every request of his is refused. Signing in tells whether the organisation still knows him, and for which team.
void SignIn::LeaveIfRefused() {
  if (_deepLinkReceiver->HasUnprocessedSignInTriggeredEvents()) return;  // that may lead him further
  const bool hasEnded = MustSignInAgain();
  if (!hasEnded && !_identityManager->HasLostTeamAccess()) return;
  if (LeaveForAnotherTeam(MainSceneEvent::IdentityRefused) && hasEnded)
    NotifyUser(NotificationType::Error, "SystemMessages/sign_in_ended");
}

// Whatever the user is at comes first, also what he has just tapped.
bool SignIn::MayLeave() const { return Main().Allows(Activity::Leaving) && !Main().IsUserEditing(); }

bool SignIn::LeaveForAnotherTeam(MainSceneEvent event) {
  if (!MayLeave() || _signingInHere.IsRunning()) return false;
  SingletonOf<Menus>().CloseForAnotherCompany();
  SingletonOf<IPlacemarkSelector>().DeselectPlacemark();
  TriggerEvent(event);
  Main().BlockFingers();
  return true;
}

void SignIn::OnPause(bool isPaused) {
  // The user may have granted in the phone's settings what was refused here. The phone also resumes the application
  // after its own question: asking again would never end.
  const bool isWaitingForPermissions = _permissionScreenController && !_entryManager && !_authorizing.IsRunning();
  if (!isPaused && isWaitingForPermissions && Main().CurrentState() == MainSceneState::Authentication)
    GoOnIfPermitted();
}

void SignIn::StartAuthorization() { _authorizing = StartRoutine(Authorize()); }

Routine SignIn::Authorize() {
  const PermissionsManager permissions;
  while (!permissions.IsPermissionGranted(MobilePermissions::CAMERA)) co_yield NextFrame{};
  const std::vector<std::string> others{MobilePermissions::EXTERNAL_STORAGE_WRITE, MobilePermissions::LOCATION,
                                        MobilePermissions::VOICE_RECORD};
  co_yield permissions.RequestPermissions(others);
  GoOnIfPermitted();
}

void SignIn::GoOnIfPermitted() {
  const bool isGranted = PermissionsManager().IsImportantPermissionsGranted();
  isGranted ? HidePermissionScreen() : CreatePermissionScreen();
  InitEntryManager(isGranted);
}

void SignIn::CreatePermissionScreen() {
  if (!_permissionScreenController)
    _permissionScreenController = &OpenScreen<PermissionScreenController>(&BuildPermissionScreen, "PermissionScreen");
}

void SignIn::HidePermissionScreen() {
  if (_permissionScreenController) _permissionScreenController->HidePermissionScreen();
  _permissionScreenController = nullptr;
}

EntryManager& SignIn::StartEntryFlow(EntryManager::TaskType task) {
  StopSigningInHere();
  DestroyCompaniesMenu();  // of the team before: a link may come while the user chooses
  _entryManager = &Object().Add<EntryManager>();
  _entryManager->InitData(&SingletonOf<QrCodeDetector>(),
                          std::make_shared<ExternalSignInRequestAdapter>(_deepLinkReceiver, &SingletonOf<DebugTools>()),
                          task);
  _entryManager->CompanyMenuRequested.AddListener(this, &SignIn::CreateCompanySelectionMenu);
  _entryManager->CloseCompaniesMenuRequested.AddListener(this, &SignIn::DestroyCompaniesMenu);
  TriggerOn(_entryManager->SignInCanceled, MainSceneEvent::CanceledAddingNewCompany);
  _entryManager->CompanySelected.AddListener(this, [this] {
    if (_entryManager->HasSignedInByToken())
      SingletonOf<SceneLayersManager>().ResetLayerChoices();  // of who had the phone before
  });
  return *_entryManager;
}

void SignIn::InitEntryManager(bool permissionsResult) {
  if (!permissionsResult) return;
  TriggerOn(StartEntryFlow(EntryManager::TaskType::SignIn).CompanySelected, MainSceneEvent::CompanySelected);
}

void SignIn::StopAuthorization() {
  _log->LogInfo("FSM ACTION Stop authorization.");
  _authorizing.Stop();
  EndEntryFlow();
}

void SignIn::EndEntryFlow() {
  DestroyCompaniesMenu();
  if (_entryManager) _entryManager->End();
  Destroy(Ref<Component>(_entryManager));
  _entryManager = nullptr;
}

void SignIn::AddNewCompany() {
  _log->LogInfo("FSM ACTION Add new company.");
  TriggerOn(StartEntryFlow(EntryManager::TaskType::AddingCompany).CompanySelected, MainSceneEvent::CompanyAdded);
}

void SignIn::StopAddingNewCompany() {
  _log->LogInfo("FSM ACTION Stop adding new company.");
  EndEntryFlow();
}

void SignIn::AlreadySignedOut() {
  _log->LogInfo("FSM ACTION Already signed out.");
  NotifyUser(NotificationType::Warning, "SystemMessages/signedout_messages");
}

void SignIn::AlreadySignedIn() {
  _log->LogInfo("FSM ACTION Already signed in.");
  NotifyUser(NotificationType::Warning, "SystemMessages/signedin_messages");
}

void SignIn::SignOut() {
  _log->LogInfo("FSM ACTION Sign out.");
  StopSigningInHere();
  // Support's menu would cover the sign-in screen. A super device can sign in again from there.
  if (_identityManager->GetDeviceRole() == DeviceRole::Device) SingletonOf<DebugTools>().CloseDebugMenu();
  _identityManager->SignOut();
}

void SignIn::CreateCompanySelectionMenu(bool allowsToAddCompany, bool isClosable) {
  _log->LogInfo("FSM ACTION Create company selection menu.");
  DestroyCompaniesMenu();
  _companySelectionMenu =
      CompanySelectionMenuFactory::CreateMenu(allowsToAddCompany, isClosable, &SingletonOf<CompanyLogoProvider>());
  _companySelectionMenu->CompanySelected.AddListener(this, [this] {
    if (!_entryManager) TriggerEvent(MainSceneEvent::CompanySelected);  // while it runs, the entry flow tells it
  });
  _companySelectionMenu->CompanyAccessRefused.AddListener(this, [this] {
    if (_entryManager) _entryManager->ReloadCompanies();
  });
  TriggerOn(_companySelectionMenu->CompanyAddingRequested, MainSceneEvent::AddingNewCompanyRequested);
  _companySelectionMenu->CloseMenuRequested.AddListener(this, &SignIn::DestroyCompaniesMenu);
  _companySelectionMenu->CloseButton->Clicked.AddListener(this, [this] {
    if (_entryManager) _entryManager->CancelAddingCompany();
  });
}

void SignIn::DestroyCompaniesMenu() {
  if (!_companySelectionMenu) return;
  _log->LogInfo("FSM ACTION Destroy companies menu.");
  CloseScreen(_companySelectionMenu);
}

void SignIn::ShowDisclaimer() {
  Destroy(_disclaimer);  // of the company before
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  if (company->Disclaimer.empty()) return;
  auto& disclaimer = OpenScreen<DisclaimerController>(&BuildDisclaimer, "Disclaimer");
  disclaimer.SetDisclaimer(company->Disclaimer);
  _disclaimer = &disclaimer.Object();
}

void SignIn::StoreCompanyChangedEvent() { Telemetry::Instance().Send(Constants::TelemetryEvents::COMPANY_CHANGED); }

}  // namespace plom

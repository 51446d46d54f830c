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

constexpr const char* LINK_TIMER = "HandlePendingLink";

// Passes two kinds of sign-in requests to the entry flow: links, and requests by device id from the debug menu.
class ExternalSignInRequestAdapter : public IExternalSignInRequestAdapter {
 public:
  ExternalSignInRequestAdapter(Ref<DeepLinkReceiver> linkReceiver, Ref<DebugTools> debugTools)
      : _linkReceiver(std::move(linkReceiver)), _debugTools(std::move(debugTools)) {}

  Subscription OnSignInByTokenRequested(std::function<void(const SignInTokenData&)> handler) override {
    const Subscription subscription = _linkReceiver->SignInTriggered.Subscribe(handler);
    for (const SignInTokenData& link : _linkReceiver->GetLatestSignInTriggeredEvents()) handler(link);
    return subscription;
  }
  bool HasUnprocessedSignIn() const override { return _linkReceiver->HasUnprocessedSignInTriggeredEvents(); }
  void ClearUnprocessedSignInTriggeredEvents() override { _linkReceiver->ClearUnprocessedSignInTriggeredEvents(); }
  Subscription OnSignInByDeviceIdRequested(std::function<void()> handler) override {
    return _debugTools->SignInRequested.Subscribe(std::move(handler));
  }

 private:
  Ref<DeepLinkReceiver> _linkReceiver;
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
    _isLinkFailureReported = false;
    StartTimer(LINK_TIMER, 1, 1, [this] { HandlePendingLink(); });
    HandlePendingLink();
  });
  StartTimer("LeaveIfRefused", 1, 1, [this] { LeaveScreenIfAccessLost(); });
}

void SignIn::HandlePendingLink() {
  const auto link = _deepLinkReceiver->NewestPendingSignIn();
  if (!link) return CancelTimer(LINK_TIMER);
  if (CanSignInAgain(*link)) return SignInAgain(*link);
  TryLeaveScreen(MainSceneEvent::SignInByDeepLinkRequested);
}

// True if the link can sign the user in again while the current screen stays open, so that the user can still send an
// open form. The link must be for the active team. False if the screen can be left: then the usual sign-in is opened.
bool SignIn::CanSignInAgain(const SignInTokenData& link) const {
  if (!MustSignInAgain() || _signInAgainRoutine.IsRunning() || CanLeaveScreen()) return false;
  if (_entryManager || Main().CurrentState() == MainSceneState::Authentication) return false;
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  return link.IsValid() && link.CompanySlug == company->Slug && link.TeamSlug == company->TeamSlug;
}

void SignIn::SignInAgain(const SignInTokenData& link) {
  _log->LogInfo("Sign in without leaving.");
  _signInAgainRoutine = StartRoutine(SignInByLink(link));
}

// Signs the user in by the link. If the server neither accepts nor refuses the link, tries again later.
Routine SignIn::SignInByLink(SignInTokenData link) {
  const auto signInTask =
      AsTask(link.Type == SignInTokenType::SharedLink ? _identityManager->SignInBySharedLink(link.Data)
                                                      : _identityManager->SignIn(link.Data, link.CompanySlug));
  co_yield signInTask.Run();
  if (!signInTask.IsFaulted()) {
    _deepLinkReceiver->DeletePendingSignIns(link);
    NotifyUser(NotificationType::Success, "SignIn/signed_in_again");
    _companyLoadingRoutine = StartRoutine(_identityManager->LoadDeviceCompanies());
    co_return;
  }
  _log->LogException(signInTask.Exception());
  if (IsRequestRefused(signInTask.Exception())) {
    _deepLinkReceiver->DeletePendingSignIns(link);
    NotifyUser(NotificationType::Warning, EntryManager::RefusalTextKeyOf(link));
    co_return;
  }
  if (!std::exchange(_isLinkFailureReported, true))
    NotifyUser(NotificationType::Warning, "SystemMessages/did_not_work");
  StartTimer(LINK_TIMER, RetryPause::SIGN_IN_PAUSE_SECONDS, 1, [this] { HandlePendingLink(); });
}

// Cancels the sign-in by SignInAgain(), because a late response would overwrite the next user's identity.
void SignIn::StopSigningInAgain() {
  _signInAgainRoutine.Stop();
  _companyLoadingRoutine.Stop();
}

// If the server refuses the user's requests, returns to the sign-in, which checks if the identity is still valid, and
// for which teams.
void SignIn::LeaveScreenIfAccessLost() {
  if (_deepLinkReceiver->HasUnprocessedSignInTriggeredEvents()) return;  // a new sign-in link may give access again
  const bool mustSignInAgain = MustSignInAgain();
  if (!mustSignInAgain && !_identityManager->HasLostTeamAccess()) return;
  if (TryLeaveScreen(MainSceneEvent::IdentityRefused) && mustSignInAgain)
    NotifyUser(NotificationType::Error, "SystemMessages/sign_in_ended");
}

// True if the current screen may be closed without losing the user's input. False until all earlier taps are handled.
bool SignIn::CanLeaveScreen() const { return Main().Allows(Activity::Leaving) && !Main().IsUserEditing(); }

bool SignIn::TryLeaveScreen(MainSceneEvent event) {
  if (!CanLeaveScreen() || _signInAgainRoutine.IsRunning()) return false;
  SingletonOf<Menus>().CloseSettingsMenus();
  SingletonOf<IPlacemarkSelector>().DeselectPlacemark();
  TriggerEvent(event);
  Main().BlockTaps();
  return true;
}

void SignIn::OnPause(bool isPaused) {
  // Checks the permissions, as the user may have granted them in the phone's settings. Does not request them: the phone
  // also resumes the application after its own permission dialog, so the requests would never end.
  const bool isWaitingForPermissions =
      _permissionScreenController && !_entryManager && !_authorizationRoutine.IsRunning();
  if (!isPaused && isWaitingForPermissions && Main().CurrentState() == MainSceneState::Authentication)
    SignInIfPermissionsGranted();
}

void SignIn::StartAuthorization() { _authorizationRoutine = StartRoutine(Authorize()); }

Routine SignIn::Authorize() {
  const PermissionsManager permissionsManager;
  while (!permissionsManager.IsPermissionGranted(MobilePermissions::CAMERA)) co_yield NextFrame{};
  const std::vector<std::string> permissionsBesidesCamera{MobilePermissions::EXTERNAL_STORAGE_WRITE,
                                                          MobilePermissions::LOCATION, MobilePermissions::VOICE_RECORD};
  co_yield permissionsManager.RequestPermissions(permissionsBesidesCamera);
  SignInIfPermissionsGranted();
}

void SignIn::SignInIfPermissionsGranted() {
  const bool arePermissionsGranted = PermissionsManager().IsImportantPermissionsGranted();
  arePermissionsGranted ? HidePermissionScreen() : CreatePermissionScreen();
  InitEntryManager(arePermissionsGranted);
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
  StopSigningInAgain();
  DestroyCompaniesMenu();  // a sign-in link may have interrupted the selection of a company
  _entryManager = &Object().Add<EntryManager>();
  _entryManager->InitData(&SingletonOf<QrCodeDetector>(),
                          std::make_shared<ExternalSignInRequestAdapter>(_deepLinkReceiver, &SingletonOf<DebugTools>()),
                          task);
  _entryManager->CompanyMenuRequested.AddListener(this, &SignIn::CreateCompanySelectionMenu);
  _entryManager->CloseCompaniesMenuRequested.AddListener(this, &SignIn::DestroyCompaniesMenu);
  TriggerEventWhen(_entryManager->SignInCanceled, MainSceneEvent::CanceledAddingNewCompany);
  _entryManager->CompanySelected.AddListener(this, [this] {
    if (_entryManager->HasSignedInByCodeOrLink())
      SingletonOf<SceneLayersManager>().ResetLayerChoices();  // the choices are those of the previous user
  });
  return *_entryManager;
}

void SignIn::InitEntryManager(bool permissionsResult) {
  if (!permissionsResult) return;
  TriggerEventWhen(StartEntryFlow(EntryManager::TaskType::SignIn).CompanySelected, MainSceneEvent::CompanySelected);
}

void SignIn::StopAuthorization() {
  _log->LogInfo("FSM ACTION Stop authorization.");
  _authorizationRoutine.Stop();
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
  TriggerEventWhen(StartEntryFlow(EntryManager::TaskType::AddingCompany).CompanySelected, MainSceneEvent::CompanyAdded);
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
  StopSigningInAgain();
  // Closes the debug menu, because it would cover the sign-in screen. Devices with access to all companies
  // (SuperDevice) keep the menu open, because they use it to sign in again.
  if (_identityManager->GetDeviceRole() == DeviceRole::Device) SingletonOf<DebugTools>().CloseDebugMenu();
  _identityManager->SignOut();
}

void SignIn::CreateCompanySelectionMenu(bool allowsToAddCompany, bool isClosable) {
  _log->LogInfo("FSM ACTION Create company selection menu.");
  DestroyCompaniesMenu();
  _companySelectionMenu =
      CompanySelectionMenuFactory::CreateMenu(allowsToAddCompany, isClosable, &SingletonOf<CompanyLogoProvider>());
  _companySelectionMenu->CompanySelected.AddListener(this, [this] {
    if (!_entryManager) TriggerEvent(MainSceneEvent::CompanySelected);  // otherwise the entry flow triggers it
  });
  _companySelectionMenu->CompanyAccessRefused.AddListener(this, [this] {
    if (_entryManager) _entryManager->ReloadCompanies();
  });
  TriggerEventWhen(_companySelectionMenu->CompanyAddingRequested, MainSceneEvent::AddingNewCompanyRequested);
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
  Destroy(_disclaimer);  // closes the disclaimer of the previous company
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  if (company->Disclaimer.empty()) return;
  auto& disclaimer = OpenScreen<DisclaimerController>(&BuildDisclaimer, "Disclaimer");
  disclaimer.SetDisclaimer(company->Disclaimer);
  _disclaimer = &disclaimer.Object();
}

void SignIn::StoreCompanyChangedEvent() { Telemetry::Instance().Send(Constants::TelemetryEvents::COMPANY_CHANGED); }

}  // namespace plom

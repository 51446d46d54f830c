// What the main scene does until there is a company with its options.
#include "CompanySelectionMenuFactory.h"
#include "Constants.h"
#include "Hints.h"
#include "Localisation.h"
#include "MobileMainSceneManager.h"
#include "PermissionsManager.h"
#include "SceneExtensions.h"
#include "Telemetry.h"

namespace plom {
namespace {

// Brings the entry flow the links that reach the application. The debug menu, the other source, comes later.
class ExternalSignInRequestAdapter : public IExternalSignInRequestAdapter {
 public:
  explicit ExternalSignInRequestAdapter(Ref<DeepLinkReceiver> receiver) : _receiver(std::move(receiver)) {}

  // Links may have arrived before the entry flow existed, so they are replayed after subscribing.
  // With two stored links, the handler runs twice before the caller even receives the
  // subscription; it must be ready for that. Subscribing first leaves no gap in which a new link
  // could be missed.
  Subscription OnSignInByTokenRequested(std::function<void(const SignInTokenData&)> handler) override {
    const Subscription token = _receiver->SignInTriggered.Subscribe(handler);
    for (const SignInTokenData& data : _receiver->GetLatestSignInTriggeredEvents()) handler(data);
    return token;
  }
  bool HasUnprocessedSignIn() const override { return _receiver->HasUnprocessedSignInTriggeredEvents(); }
  void ClearUnprocessedSignInTriggeredEvents() override { _receiver->ClearUnprocessedSignInTriggeredEvents(); }
  // The handler is dropped and there is no subscription to hold, so callers get null here.
  Subscription OnSignInByDeviceIdRequested(std::function<void()>) override { return nullptr; }

 private:
  Ref<DeepLinkReceiver> _receiver;
};

}  // namespace

// Runs over many frames. It does not request the camera itself but checks once per frame, without
// a time limit, until the permission is there. Only then does it request the others, and wait for
// the answer. StopAuthorization() ends it at any of these waits.
Routine MobileMainSceneManager::Authorize() {
  const PermissionsManager permissions;
  while (!permissions.IsPermissionGranted(MobilePermissions::CAMERA)) co_yield NextFrame{};
  const std::vector<std::string> others{MobilePermissions::EXTERNAL_STORAGE_WRITE, MobilePermissions::LOCATION,
                                        MobilePermissions::VOICE_RECORD};
  co_yield permissions.RequestPermissions(others);
  // The important permissions decide alone, whatever the user answered for the rest. If they are
  // missing, the permission screen is shown, InitEntryManager() returns at once, and the routine
  // ends without an entry flow.
  const bool isGranted = permissions.IsImportantPermissionsGranted();
  isGranted ? HidePermissionScreen() : CreatePermissionScreen();
  InitEntryManager(isGranted);
}

void MobileMainSceneManager::CreatePermissionScreen() {
  // Authorize() may come here while the screen is already open; a second one would cover it, and
  // the reference to the first would be lost.
  if (_permissionScreenController) return;
  const auto screen = Instantiate(&BuildPermissionScreen, "PermissionScreen");
  AddToRoot(*screen);
  _permissionScreenController = screen->GetInChildren<PermissionScreenController>(true);
}

void MobileMainSceneManager::HidePermissionScreen() {
  if (_permissionScreenController) _permissionScreenController->HidePermissionScreen();
  // Clearing the reference lets CreatePermissionScreen() open a new screen later.
  _permissionScreenController = nullptr;
}

// Holds what signing in and adding a company have in common. It leaves CompanySelected
// unconnected, because each caller triggers a different event for it: CompanySelected or
// CompanyAdded. A new caller must connect it too, or the choice of a company has no effect on the
// state.
EntryManager& MobileMainSceneManager::StartEntryFlow(EntryManager::TaskType task) {
  _entryManager = &Object().Add<EntryManager>();
  _entryManager->InitData(&SingletonOf<QrCodeDetector>(),
                          std::make_shared<ExternalSignInRequestAdapter>(_deepLinkReceiver), task);
  _entryManager->CompanyMenuRequested.AddListener(this, &MobileMainSceneManager::CreateCompanySelectionMenu);
  _entryManager->SignInCanceled.AddListener(this, [this] { TriggerEvent(Event::CanceledAddingNewCompany); });
  return *_entryManager;
}

void MobileMainSceneManager::InitEntryManager(bool permissionsResult) {
  if (!permissionsResult) return;
  EntryManager& entry = StartEntryFlow(EntryManager::TaskType::SignIn);
  entry.CompanySelected.AddListener(this, [this] { TriggerEvent(Event::CompanySelected); });
  entry.CloseCompaniesMenuRequested.AddListener(this, &MobileMainSceneManager::DestroyCompaniesMenu);
}

void MobileMainSceneManager::StopAuthorization() {
  _log->LogInfo("FSM ACTION Stop authorization.");
  // The routine is stopped first, because it could otherwise still start an entry flow after the
  // present one is removed. Clearing _entryManager at the end also matters to the company menu,
  // which triggers CompanySelected itself when there is no entry flow.
  _authorizing.Stop();
  DestroyCompaniesMenu();
  Destroy(Ref<Component>(_entryManager));
  _entryManager = nullptr;
}

void MobileMainSceneManager::AddNewCompany() {
  _log->LogInfo("FSM ACTION Add new company.");
  DestroyCompaniesMenu();  // a link may come while the user chooses
  StartEntryFlow(EntryManager::TaskType::AddingCompany).CompanySelected.AddListener(this, [this] {
    TriggerEvent(Event::CompanyAdded);
  });
}

void MobileMainSceneManager::AlreadySignedOut() {
  _log->LogInfo("FSM ACTION Already signed out.");
  _notificationManager->ShowNotification(NotificationType::Warning, Localise("SystemMessages/signedout_messages"));
}

void MobileMainSceneManager::AlreadySignedIn() {
  _log->LogInfo("FSM ACTION Already signed in.");
  _notificationManager->ShowNotification(NotificationType::Warning, Localise("SystemMessages/signedin_messages"));
}

void MobileMainSceneManager::SignOut() {
  _log->LogInfo("FSM ACTION Sign out.");
  // Stopped before the scene is cleaned and the identity is dropped, so that the routine cannot
  // continue for a user who has signed out.
  _requestingReload.Stop();
  CleanScene();
  _identityManager->SignOut();
}

// Replaces a menu that is still open, so a repeated request does not stack two of them. Whether an
// entry flow exists is checked when the user chooses, not when the menu is created. Without that
// check, adding a company could trigger both CompanySelected and CompanyAdded for one choice.
void MobileMainSceneManager::CreateCompanySelectionMenu(bool allowsToAddCompany, bool isClosable) {
  _log->LogInfo("FSM ACTION Create company selection menu.");
  DestroyCompaniesMenu();
  _companySelectionMenu =
      CompanySelectionMenuFactory::CreateMenu(allowsToAddCompany, isClosable, &SingletonOf<CompanyLogoProvider>());
  _companySelectionMenu->CompanySelected.AddListener(this, [this] {
    if (!_entryManager) TriggerEvent(Event::CompanySelected);  // while it runs, the entry flow tells it
  });
  _companySelectionMenu->CompanyAddingRequested.AddListener(this,
                                                            [this] { TriggerEvent(Event::AddingNewCompanyRequested); });
  _companySelectionMenu->CloseMenuRequested.AddListener(this, &MobileMainSceneManager::DestroyCompaniesMenu);
}

void MobileMainSceneManager::DestroyCompaniesMenu() {
  // Callers need not know if a menu is open: without one, nothing happens and nothing is logged.
  if (!_companySelectionMenu) return;
  _log->LogInfo("FSM ACTION Destroy companies menu.");
  Destroy(Ref<SceneObject>(&_companySelectionMenu->Object()));
}

void MobileMainSceneManager::ShowDisclaimer() {
  Destroy(_disclaimer);  // of the company before
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  // This check comes after the old disclaimer is destroyed, so a company without a text does not
  // keep showing the previous one.
  if (company->Disclaimer.empty()) return;
  _disclaimer = &AddToRoot(*Instantiate(&BuildDisclaimer, "Disclaimer"));
  _disclaimer->Get<DisclaimerController>()->SetDisclaimer(company->Disclaimer);
}

void MobileMainSceneManager::StoreCompanyChangedEvent() {
  Telemetry::Instance().Send(Constants::TelemetryEvents::COMPANY_CHANGED);
}

// ---- local authentication ----

void MobileMainSceneManager::CheckDeviceAuthentication() {
  if (!CurrentOptions().IsLocalAuthenticationEnabled) return TriggerEvent(Event::Authenticated);
  // The listener is added before the call, so a result that arrives during the call is not missed.
  // If the call returns true, OnAuthResultReceived() decides what follows; if it returns false, no
  // result is awaited and the event is triggered below.
  _localAuthentication->AuthenticationResult.AddListener(this, &MobileMainSceneManager::OnAuthResultReceived);
  if (_localAuthentication->CallAuthenticationWithBiometrics()) return;
  _log->LogWarning("Device haven`t any active authentication policies");
  TriggerEvent(Event::Authenticated);
}

void MobileMainSceneManager::OnAuthResultReceived(AuthenticationStatus status) {
  // Cancelling leads back only if there is something else to choose. A normal device with one
  // company quits, with three it triggers AuthenticationCanceled, and a SuperDevice triggers it
  // even with one. A result that is neither success nor cancellation quits in all cases.
  const bool hasNoChoice =
      _identityManager->GetDeviceRole() != DeviceRole::SuperDevice &&
      ExecutionContext::Instance().GetProperty<std::vector<CompanyPtr>>("DeviceCompanies").size() == 1;
  if (status == AuthenticationStatus::Succeeded)
    TriggerEvent(Event::Authenticated);
  else if (status == AuthenticationStatus::Canceled && !hasNoChoice)
    TriggerEvent(Event::AuthenticationCanceled);
  else
    _localAuthentication->QuitAuthentication();
}

void MobileMainSceneManager::ExitFromAuthentication() {
  // Undoes the AddListener() of CheckDeviceAuthentication(). Otherwise each further check would
  // add a listener, and one result would be handled several times.
  _localAuthentication->AuthenticationResult.RemoveListener(this, &MobileMainSceneManager::OnAuthResultReceived);
}

// ---- options ----

// After a second sign-in those of the first company must not stay.
void MobileMainSceneManager::LoadOptionsAfterSelection() {
  _log->LogInfo("FSM ACTION Load application options.");
  Task<> loading(_applicationOptionsManager->IsOptionsLoaded() ? _applicationOptionsManager->ReloadOptions()
                                                               : _applicationOptionsManager->LoadOptions());
  // OptionsLoaded is triggered after a failure too, which is only logged; otherwise the state that
  // waits for the event would never end.
  loading.ContinueWith([this](const Task<>& task) {
    if (task.IsFaulted()) _log->LogException(task.Exception());
    TriggerEvent(Event::OptionsLoaded);
  });
  RunCoroutine(loading, *this);
}

void MobileMainSceneManager::ReloadOptions() {
  _log->LogInfo("FSM ACTION Reload options");
  Task<> loading(_applicationOptionsManager->ReloadOptions());
  loading.ContinueWith([this](const Task<>& task) {
    // Comes first so that a failure which Wait() throws skips the update. Unlike
    // LoadOptionsAfterSelection(), this method triggers no event.
    task.Wait();
    UpdateRelationsAfterOptionsLoaded();
  });
  RunCoroutine(loading, *this);
}

void MobileMainSceneManager::SynchronizeOptions() {
  _log->LogInfo("FSM ACTION Synchronize options after company selection");
  _applicationOptionsManager->CompanySwitched();
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  // Without prescribed options the three values below stay as they are, but the manager has
  // already been told of the switch.
  if (!company->ApplicationOptions) return;
  // What the company prescribes holds from now on; the user's own choices stay.
  _applicationOptionsManager->ChangeIsFixedHeightEnabled(company->ApplicationOptions->IsFixedHeightEnabled);
  _applicationOptionsManager->ChangeLocalAuthneticationEnabled(
      company->ApplicationOptions->IsLocalAuthenticationEnabled);
  _applicationOptionsManager->ChangeSurfaceOffset(company->ApplicationOptions->SurfaceOffset);
}

void MobileMainSceneManager::UpdateRelationsAfterOptionsLoaded() {
  const ApplicationOptionsViewModel options = CurrentOptions();
  SetLanguage(std::string(LanguageCode(options.Language)));
  _sceneManager->SetMeasurementUnits(options.MeasurementSystem);
  GnssModeChanged();
  UpdateAntennaOffsetDetectorSettings();
  ElevationProviderUpdated();
  // Fixed only if all three conditions hold: ExternalOnly with an enabled pole gives true,
  // ExternalOnly without a pole gives false. The pole is tested before its IsEnabled is read,
  // because it may be absent.
  const bool isHeightFixed =
      options.GnssMode == GnssMode::ExternalOnly && options.ElevationPole && options.ElevationPole->IsEnabled;
  // Overwrites the fixed height that SynchronizeOptions() took from the company. The drift
  // adjustment always gets the opposite value, so this method never leaves both switched on.
  _applicationOptionsManager->ChangeIsFixedHeightEnabled(isHeightFixed);
  _applicationOptionsManager->ChangeIsAutoVerticalDriftAdjustmentEnabled(!isHeightFixed);
}

}  // namespace plom

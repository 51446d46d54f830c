// Runs one sign-in by the stored token, a QR code or a link. The sign-in ends when a company is active, or when the
// user cancels adding a company.
//
//   auto& entry = Object().Add<EntryManager>();
//   entry.InitData(qrCodeDetector, adapter, EntryManager::TaskType::SignIn);
//   entry.CompanySelected.AddListener(this, …);  // and the other three events
//
// The sign-in starts automatically in the first frame. When it has ended, the owner destroys the EntryManager.
//
// Each sign-in attempt is one routine, which sends the token and loads the companies. A transition of the state machine
// starts the routine. At its end, the routine triggers an event. A newer attempt stops the current one.
#pragma once

#include "IExternalSignInRequestAdapter.h"
#include "IdentityManager.h"
#include "LoaderController.h"
#include "QrCodeDetector.h"
#include "SignInMenuController.h"
#include "TransitionTableFsm.h"

namespace plom {

enum class EntryState { TokenRefreshing, SignInByDeeplink, SignIn, CompanySelection, End };
PLOM_DESCRIBE_ENUM(EntryState, TokenRefreshing, SignInByDeeplink, SignIn, CompanySelection, End)

enum class EntryEvent {
  AccessTokenRefreshed,
  RefreshTokenIsnotFound,
  RefreshAccessTokenFailed,  // also triggered if no companies could be loaded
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

class EntryManager : public Component {
 public:
  // SignIn tries the stored token first. AddingCompany needs a new token. If the user cancels AddingCompany, the
  // previous identity stays.
  enum class TaskType { SignIn, AddingCompany };

  EntryManager();

  Event<> CompanySelected;                 // a company is active now
  Event<> SignInCanceled;                  // the user has cancelled adding a company
  Event<bool, bool> CompanyMenuRequested;  // arguments: can companies be added, can the menu be closed
  Event<> CloseCompaniesMenuRequested;

  // True if the user has signed in by a code or a link in this sign-in, not by the stored token or the device ID.
  bool HasSignedInByCodeOrLink() const { return _signInSource && _signInSource->IsValid(); }
  static const char* RefusalTextKeyOf(const SignInTokenData& token);  // the message for a refused token

  // Sets the task and the objects that the sign-in uses. Call it right after adding this component. Throws
  // std::invalid_argument if the detector or the adapter is null.
  void InitData(Ref<QrCodeDetector> qrCodeDetector, std::shared_ptr<IExternalSignInRequestAdapter> adapter,
                TaskType task);
  void ReloadCompanies();      // call it when the service has refused access to a company in the menu
  void CancelAddingCompany();  // called by the close button of the sign-in screen or of the company menu
  void End();                  // cancels the sign-in, and closes its screens

  void OnFirstFrame() override;
  void OnDestroyed() override;

 private:
  void BuildStateMachine();

  Routine RefreshToken();
  static Routine WaitForNetwork();
  RoutineOf<bool> RefreshTokenAndLoadCompanies();
  RoutineOf<bool> LoadCompanies();
  void RetryTokenRefreshNow();
  void RetryTokenRefreshLater();
  Routine RetryTokenRefresh(double firstPauseSeconds);

  void StartListeningToLinks();
  void StopListeningToLinks();
  void HandleSignInToken(const SignInTokenData& token, EntryEvent event);
  void SignInByToken();
  void SignInByDeviceId();
  void StartSignInAttempt(const SignInTokenData& token, RoutineOf<IdentityPtr> request);
  Routine SignInAndLoadCompanies(SignInTokenData token, RoutineOf<IdentityPtr> request);

  void SignInByPendingLink();
  void EnterSignInState();
  void ExitSignInState();
  void StartCompanySelection();
  void StopCompanySelection();
  Routine OpenCompanyOrMenu();
  std::optional<std::pair<std::string, std::string>> TeamToOpen() const;

  void OnCompanyActivated();
  void NotifyCompanySelected();
  void NotifySignInCanceled();
  void ShowActiveTeamToast() const;

  void ShowSignInScreen();
  void HideSignInScreen();
  void UpdateInstructions() const;
  static Routine ReadQrCodes(EntryManager* manager);
  void SetLoaderVisible(bool isVisible);

  TransitionTableFsm<EntryEvent, EntryState, EntryManager> _fsm;
  TaskType _taskType = TaskType::SignIn;
  Ref<QrCodeDetector> _qrCodeDetector;
  std::shared_ptr<IExternalSignInRequestAdapter> _signInRequestAdapter;
  Ref<IdentityManager> _identityManager;
  Ref<CompaniesManager> _companiesManager;
  LogPtr _log;

  RoutineHandle _signInAttempt;
  SignInTokenData _signInTokenData;   // of the newest code or link; empty if the sign-in has failed or expired
  bool _isSignInTokenUnused = false;  // _signInTokenData has not been used yet
  // Shows how the user has signed in:
  //  - a valid token: by a code or link with this token
  //  - an empty token: by the stored refresh token or the device ID
  //  - nullopt: not yet, or the service requires a new sign-in
  std::optional<SignInTokenData> _signInSource;
  const std::shared_ptr<std::set<std::string>> _ignoredQrCodes = std::make_shared<std::set<std::string>>();
  bool _hasSignInEnded = false;
  CompanyPtr _companyBeforeSignIn;  // null at the application's start

  Ref<SignInMenuController> _signInMenu;
  Ref<LoaderController> _loader;
  Subscription _linkSubscription, _debugSignInSubscription;
  RoutineHandle _qrCodeRoutine;
};

}  // namespace plom

// One pass from the stored token, a code or a link to the active company.
//
//   auto& entry = Object().Add<EntryManager>();
//   entry.InitData(qrCodeDetector, adapter, EntryManager::TaskType::SignIn);
//   entry.CompanySelected.AddListener(this, …);  // and the other three events
//
// It starts by itself in its first frame; its owner destroys it when the pass is over.
//
// Each try to get in is a routine of its own, from the token to the companies: a row of the machine starts it, an event
// ends it, and a newer one takes its place wherever it is.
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
  RefreshAccessTokenFailed,  // refused, or the service that knows the user lets him in later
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
  // Adding a company skips the stored token, and the user can give it up: then he is who he was before.
  enum class TaskType { SignIn, AddingCompany };

  EntryManager();

  Event<> CompanySelected;                 // there is an active company
  Event<> SignInCanceled;                  // the user has given up
  Event<bool, bool> CompanyMenuRequested;  // allows adding a company, closable
  Event<> CloseCompaniesMenuRequested;

  // Whether somebody has come in by a code or a link, in this pass.
  bool HasSignedInByToken() const { return _signedInBy && _signedInBy->IsValid(); }
  static const char* RefusalTermOf(const SignInTokenData& token);  // the term that tells the user

  // Right after adding the component. A missing detector or adapter is an std::invalid_argument.
  void InitData(Ref<QrCodeDetector> qrCodeDetector, std::shared_ptr<IExternalSignInRequestAdapter> adapter,
                TaskType task);
  void ReloadCompanies();      // anew, as one that was offered has refused the user
  void CancelAddingCompany();  // by the cross of the sign-in screen or of the company menu
  void End();                  // the owner wants no more of it; a company that has not been chosen yet will not be

  void OnFirstFrame() override;
  void OnDestroyed() override;

 private:
  void Describe();

  Routine RefreshToken();
  static Routine WaitForNetwork();
  RoutineOf<bool> Renew();
  RoutineOf<bool> LoadCompanies();
  void TryAgain();
  void TryAgainLater();
  Routine KeepTrying(double firstPauseSeconds);

  void StartListeningToLinks();
  void StopListeningToLinks();
  void Use(const SignInTokenData& token, EntryEvent news);
  void SignInByToken();
  void SignInByDeviceId();
  void Try(const SignInTokenData& token, RoutineOf<IdentityPtr> request);
  Routine GetIn(SignInTokenData token, RoutineOf<IdentityPtr> request);

  void SignInByWaitingLink();
  void EnterSignIn();
  void ExitSignIn();
  void StartCompanySelection();
  void StopCompanySelection();
  Routine OpenCompany();
  std::optional<std::pair<std::string, std::string>> TeamToOpen() const;

  void CompanyActivated();
  void NotifyCompanySelected();
  void NotifySignInCanceled();
  void TellWhereTheUserIs() const;

  void ShowSignInScreen();
  void HideSignInScreen();
  void UpdateHelpText() const;
  static Routine ReadQrCodes(EntryManager* entry);
  void ShowWorking(bool isWorking);

  TransitionTableFsm<EntryEvent, EntryState, EntryManager> _fsm;
  TaskType _task = TaskType::SignIn;
  Ref<QrCodeDetector> _qrCodeDetector;
  std::shared_ptr<IExternalSignInRequestAdapter> _adapter;
  Ref<IdentityManager> _identityManager;
  Ref<CompaniesManager> _companiesManager;
  LogPtr _log;

  RoutineHandle _trying;
  SignInTokenData _signInTokenData;            // the newest; empty after it has failed
  bool _isTokenNew = false;                    // and not tried yet
  std::optional<SignInTokenData> _signedInBy;  // in this pass; without a token by the stored one or the device's id
  const std::shared_ptr<std::set<std::string>> _passedOverCodes = std::make_shared<std::set<std::string>>();
  bool _isOver = false;
  CompanyPtr _companyBefore;  // none at the application's start

  Ref<SignInMenuController> _signInMenu;
  Ref<LoaderController> _loader;
  Subscription _links, _debugSignIn;
  RoutineHandle _qrReading;
};

}  // namespace plom

// One pass from the stored token, a code or a link to the active company.
//
//   auto& entry = Object().Add<EntryManager>();
//   entry.InitData(qrCodeDetector, adapter, EntryManager::TaskType::SignIn);
//   entry.CompanySelected.AddListener(this, …);  // and the other three events
//
// It starts by itself in its first frame; its owner destroys it when the pass is over.
#pragma once

#include "IExternalSignInRequestAdapter.h"
#include "IdentityManager.h"
#include "LoaderController.h"
#include "QrCodeDetector.h"
#include "SignInMenuController.h"

namespace plom {

enum class EntryEvent;

class EntryManager : public Component {
 public:
  // Adding a company skips the stored token, and its sign-in screen can be closed.
  enum class TaskType { SignIn, AddingCompany };

  EntryManager();
  ~EntryManager() override;

  Event<> CompanySelected;                 // there is an active company
  Event<> SignInCanceled;                  // the user has closed the sign-in screen
  Event<bool, bool> CompanyMenuRequested;  // allows adding a company, closable
  Event<> CloseCompaniesMenuRequested;

  // Right after adding the component. A missing detector or adapter is an std::invalid_argument.
  void InitData(Ref<QrCodeDetector> qrCodeDetector, std::shared_ptr<IExternalSignInRequestAdapter> adapter,
                TaskType task);
  void OnFirstFrame() override;
  void OnDestroyed() override;

 private:
  class Machine;
  void DescribeStates();
  void DescribeTransitions();
  void Trigger(EntryEvent event);
  void Warn(const std::string& text) const;

  static Routine RefreshStoredToken(EntryManager* entry);
  static Routine WaitForNetwork();
  static Routine RefreshWhenServiceIsBack(EntryManager* entry);

  void SignInByWaitingLink();
  void StartListenDeepLinks();
  void StopListenDeepLinks();
  void EnterSignIn();
  void ExitSignIn();
  void ShowSignInMenu();
  static Routine ReadQrCodes(EntryManager* entry);

  void SignInByTokenType();
  void SignInByOneTimeToken();
  void SignInBySharedLink();
  void SignInByDeviceId();
  void RunSignIn(const std::string& token, Routine request, EntryEvent done, std::function<void()> onFailure);
  void WaitForService();
  void ShowWorking(bool isWorking);

  void StartCompanySelection();
  void StopCompanySelection();
  void UpdateActiveCompany(const std::string& companySlug, const std::string& teamSlug);
  void RequestCompanyMenu();

  TaskType _task = TaskType::SignIn;
  Ref<QrCodeDetector> _qrCodeDetector;
  std::shared_ptr<IExternalSignInRequestAdapter> _adapter;
  Ref<IdentityManager> _identityManager;
  Ref<CompaniesManager> _companiesManager;
  LogPtr _log;
  std::unique_ptr<Machine> _machine;

  IdentityPtr _identity;             // of the last refresh or sign-in
  SignInTokenData _signInTokenData;  // the last that came
  std::string _tokenInUse;           // of the sign-in under way; empty for one by device id
  const std::shared_ptr<std::set<std::string>> _passedOverCodes = std::make_shared<std::set<std::string>>();
  bool _isServiceAwaited = false;  // to refresh the stored token

  Ref<SceneObject> _signInMenu;
  Ref<LoaderController> _loader;
  Subscription _deepLinks, _debugSignIn;
  RoutineHandle _qrReading, _refreshing, _signingIn;
};

}  // namespace plom

// Signs the user in: permissions, the entry flow (EntryManager) and the selection of a company. Also handles sign-in
// links that are opened later, and returns to the sign-in if the server rejects the user.
#pragma once

#include "CompanySelectionMenuController.h"
#include "DeepLinkReceiver.h"
#include "EntryManager.h"
#include "MainScenePart.h"
#include "PermissionScreenController.h"

namespace plom {

class SignIn : public MainScenePart {
 public:
  void OnCreated() override;
  void OnFirstFrame() override;
  void OnPause(bool isPaused) override;

  void StartAuthorization();
  void StopAuthorization();  // cancels the sign-in, and closes its screens
  void AddNewCompany();
  void StopAddingNewCompany();
  void AlreadySignedOut();  // only shows a message
  void AlreadySignedIn();   // only shows a message
  void SignOut();

  void CreateClosableCompanyMenu() { CreateCompanySelectionMenu(true, true); }
  void DestroyCompaniesMenu();
  void ShowDisclaimer();
  void StoreCompanyChangedEvent();  // sends the event to the telemetry

 private:
  Routine Authorize();
  void SignInIfPermissionsGranted();
  void CreatePermissionScreen();
  void HidePermissionScreen();
  void HandlePendingLink();
  bool CanSignInAgain(const SignInTokenData& link) const;
  void SignInAgain(const SignInTokenData& link);
  Routine SignInByLink(SignInTokenData link);
  void StopSigningInAgain();
  void LeaveScreenIfAccessLost();
  bool CanLeaveScreen() const;
  bool TryLeaveScreen(MainSceneEvent event);  // returns false if the user is busy or is signing in again
  void InitEntryManager(bool permissionsResult);
  EntryManager& StartEntryFlow(EntryManager::TaskType task);
  void EndEntryFlow();
  void CreateCompanySelectionMenu(bool allowsToAddCompany, bool isClosable);

  Ref<IdentityManager> _identityManager;
  Ref<DeepLinkReceiver> _deepLinkReceiver;
  Ref<PermissionScreenController> _permissionScreenController;
  Ref<EntryManager> _entryManager;
  Ref<CompanySelectionMenuController> _companySelectionMenu;
  Ref<SceneObject> _disclaimer;
  RoutineHandle _authorizationRoutine;
  RoutineHandle _signInAgainRoutine;     // signs in again, while the current screen stays open
  RoutineHandle _companyLoadingRoutine;  // loads the companies after signing in again
  bool _isLinkFailureReported = false;   // the user was told that the newest link has not worked yet
};

}  // namespace plom

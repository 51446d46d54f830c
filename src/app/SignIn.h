// Who uses the phone, and for which company: permissions, the entry flow, the companies' menu.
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
  void StopAuthorization();
  void AddNewCompany();
  void StopAddingNewCompany();
  void AlreadySignedOut();
  void AlreadySignedIn();
  void SignOut();

  void CreateClosableCompanyMenu() { CreateCompanySelectionMenu(true, true); }
  void DestroyCompaniesMenu();
  void ShowDisclaimer();
  void StoreCompanyChangedEvent();

 private:
  Routine Authorize();
  void GoOnIfPermitted();
  void CreatePermissionScreen();
  void HidePermissionScreen();
  void OpenWaitingLink();
  bool CanSignInHere(const SignInTokenData& link) const;
  void SignInHere(const SignInTokenData& link);
  Routine GetIn(SignInTokenData link);
  void StopSigningInHere();
  void LeaveIfRefused();
  bool MayLeave() const;
  bool LeaveForAnotherTeam(MainSceneEvent event);  // false: he is at work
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
  RoutineHandle _authorizing;
  RoutineHandle _signingInHere;     // without leaving what he is at
  RoutineHandle _loadingCompanies;  // of whoever has signed in there
  bool _isFailureTold = false;      // of the newest link
};

}  // namespace plom

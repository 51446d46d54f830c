// The menu in which the user chooses a company and team.
#pragma once

#include "CompaniesManager.h"
#include "SearchController.h"

namespace plom {

class CompanySelectionMenuController : public Component {
 public:
  Event<> CompanySelected;       // the chosen company is active now
  Event<> CompanyAccessRefused;  // the service has refused access to the chosen company
  Event<> CompanyAddingRequested;
  Event<> CloseMenuRequested;  // the owner must destroy the menu; also raised after the user's choice

  // Parts of the screen. The function that builds the screen sets these members.
  Ref<SceneObject> Container;  // contains the rows of the companies
  Ref<Button> CloseButton, AddCompanyButton;
  Ref<SearchController> CompaniesSearch;  // only in the menu for many companies

  // Throws std::runtime_error if the device has no companies.
  void Init(bool allowsToAddCompany, bool isClosable, const Ref<CompanyLogoProvider>& companyLogoProvider);
  void OnCreated() override;

 private:
  void AddMissingCompanyRows();
  CompanyButtonController& AddCompanyRow(const CompanyPtr& company, const std::string& rowName);
  void ActivateCompany(const CompanyPtr& company);

  std::vector<Ref<CompanyButtonController>> _buttons;  // from top to bottom
  Ref<CompanyLogoProvider> _companyLogoProvider;
  CompaniesManager::UnlockCheck _unlockCheck{};  // Now if the menu can be closed, because a team is active already
  RoutineHandle _companyActivation;              // only one runs at a time
};

}  // namespace plom

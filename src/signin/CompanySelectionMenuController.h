// The menu in which the user chooses a company and team.
#pragma once

#include "CompaniesManager.h"
#include "SearchController.h"

namespace plom {

class CompanySelectionMenuController : public Component {
 public:
  Event<> CompanySelected;       // the chosen one is active now
  Event<> CompanyAccessRefused;  // the chosen one is not open to the user, or not any more
  Event<> CompanyAddingRequested;
  Event<> CloseMenuRequested;  // also after choosing and adding; the owner destroys the menu

  // What the template is made of.
  Ref<SceneObject> Container;  // of the buttons
  Ref<Button> CloseButton, AddCompanyButton;
  Ref<SearchController> CompaniesSearch;  // only in the menu for many companies

  // std::runtime_error when the device has no companies.
  void Init(bool allowsToAddCompany, bool isClosable, const Ref<CompanyLogoProvider>& companyLogoProvider);
  void OnCreated() override;

 private:
  void ShowCompanies();
  CompanyButtonController& AddRow(const CompanyPtr& company, const std::string& name);
  void Select(const CompanyPtr& company);

  std::vector<Ref<CompanyButtonController>> _buttons;  // from the top
  Ref<CompanyLogoProvider> _companyLogoProvider;
  CompaniesManager::Lock _lock{};  // what can be closed lies over a team that is open
  RoutineHandle _selection;        // one at a time
};

}  // namespace plom

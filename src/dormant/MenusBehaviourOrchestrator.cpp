#include "MenusBehaviourOrchestrator.h"

#include "CompanySelectionMenuFactory.h"
#include "SceneExtensions.h"

namespace plom {

void MenusBehaviourOrchestrator::ShowMenu(MenuType menuType) {
  if (menuType == MenuType::CompaniesSelection)
    return WriteLog(LogKind::Warning,
                    "This method doesn`t support call company menu, use ShowCompanySelection() method isntead");
  const auto found = Templates.find(menuType);
  if (found == Templates.end() || !found->second)
    return WriteLog(LogKind::Warning, "Requested menu " + std::string(ToText(menuType)) + " is not initialized");
  CheckIfNeedDisablePreviousMenu();
  _menu = Instantiate(found->second, ToText(menuType));
  AddToRoot(*_menu);
  _type = menuType;
}

void MenusBehaviourOrchestrator::ShowCompanySelection(bool isCloseButtonShouldBeActive, bool canAddNewCompany,
                                                      const Ref<CompanyLogoProvider>& companyLogoProvider) {
  CheckIfNeedDisablePreviousMenu();
  _menu = &CompanySelectionMenuFactory::CreateMenu(canAddNewCompany, isCloseButtonShouldBeActive, companyLogoProvider)
               ->Object();
  _type = MenuType::CompaniesSelection;
}

void MenusBehaviourOrchestrator::CloseMenuIfActive(MenuType menuType) {
  if (menuType == CurrentlyActiveMenu()) CheckIfNeedDisablePreviousMenu();
}

void MenusBehaviourOrchestrator::CheckIfNeedDisablePreviousMenu() {
  if (_menu) Destroy(_menu);
  _menu = nullptr;
  _type = MenuType::None;
}

}  // namespace plom

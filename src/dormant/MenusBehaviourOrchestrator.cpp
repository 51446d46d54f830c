/*
 * Creates menus on request and keeps a reference to the open one, so that the next request can
 * destroy it first. The menu object and its type change together, and both ways of showing a menu
 * close the old one before they create the new one.
 */
#include "MenusBehaviourOrchestrator.h"

#include "CompanySelectionMenuFactory.h"
#include "SceneExtensions.h"

namespace plom {

void MenusBehaviourOrchestrator::ShowMenu(MenuType menuType) {
  if (menuType == MenuType::CompaniesSelection)
    return WriteLog(LogKind::Warning,
                    "This method doesn`t support call company menu, use ShowCompanySelection() method isntead");
  // Looks up the template before closing anything, so that a failed request leaves the open menu
  // in place.
  const auto menuTemplate = Templates.find(menuType);
  if (menuTemplate == Templates.end() || !menuTemplate->second)
    return WriteLog(LogKind::Warning, "Requested menu " + std::string(ToText(menuType)) + " is not initialized");
  CheckIfNeedDisablePreviousMenu();
  _shownMenu = Instantiate(menuTemplate->second, ToText(menuType));
  AddToRoot(*_shownMenu);
  _shownMenuType = menuType;
}

void MenusBehaviourOrchestrator::ShowCompanySelection(bool isCloseButtonShouldBeActive, bool canAddNewCompany,
                                                      const Ref<CompanyLogoProvider>& companyLogoProvider) {
  CheckIfNeedDisablePreviousMenu();
  _shownMenu =
      &CompanySelectionMenuFactory::CreateMenu(canAddNewCompany, isCloseButtonShouldBeActive, companyLogoProvider)
           ->Object();
  _shownMenuType = MenuType::CompaniesSelection;
}

void MenusBehaviourOrchestrator::CloseMenuIfActive(MenuType menuType) {
  // With None and no open menu the types match too, but then there is nothing to destroy.
  if (menuType == CurrentlyActiveMenu()) CheckIfNeedDisablePreviousMenu();
}

void MenusBehaviourOrchestrator::CheckIfNeedDisablePreviousMenu() {
  if (_shownMenu) Destroy(_shownMenu);
  _shownMenu = nullptr;
  _shownMenuType = MenuType::None;
}

}  // namespace plom

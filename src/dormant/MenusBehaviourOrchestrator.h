// Ensures that at most one of several menus is open. This is for scenes without a state machine; the main scene has
// one.
#pragma once

#include <map>

#include "CompanyLogoProvider.h"
#include "Describe.h"
#include "EngineLog.h"
#include "SceneObject.h"

namespace plom {

enum class MenuType {
  None,
  PlacemarksMenu,
  SceneLayers,
  Settings,
  Report,
  CompaniesSelection,
  AdjustCalibration,
  Help
};
PLOM_DESCRIBE_ENUM(MenuType, None, PlacemarksMenu, SceneLayers, Settings, Report, CompaniesSelection, AdjustCalibration,
                   Help)

class MenusBehaviourOrchestrator : public Component {
 public:
  std::map<MenuType, void (*)(SceneObject& root)> Templates;  // functions that build the menus

  MenuType CurrentlyActiveMenu() const { return _shownMenu ? _shownMenuType : MenuType::None; }
  // Closes the open menu and shows this one. Logs a warning and changes nothing if the new menu has no template, or if
  // it is the company menu, which needs ShowCompanySelection().
  void ShowMenu(MenuType menuType);
  void ShowCompanySelection(bool isCloseButtonShouldBeActive, bool canAddNewCompany,
                            const Ref<CompanyLogoProvider>& companyLogoProvider);
  void CloseMenuIfActive(MenuType menuType);
  void CheckIfNeedDisablePreviousMenu();  // closes the open menu, if there is one

  // Returns nullptr and logs an error if no menu is open.
  template <class T>
  T* GetComponentFromActiveMenu() const {
    if (_shownMenu) return _shownMenu->template GetInChildren<T>(true);
    WriteLog(LogKind::Error,
             "MenusBehaviourOrchestrator: Can`t get component from menu, because no one menu was initialized yet");
    return nullptr;
  }

 private:
  MenuType _shownMenuType = MenuType::None;
  Ref<SceneObject> _shownMenu;
};

}  // namespace plom

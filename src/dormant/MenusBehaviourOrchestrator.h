// Keeps at most one of several menus open. The main scene has a machine for that; scenes without one use this.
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
  std::map<MenuType, void (*)(SceneObject& root)> Templates;  // of all but the company menu

  MenuType CurrentlyActiveMenu() const { return _menu ? _type : MenuType::None; }
  // Closes the menu that is open. One without a template is refused with a warning, and nothing changes.
  void ShowMenu(MenuType menuType);
  void ShowCompanySelection(bool isCloseButtonShouldBeActive, bool canAddNewCompany,
                            const Ref<CompanyLogoProvider>& companyLogoProvider);
  void CloseMenuIfActive(MenuType menuType);
  void CheckIfNeedDisablePreviousMenu();

  // None, and an error in the log, while no menu is open.
  template <class T>
  T* GetComponentFromActiveMenu() const {
    if (_menu) return _menu->template GetInChildren<T>(true);
    WriteLog(LogKind::Error,
             "MenusBehaviourOrchestrator: Can`t get component from menu, because no one menu was initialized yet");
    return nullptr;
  }

 private:
  MenuType _type = MenuType::None;
  Ref<SceneObject> _menu;
};

}  // namespace plom

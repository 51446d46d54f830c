// The main menu: the company, buttons that open other screens, and options that change the scene at once. The menu only
// raises events. Its owner opens the screens and destroys the menu.
#pragma once

#include "CompanyLogoProvider.h"
#include "MainMenuOptionsController.h"
#include "Rows.h"

namespace plom {

class MainMenuController : public Component {
 public:
  Event<> OnDebugMenuRequested, OnCompanySelectionMenuRequested, OnRecalibrationRequested, OnHelpRequested,
      OnMenuHidden, OnOptionsMenuRequested, OnSurfaceOffsetRequested;

  Ref<SceneObject> Content;
  Ref<DialogWindowController> Dialog;

  // Call it once, right after creating the menu. If no company is active, the menu has no row for the company.
  void Show(const std::shared_ptr<BaseApplicationOptionsManager>& options, const Ref<CompanyLogoProvider>& logoProvider,
            bool isSceneRequest);
  // Shows the menu on the sign-in screen, where support staff need it. It has no options, as none are loaded yet.
  void ShowBeforeSignIn();

 private:
  void AddCompany(const Ref<CompanyLogoProvider>& logoProvider);
  void AddScreenButtons(bool canShiftSurface);
  void AddQuickOptions();
  void AddScreenButton(SceneObject& grid, const char* name, std::string_view icon, const char* logLine,
                       const Event<>& request, bool savesOptions);
  void AddToggle(const char* name, const char* term, bool ApplicationOptions::*option);
  void RaiseRequest(const Event<>& request, const char* logLine, bool savesOptions);

  const LogPtr _log = LogManager::GetLogger("MainMenuActionController");
  std::optional<MainMenuOptionsController> _options;
};

void BuildMainMenu(SceneObject& root);

}  // namespace plom

// The main menu: the company, buttons for other screens, and options that change the scene at once. The buttons only
// raise events: the owner of the menu opens the screens and destroys the menu.
#pragma once

#include "CompanyLogoProvider.h"
#include "MainMenuOptionsController.h"
#include "Rows.h"

namespace plom {

class MainMenuController : public Component {
 public:
  Event<> OnDebugMenuRequested, OnCompanySelectionMenuRequested, OnRecalibrationRequested, OnHelpRequested,
      OnMenuHidden, OnOptionsMenuRequested, OnSurfaceOffsetRequested;

  Ref<SceneObject> Content;  // contains the rows
  Ref<DialogWindowController> Dialog;

  // Fills a new menu; call this function only once. Without an active company, the menu has no row for the company.
  // isSceneRequest is true if the menu is opened over the scene.
  void Show(const std::shared_ptr<BaseApplicationOptionsManager>& options, const Ref<CompanyLogoProvider>& logoProvider,
            bool isSceneRequest);
  // Fills the menu for the sign-in screen. Only the buttons for help and for the debug menu are enabled, because no
  // options are loaded before the sign-in.
  void ShowBeforeSignIn();

 private:
  void AddCompanyRow(const Ref<CompanyLogoProvider>& logoProvider);
  void AddScreenButtons(bool canShiftSurface);
  void AddQuickOptions();
  void AddScreenButton(SceneObject& grid, const char* name, std::string_view icon, const char* logLine,
                       const Event<>& requestEvent, bool savesOptions);
  void AddOptionToggle(const char* name, const char* term, bool ApplicationOptions::*option);
  void RaiseRequest(const Event<>& requestEvent, const char* logLine, bool savesOptions);

  const LogPtr _log = LogManager::GetLogger("MainMenuActionController");
  std::optional<MainMenuOptionsController> _options;
};

void BuildMainMenu(SceneObject& root);

}  // namespace plom

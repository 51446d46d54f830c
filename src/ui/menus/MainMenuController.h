// The main menu: the company, the ways to other screens, and the options that change the scene at once. It only asks;
// whoever opened it acts, and destroys it.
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

  // Once, right after opening it. Without a company there is no company row.
  void Show(const std::shared_ptr<BaseApplicationOptionsManager>& options, const Ref<CompanyLogoProvider>& logoProvider,
            bool isSceneRequest);
  // The same at the sign-in screen, where there is nothing to set up yet: for support staff.
  void ShowBeforeSignIn();

 private:
  void AddCompany(const Ref<CompanyLogoProvider>& logoProvider);
  void AddRequests(bool canShiftSurface);
  void AddQuickOptions();
  void AddRequest(SceneObject& grid, const char* name, std::string_view icon, const char* logLine,
                  const Event<>& request, bool writesOptions);
  void AddSwitch(const char* name, const char* term, bool ApplicationOptions::*option);
  void Request(const Event<>& request, const char* logLine, bool writesOptions);

  const LogPtr _log = LogManager::GetLogger("MainMenuActionController");
  std::optional<MainMenuOptionsController> _options;
};

void BuildMainMenu(SceneObject& root);

}  // namespace plom

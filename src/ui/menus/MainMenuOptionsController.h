// The options for the main menu. The menu changes a copy of the options, and calls SaveOptions() after each change.
#pragma once

#include "ApplicationOptionsManager.h"
#include "WidgetEvents.h"

namespace plom {

class MainMenuOptionsController {
 public:
  // Throws std::invalid_argument if the manager is null.
  explicit MainMenuOptionsController(std::shared_ptr<BaseApplicationOptionsManager> applicationOptionsManager);

  ApplicationOptionsViewModel Options;

  // Saves the options. Before a company is selected, no options are loaded: then logs a warning, and saves nothing.
  void SaveOptions() const;

  ElevationMode GetCurrentElevationMode() const;
  void UpdateElevationMode(ElevationMode mode);  // stores the mode in two members of Options
  static Choices GetElevationModeNames();
  static Choices GetSceneTypes();  // only the types that the user can select

 private:
  std::shared_ptr<BaseApplicationOptionsManager> _applicationOptionsManager;
  LogPtr _log;
};

}  // namespace plom

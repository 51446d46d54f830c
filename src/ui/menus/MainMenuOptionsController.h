// The options that the main menu changes at once, as a copy that is written with each change.
#pragma once

#include "ApplicationOptionsManager.h"
#include "WidgetEvents.h"

namespace plom {

class MainMenuOptionsController {
 public:
  // A missing manager is an std::invalid_argument.
  explicit MainMenuOptionsController(std::shared_ptr<BaseApplicationOptionsManager> applicationOptionsManager);

  ApplicationOptionsViewModel Options;

  // What cannot be written is logged and holds nobody in the menu; before there are options that is everything.
  void Write() const;

  ElevationMode GetCurrentElevationMode() const;
  void UpdateElevationMode(ElevationMode mode);
  static Choices GetElevationModeNames();
  static Choices GetSceneTypes();  // those that can be chosen

 private:
  std::shared_ptr<BaseApplicationOptionsManager> _applicationOptionsManager;
  LogPtr _log;
};

}  // namespace plom

// The debug menu, and the displays and settings that it changes.
#pragma once

#include "ConsoleController.h"
#include "DebugInfoPanelController.h"
#include "DebugMenuController.h"
#include "MainScenePart.h"

namespace plom {

class DebugTools : public MainScenePart {
 public:
  Event<> SignInRequested;  // the user wants to sign in by the device's id

  void OnCreated() override;
  void OnEveryFrame() override;

  void OpenDebugMenu();
  void CloseDebugMenu();
  void OpenOrCloseLogConsole();
  void OpenOrCloseDebugInfoMenu();
  void HighlightSurface();  // colours the ground green, or makes it transparent again
  void ShowCalibrationDebugInfo();
  void ChangeCorrectorsOrchestratorDebugState();  // applies the correctors' settings from the debug menu

  // Returns the settings of the location correctors that were chosen in the debug menu, or the default settings.
  std::shared_ptr<const DebugState> CorrectorsDebugState() const;
  DebugInfoPanelController& InfoPanel() const { return *_debugInfoPanel; }

 private:
  // Both functions show their values on the debug info panel, and write nothing to the log.
  void LogCurrentGeoPosition() const;
  void LogUserHeight() const;

  Ref<DebugMenuController> _debugMenu;  // null until it is opened
  Ref<DebugInfoPanelController> _debugInfoPanel;
  Ref<ConsoleController> _logConsole;
};

}  // namespace plom

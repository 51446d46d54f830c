// The debug menu and what it switches.
#pragma once

#include "ConsoleController.h"
#include "DebugInfoPanelController.h"
#include "DebugMenuController.h"
#include "MainScenePart.h"

namespace plom {

class DebugTools : public MainScenePart {
 public:
  Event<> SignInRequested;  // by the device's number

  void OnCreated() override;
  void OnEveryFrame() override;

  void OpenDebugMenu();
  void CloseDebugMenu();
  void OpenOrCloseLogConsole();
  void OpenOrCloseDebugInfoMenu();
  void HighlightSurface();
  void ShowCalibrationDebugInfo();
  void ChangeCorrectorsOrchestratorDebugState();

  // How the corrections are tuned, in the debug menu or as they come.
  std::shared_ptr<const DebugState> CorrectorsDebugState() const;
  DebugInfoPanelController& InfoPanel() const { return *_debugInfoPanel; }

 private:
  void LogCurrentGeoPosition() const;
  void LogUserHeight() const;

  Ref<DebugMenuController> _debugMenu;  // from its first opening on
  Ref<DebugInfoPanelController> _debugInfoPanel;
  Ref<ConsoleController> _logConsole;
};

}  // namespace plom

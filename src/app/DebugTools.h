// The debug menu and what it switches.
#pragma once

#include "MainScenePart.h"

namespace plom {

class DebugTools : public MainScenePart {
 public:
  void OpenDebugMenu() { Missing("the debug menu"); }
  void CloseDebugMenu() {}
  void OpenOrCloseLogConsole() { OpenDebugMenu(); }
  void OpenOrCloseDebugInfoMenu() { OpenDebugMenu(); }
  void HighlightSurface() { OpenDebugMenu(); }
  void ShowCalibrationDebugInfo() { OpenDebugMenu(); }
  void ChangeCorrectorsOrchestratorDebugState() { OpenDebugMenu(); }
};

}  // namespace plom

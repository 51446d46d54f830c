// The view into the ground through a pit.
#pragma once

#include "MainScenePart.h"

namespace plom {

class Pit : public MainScenePart {
 public:
  void CreatePitView() { Missing("the pit view"), TriggerEvent(MainSceneEvent::DestroyPitViewRequested); }
  void DestroyPitView() {}
  void SetCorrectSceneModeForPitView() {}
  void ReturnSceneModeToConfigured() {}
  void CreatePitViewConfigurationMenu() { Missing("the pit view"); }
  void DestroyPitViewConfigurationMenu() {}
  void CreatePitViewMovementScreen() {}
  void DestroyPitViewMovementScreen() {}
  void StartPitHeightCorrection() {}
  void StopPitHeightCorrection() {}
  void ShowPitBubble() {}
};

}  // namespace plom

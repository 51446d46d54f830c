// The map and the street-level panorama.
#pragma once

#include "MainScenePart.h"

namespace plom {

class Maps : public MainScenePart {
 public:
  void LoadMap() { Missing("the map"), TriggerEvent(MainSceneEvent::CloseMapRequested); }
  void DestroyMap() {}
  void ShowMapToolbar() {}
  void HideMapToolbar() {}
  void StartMapAdjustCalibration() { Missing("the map"); }
  void LoadStreetView() {
    Missing("the street-level panorama"), TriggerEvent(MainSceneEvent::CloseStreetViewRequested);
  }
  void DestroyStreetView() {}
  void OpenStreetViewHUD() {}
  void CloseStreetViewHUD() {}
  void CreateStreetViewAdjustmentController() {}
  void CloseStreetViewAdjustmentScreen() {}
  void ShowAdjusmentStreetView() {}
  void HideAdjusmentStreetView() {}
};

}  // namespace plom

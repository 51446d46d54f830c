// The displays and menus over the scene.
#pragma once

#include "MainScenePart.h"

namespace plom {

class Panels : public MainScenePart {
 public:
  void ShowSceneScreenInfoPanel() { Missing("the head-up display of the scene"); }
  void HideSceneScreenInfoPanel() {}
  void InitialezeSceneHudAccuracyBubble() {}
  void ShowInfoBubble() { Missing("the info bubble"); }
  void HideInfoBubble() {}
  void ShowPlacemarkInformationHUD() { Missing("the display of what lies under the cursor"); }
  void HidePlacemarkInformationHUD() {}
  void ShowSceneSlider() { Missing("the sliders over the scene"); }
  void HideSceneSlider() {}
  void ShowToolsBubble() {}
  void HideToolsMenu() {}
  void ShowSceneMenu() { Missing("the main menu"), TriggerEvent(MainSceneEvent::HideMainMenuRequested); }
  void ShowMapMenu() { ShowSceneMenu(); }
  void HideMainMenu() {}
  void ShowSceneLayersMenu() {
    Missing("the menu of scene layers"), TriggerEvent(MainSceneEvent::CloseSceneLayersMenuRequested);
  }
  void HideSceneLayersMenu() {}
};

}  // namespace plom

// The menus over the scene and the map, and the screens that they open.
#pragma once

#include "MainMenuController.h"
#include "MainScenePart.h"
#include "OptionsController.h"
#include "SceneLayersMenuController.h"
#include "SurfaceOffsetController.h"
#include "ToolsMenuController.h"

namespace plom {

class Menus : public MainScenePart {
 public:
  void OnFirstFrame() override;

  void HideToolsMenu();
  void ShowSceneMenu() { ShowMainMenu(true); }
  void ShowMapMenu() { ShowMainMenu(false); }
  void ShowSignInMenu();
  void HideMainMenu();
  void ShowSceneLayersMenu();
  void HideSceneLayersMenu();

  // Closes the menus in which the user changes options or layers, so that the changes are saved. Call it before another
  // company becomes active.
  void CloseSettingsMenus();

 private:
  void ShowToolsMenu();
  void ReturnToPanels();  // closes the tools menu and shows the panels again
  void ShowMainMenu(bool isSceneRequest);
  void CreateMainMenu();
  void ShowOptionsMenu();
  void ShowSurfaceOffsetScreen();

  Ref<ToolsMenuController> _toolsMenu;
  Ref<MainMenuController> _mainMenu;
  Ref<SceneLayersMenuController> _layersMenu;
  Ref<OptionsController> _optionsMenu;
  Ref<SurfaceOffsetController> _surfaceOffsetScreen;
};

}  // namespace plom

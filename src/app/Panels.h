// The displays and menus over the scene.
#pragma once

#include "InfoBubbleController.h"
#include "MainMenuController.h"
#include "MainScenePart.h"
#include "OptionsController.h"
#include "PlacemarkInformationHUDController.h"
#include "SceneHUDController.h"
#include "SceneLayersMenuController.h"
#include "SceneSliders.h"
#include "SurfaceOffsetController.h"
#include "ToolsMenuController.h"

namespace plom {

class Panels : public MainScenePart {
 public:
  void OnCreated() override;
  void OnFirstFrame() override;

  InfoBubbleController& InfoBubble() const { return *_infoBubble; }  // where tags and the pit bring theirs

  void ShowSceneScreenInfoPanel();
  void HideSceneScreenInfoPanel();
  void InitialezeSceneHudAccuracyBubble();
  void ShowInfoBubble() { _infoBubble->Show(true); }
  void HideInfoBubble() { _infoBubble->Hide(); }
  void ShowPlacemarkInformationHUD();
  void HidePlacemarkInformationHUD();
  void ShowSceneSlider();
  void HideSceneSlider();
  void ShowToolsBubble() { _infoBubble->SetDefaultState(InfoBubbleState::SceneToolsBubble); }
  void HideToolsMenu();
  void ShowSceneMenu() { ShowMainMenu(true); }
  void ShowMapMenu() { ShowMainMenu(false); }
  void HideMainMenu();
  void ShowSceneLayersMenu();
  void HideSceneLayersMenu();

  void ApplyOptions();  // after each load
  void Translate() { _information->UpdateTranslateCursorInfo(); }
  void CountUploads(const std::shared_ptr<IRealityCapturesUploadHistory>& history);  // on the ways to them; once
  // What the user has changed for this company is written before another one becomes active.
  void CloseForAnotherCompany();

 private:
  void ListenToOptions();
  void ListenToPanels();
  void AddSlider(Ref<SliderController>& slider, void (*build)(SceneObject&), const char* name,
                 const std::shared_ptr<class StoredFloatData>& value, float initial);
  void InitInformation();
  void CollapseAccuracyBubbleToSimpeView();
  void ResetSceneSliders();
  void ChangeCrossSectionSliderState(bool isActive);
  void ShowToolsMenu();
  void CloseToolsMenu();
  void ShowMainMenu(bool isSceneRequest);
  void ShowOptionsMenu();
  void ShowSurfaceOffsetScreen();
  void ShowScenePanels();

  Ref<ICursorState> _cursor;
  std::shared_ptr<IRealityCapturesUploadHistory> _uploadHistory;
  Ref<SceneHUDController> _sceneHud;
  Ref<InfoBubbleController> _infoBubble;
  Ref<PlacemarkInformationHUDController> _information;
  Ref<SliderController> _transparencySlider, _crossSectionSlider;
  Ref<ToolsMenuController> _toolsMenu;
  Ref<MainMenuController> _mainMenu;
  Ref<SceneLayersMenuController> _layersMenu;
  Ref<OptionsController> _optionsMenu;
  Ref<SurfaceOffsetController> _surfaceOffsetScreen;
};

}  // namespace plom

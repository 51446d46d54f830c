// Every action whose screen or service is not built yet. Each answers, so that the application goes on, and the log
// says once what is missing. Whoever builds one moves its lines to the main scene.
#pragma once

#include <set>
#include <string>

#include "MainSceneStates.h"

namespace plom {

// Gives the state machine a callable method for each action of screens and services that are still
// to be built. A method that would open a screen typically records the gap through Missing and
// then calls Answer with the event that closes this screen, so the scene leaves the state again
// instead of waiting for a user who sees nothing. Methods that would hide or destroy something are
// empty, since nothing was opened. The derived class supplies Answer and so decides how the event
// reaches the state machine.
class LaterScreens {
 public:
  // The scene's panels.
  void ShowSceneScreenInfoPanel() { Missing("the head-up display of the scene"); }
  void HideSceneScreenInfoPanel() {}
  void InitialezeSceneHudAccuracyBubble() {}
  void ShowInfoBubble() { Missing("the info bubble"); }
  void HideInfoBubble() {}
  void ShowPlacemarkInformationHUD() { Missing("the display of what lies under the cursor"); }
  void HidePlacemarkInformationHUD() {}
  void ShowSceneSlider() { Missing("the sliders over the scene"); }
  void HideSceneSlider() {}
  void ShowCompass() { Missing("the compass display"); }
  void HideCompass() {}
  void HideToolsMenu() {}
  // The comma operator runs Missing first, so the warning is in the log before the closing event
  // is handed on.
  void ShowSceneMenu() { Missing("the main menu"), Answer(MainSceneEvent::HideMainMenuRequested); }
  // Shares the behaviour of the scene's menu, including its closing event.
  void ShowMapMenu() { ShowSceneMenu(); }
  void HideMainMenu() {}
  void ShowSceneLayersMenu() {
    Missing("the menu of scene layers"), Answer(MainSceneEvent::CloseSceneLayersMenuRequested);
  }
  void HideSceneLayersMenu() {}
  void ShowBimProgressDetails() {
    Missing("the progress of models"), Answer(MainSceneEvent::CloseBimProgressDetailsRequested);
  }
  void HideBimProgressDetails() {}

  // Cards, tags and notes.
  void ShowInfoCard() { Missing("the info card"), Answer(MainSceneEvent::CloseInfoCardRequested); }
  void DestroyInfocard() {}
  void HideHighlightedPlacemark() {}
  // Preview and creation use the same text, so together they lead to one warning.
  void ShowTagPreview() { Missing("tags"), Answer(MainSceneEvent::CloseTagPreviewRequested); }
  void HideTagPreview() {}
  void ShowTagCreationMenu() { Missing("tags"), Answer(MainSceneEvent::CloseTagCreationRequested); }
  void HideTagCreationMenu() {}
  // Update and placement end like the creation menu, with CloseTagCreationRequested.
  void InitializeTagUpdate() { ShowTagCreationMenu(); }
  void InitializeTagPlacement() { ShowTagCreationMenu(); }
  void CreateReportingScreen() { Missing("notes"), Answer(MainSceneEvent::ExitReport); }
  void DestroyReportingScreen() {}

  // Data collection and recordings.
  void ShowDataCollectionScreen() { Missing("data collection"), Answer(MainSceneEvent::CloseDataCollectionRequested); }
  void HideDataCollectionScreen() {}
  // Loading happens in the background and opens no screen, so no event is answered here.
  void LoadTemplatesCacheForCompany() { Missing("the templates of new placemarks"); }
  void CreateRealityCaptureMenu() { Missing("reality capture"), Answer(MainSceneEvent::CloseRealityCaptureMenu); }
  void CloseRealityCaptureMenu() {}
  void SetRealityCaptureConfig() {}
  void UpdateVideosHistory() { Missing("the upload history of recordings"); }

  // The map and the panorama. Without a map the scene is next.
  void LoadMap() { Missing("the map"), Answer(MainSceneEvent::CloseMapRequested); }
  void DestroyMap() {}
  void ShowMapToolbar() {}
  void HideMapToolbar() {}
  // Uses the same text as LoadMap, so after that no second warning is written.
  void StartMapAdjustCalibration() { Missing("the map"); }
  void LoadStreetView() { Missing("the street-level panorama"), Answer(MainSceneEvent::CloseStreetViewRequested); }
  void DestroyStreetView() {}
  void OpenStreetViewHUD() {}
  void CloseStreetViewHUD() {}
  void CreateStreetViewAdjustmentController() {}
  void CloseStreetViewAdjustmentScreen() {}
  void ShowAdjusmentStreetView() {}
  void HideAdjusmentStreetView() {}

  // The pit.
  void CreatePitView() { Missing("the pit view"), Answer(MainSceneEvent::DestroyPitViewRequested); }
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
  void ShowToolsBubble() {}

  // Calibration and the correction of positions.
  void CreateAdjustCalibrationScreen() {
    Missing("the adjustment of the calibration"), Answer(MainSceneEvent::CloseAdjustCalibrationRequested);
  }
  void DestroyAdjustCalibrationScreen() {}
  // Only the warning is needed: the corrections run beside the scene and have no screen to close.
  void ResumeLocationCorrections() { Missing("the correction of positions"); }
  void PauseLocationCorrections() {}

  // The debug menu.
  void OpenDebugMenu() { Missing("the debug menu"); }
  void CloseDebugMenu() {}
  // The debug actions all go through OpenDebugMenu, so using several of them still gives a single
  // warning.
  void OpenOrCloseLogConsole() { OpenDebugMenu(); }
  void OpenOrCloseDebugInfoMenu() { OpenDebugMenu(); }
  void VisualizePlanes() { OpenDebugMenu(); }
  void HighlightSurface() { OpenDebugMenu(); }
  void ShowCalibrationDebugInfo() { OpenDebugMenu(); }
  void ChangeCorrectorsOrchestratorDebugState() { OpenDebugMenu(); }

 protected:
  // Protected, so an object cannot be deleted through a pointer to this class; its owner has to
  // hold the derived type.
  virtual ~LaterScreens() = default;
  // Called from within the action itself, so an implementation must cope with an event that
  // arrives before the action has returned.
  virtual void Answer(MainSceneEvent event) = 0;

 private:
  // The text is both the end of the log message and the key for suppressing repeats, so a changed
  // wording counts as a new gap.
  void Missing(const std::string& what);
  // Belongs to the object, so a newly created one warns again.
  std::set<std::string> _told;
};

}  // namespace plom

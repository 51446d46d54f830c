/*
 * Opens and closes the menus of the main scene and passes on what the user picks in them. Each
 * opening closes the previous screen of that kind and builds a new one, so listeners are connected
 * afresh every time. Choices either become main scene events or, for help, options and surface
 * offset, are handled here directly. Menus that cover the scene's panels or the map toolbar also
 * decide what to show again on closing, partly from the current main scene state.
 */
#include "Menus.h"

#include "ARMeshingFacade.h"
#include "AppSettings.h"
#include "DataCollectionStatusSpectator.h"
#include "Maps.h"
#include "MobileMainSceneManager.h"
#include "Panels.h"
#include "Phone.h"
#include "RealityCaptureScreens.h"
#include "Screens.h"
#include "System.h"

namespace plom {

void Menus::OnFirstFrame() {
  SingletonOf<Panels>().InfoBubble().OnToolsRequested.AddListener(this, &Menus::ShowToolsMenu);
}

void Menus::ShowToolsMenu() {
  // A repeated request replaces the open menu, so two are never kept at once. This also runs when
  // none has been opened yet.
  CloseScreen(_toolsMenu);
  _toolsMenu = &OpenScreen<ToolsMenuController>(&BuildToolsMenu, "ToolsMenu");
  _toolsMenu->Initialize(SingletonOf<RealityCaptureScreens>().UploadHistory(), ARMeshingFacade::IsMeshingSupported());
  auto& statusSpectator = _toolsMenu->Object().Add<DataCollectionStatusSpectator>();
  statusSpectator.DataCollectionButton = _toolsMenu->DataCollectionButton;
  statusSpectator.Initialize(&ExecutionContext::Instance(), &SingletonOf<TemplatesCacheProvider>());
  statusSpectator.UpdateStatus();
  // Connects one tool button to one event. The inner lambda copies the event, as it runs long
  // after this helper has gone out of scope. The menu is closed before the event is triggered, so
  // the tool doesn't start beneath it.
  const auto openToolOnRequest = [this](Event<>& request, MainSceneEvent event) {
    request.AddListener(this, [this, event] {
      HideToolsMenu();
      TriggerEvent(event);
    });
  };
  openToolOnRequest(_toolsMenu->DataCollectionRequested, MainSceneEvent::DataCollectionRequested);
  openToolOnRequest(_toolsMenu->TagsRequested, MainSceneEvent::TagCreationRequested);
  openToolOnRequest(_toolsMenu->RealityCaptureRequested, MainSceneEvent::RealityCaptureRequested);
  openToolOnRequest(_toolsMenu->ReportsRequested, MainSceneEvent::ReportRequested);
  openToolOnRequest(_toolsMenu->PitViewRequested, MainSceneEvent::PitViewRequested);
  // Closing without a choice brings the panels back. Picking a tool doesn't: it goes through
  // HideToolsMenu alone, and the panels hidden below stay hidden until something else shows them.
  _toolsMenu->CloseMenuRequested.AddListener(this, &Menus::ReturnToPanels);
  auto& panels = SingletonOf<Panels>();
  panels.HideSceneSlider();
  panels.HideInfoBubble();  // it would be visible through the tools menu
  panels.HidePlacemarkInformationHUD();
}

void Menus::ReturnToPanels() {
  // Without an open menu nothing was hidden for it, so showing the panels here could reveal ones
  // that were hidden for another reason.
  if (!_toolsMenu) return;
  HideToolsMenu();
  auto& panels = SingletonOf<Panels>();
  // In the PitView state the slider stays hidden, while the bubble and the placemark information
  // return.
  if (Main().CurrentState() != MainSceneState::PitView) panels.ShowSceneSlider();
  panels.ShowInfoBubble();
  panels.ShowPlacemarkInformationHUD();
}

// Shared by both ways out of the menu, a picked tool and a plain close, so the tools button is
// switched back in either case.
void Menus::HideToolsMenu() {
  CloseScreen(_toolsMenu);
  SingletonOf<Panels>().InfoBubble().SwitchToolsButtonState(true);
}

void Menus::ShowMainMenu(bool isSceneRequest) {
  CreateMainMenu();
  _mainMenu->Show(Main().Options(), &SingletonOf<CompanyLogoProvider>(), isSceneRequest);
}

// Uses the same screen and listeners as ShowMainMenu; only the final call that shows it differs.
void Menus::ShowSignInMenu() {
  CreateMainMenu();
  _mainMenu->ShowBeforeSignIn();
}

// Prepares the menu without showing it; the caller must do that next. The listeners are thus in
// place before the user can press anything.
void Menus::CreateMainMenu() {
  _log->LogInfo("FSM ACTION Show main menu.");
  CloseScreen(_mainMenu);
  _mainMenu = &OpenScreen<MainMenuController>(&BuildMainMenu, "MainMenu");
  TriggerEventWhen(_mainMenu->OnDebugMenuRequested, MainSceneEvent::DebugMenuRequested);
  TriggerEventWhen(_mainMenu->OnCompanySelectionMenuRequested, MainSceneEvent::SelectCompanyMenuRequested);
  TriggerEventWhen(_mainMenu->OnRecalibrationRequested, MainSceneEvent::RecalibrationRequested);
  // A menu that hides itself only reports it by an event. The screen is closed in HideMainMenu.
  TriggerEventWhen(_mainMenu->OnMenuHidden, MainSceneEvent::HideMainMenuRequested);
  _mainMenu->OnHelpRequested.AddListener(this,
                                         [] { CurrentPhone().System->OpenBrowser(AppSettings::Instance().HelpUrl); });
  _mainMenu->OnOptionsMenuRequested.AddListener(this, &Menus::ShowOptionsMenu);
  _mainMenu->OnSurfaceOffsetRequested.AddListener(this, &Menus::ShowSurfaceOffsetScreen);
}

void Menus::HideMainMenu() {
  _log->LogInfo("FSM ACTION Hide main menu.");
  CloseScreen(_mainMenu);
}

// Replaces the main menu instead of lying over it, so closing the options leads back to the map or
// scene, not to the main menu.
void Menus::ShowOptionsMenu() {
  HideMainMenu();
  CloseScreen(_optionsMenu);
  _optionsMenu = &OpenScreen<OptionsController>(&BuildOptionsMenu, "OptionsMenu");
  _optionsMenu->Show(Main().Options());
  _optionsMenu->OnCloseButtonEvent.AddListener(this, [this] {
    CloseScreen(_optionsMenu);
    // The state is read when the options close, not when they open. Map gets its toolbar back,
    // Scene its panels, and in other states neither is shown.
    if (Main().CurrentState() == MainSceneState::Map) SingletonOf<Maps>().ShowMapToolbar();
    if (Main().CurrentState() == MainSceneState::Scene) SingletonOf<Panels>().ShowScenePanels();
  });
}

void Menus::ShowSurfaceOffsetScreen() {
  HideMainMenu();
  CloseScreen(_surfaceOffsetScreen);
  _surfaceOffsetScreen = &OpenScreen<SurfaceOffsetController>(&BuildSurfaceOffsetScreen, "SurfaceOffsetScreen");
  _surfaceOffsetScreen->Initialize(Main().Options());
  _surfaceOffsetScreen->OnSurfaceOffsetClosedEvent.AddListener(this, [this] {
    CloseScreen(_surfaceOffsetScreen);
    // Unlike after the options menu, the scene panels are shown whatever the state is.
    SingletonOf<Panels>().ShowScenePanels();
  });
}

// Asks the open screens to close through their own methods rather than by CloseScreen. Screens
// that aren't open are skipped, and the main and tools menus are left as they are.
void Menus::CloseSettingsMenus() {
  if (_optionsMenu) _optionsMenu->CloseMenu();
  if (_surfaceOffsetScreen) _surfaceOffsetScreen->Close();
  if (_layersMenu) _layersMenu->PanelHiddenHandler();
}

void Menus::ShowSceneLayersMenu() {
  _log->LogInfo("FSM ACTION Show scene layers menu.");
  CloseScreen(_layersMenu);
  _layersMenu = &OpenScreen<SceneLayersMenuController>(&BuildSceneLayersMenu, "SceneLayersMenu");
  TriggerEventWhen(_layersMenu->OnMenuHidden, MainSceneEvent::CloseSceneLayersMenuRequested);
}

void Menus::HideSceneLayersMenu() {
  // Hiding may be requested with no layers menu open; it then does nothing and logs nothing.
  if (!_layersMenu) return;
  _log->LogInfo("FSM ACTION Hide scene layers menu.");
  // Must precede CloseScreen, since it needs the menu that is about to be closed.
  _layersMenu->UpdateLayersState();
  CloseScreen(_layersMenu);
}

}  // namespace plom

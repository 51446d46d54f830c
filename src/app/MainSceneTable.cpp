// The states and rows of the main scene's machine. A row without a target stays; one whose target is its source leaves
// the state and enters it again. Row actions run after the new state's enter actions.
#include "AppSettings.h"
#include "MobileMainSceneManager.h"

namespace plom {
namespace {

using Main = MobileMainSceneManager;
using Steps = std::vector<std::function<void(Main&)>>;

std::function<void(Main&)> InTurn(Steps steps) {
  return [steps = std::move(steps)](Main& main) {
    for (const auto& step : steps) step(main);
  };
}

std::function<void(Main&)> Raise(MainSceneEvent event) {
  return [event](Main& main) { main.TriggerEvent(event); };
}

const Steps HIDE_SCENE_PANELS{&Main::HideSceneScreenInfoPanel, &Main::HideInfoBubble, &Main::HideSceneSlider,
                              &Main::HidePlacemarkInformationHUD};
const Steps SHOW_SCENE_PANELS{&Main::ShowSceneScreenInfoPanel, &Main::ShowInfoBubble, &Main::ShowSceneSlider,
                              &Main::ShowPlacemarkInformationHUD};

Steps operator+(Steps first, const Steps& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

}  // namespace

void MobileMainSceneManager::DescribeStates() {
  const auto state = [this](State name, Steps enter, Steps exit) -> Fsm::Descriptor& {
    return _fsm.CreateState(name).Enter(InTurn(std::move(enter))).Exit(InTurn(std::move(exit)));
  };
  const bool isDebugLayerShown = AppSettings::Instance().IsDebugLayerEnabled;
  const Steps authorize{[](Main& main) { main._authorizing = main.StartRoutine(main.Authorize()); }};
  state(State::Authentication, isDebugLayerShown ? Steps{&Main::ShowSceneScreenInfoPanel} + authorize : authorize,
        isDebugLayerShown ? Steps{&Main::HideSceneScreenInfoPanel, &Main::HideInfoBubble, &Main::StopAuthorization}
                          : Steps{&Main::StopAuthorization});
  state(State::LocalAuthentication, {&Main::CheckDeviceAuthentication}, {&Main::ExitFromAuthentication});
  state(State::StartStateDispatcher, {&Main::Dispatch}, {});
  state(State::Calibration, {}, {&Main::DestroyCalibrationSystem});
  state(State::AdjustCalibration, {&Main::CreateAdjustCalibrationScreen}, {&Main::DestroyAdjustCalibrationScreen});
  state(State::Scene,
        Steps{&Main::InitSurfaceOffsetRelatedData} + SHOW_SCENE_PANELS + Steps{&Main::ResumeLocationCorrections},
        HIDE_SCENE_PANELS +
            Steps{&Main::HideMainMenu, &Main::DestroyInfocard, &Main::PauseLocationCorrections, &Main::HideToolsMenu});
  state(State::Map, {&Main::LoadMap, &Main::ResumeLocationCorrections},
        {&Main::HideMainMenu, &Main::DestroyInfocard, &Main::DestroyMap, &Main::PauseLocationCorrections});
  state(State::DataCollection, {&Main::ResumeLocationCorrections}, {});
  state(State::AddingNewCompanyAtTheScene,
        {&Main::HideSceneScreenInfoPanel, &Main::HideInfoBubble, &Main::HideSceneSlider, &Main::HideMainMenu,
         &Main::DestroyInfocard, &Main::AddNewCompany},
        Steps{&Main::StopAddingNewCompany} + SHOW_SCENE_PANELS)
      .Parent(State::Scene);
  state(State::AddingNewCompanyAtTheCalibration, {&Main::AddNewCompany}, {&Main::StopAddingNewCompany});
  state(State::Reporting, {&Main::CreateReportingScreen}, {&Main::DestroyReportingScreen});
  state(State::StreetView,
        {&Main::StopGnssPositionUpdateInStreetViewMode, &Main::OpenStreetViewHUD, &Main::ShowPlacemarkInformationHUD,
         &Main::LoadStreetView, &Main::CreateStreetViewAdjustmentController, &Main::HideSceneSlider},
        {&Main::CloseStreetViewHUD, &Main::CloseStreetViewAdjustmentScreen, &Main::HidePlacemarkInformationHUD,
         &Main::DestroyStreetView, &Main::StartGnssPositionUpdateInStreetViewMode, &Main::ShowSceneSlider});
  state(State::PitView,
        {&Main::SetCorrectSceneModeForPitView, &Main::CreatePitView, &Main::CreatePitViewMovementScreen,
         &Main::HideInfoBubble, &Main::HideSceneSlider},
        {&Main::ReturnSceneModeToConfigured, &Main::DestroyPitView, &Main::DestroyPitViewConfigurationMenu,
         &Main::DestroyPitViewMovementScreen, &Main::ShowInfoBubble, &Main::ShowToolsBubble, &Main::ShowSceneSlider})
      .Parent(State::Scene);
  state(State::RealityCapture,
        {&Main::CreateRealityCaptureMenu, [](Main& main) { main._sceneManager->DisableScene(); }, &Main::HideCompass},
        {&Main::CloseRealityCaptureMenu, [](Main& main) { main._sceneManager->EnableScene(); }, &Main::ShowCompass});
}

void MobileMainSceneManager::DescribeGlobalActions() {
  _fsm.AddGlobalAction(Event::DebugMenuRequested, &Main::OpenDebugMenu);
  _fsm.AddGlobalAction(Event::CloseDebugMenuRequested, &Main::CloseDebugMenu);
  _fsm.AddGlobalAction(Event::LogConsoleSwitchRequested, &Main::OpenOrCloseLogConsole);
  _fsm.AddGlobalAction(Event::DebugInfoSwitchRequested, &Main::OpenOrCloseDebugInfoMenu);
  _fsm.AddGlobalAction(Event::GnssInfoRequested, &Main::WriteGnssDataToLog);
  _fsm.AddGlobalAction(Event::ExternalWithPrecissionGnssModeEnabled, &Main::ResumeAccuracyDetection);
  _fsm.AddGlobalAction(Event::ExternalWithPrecissionGnssModeDisabled, &Main::PauseAccuracyDetection);
  _fsm.AddGlobalAction(Event::VisualizePlanesRequested, &Main::VisualizePlanes);
  _fsm.AddGlobalAction(Event::SurfaceHighlightRequested, &Main::HighlightSurface);
  _fsm.AddGlobalAction(Event::CalibrationInfoRequested, &Main::ShowCalibrationDebugInfo);
  _fsm.AddGlobalAction(Event::UserLocationRequested, &Main::ChangeTimeRate);
  _fsm.AddGlobalAction(Event::LocationCorrectionDebugStateChanged, &Main::ChangeCorrectorsOrchestratorDebugState);
}

void MobileMainSceneManager::DescribeRows() {
  using enum MainSceneState;
  constexpr std::nullopt_t STAYS = std::nullopt;
  struct Row {
    State From;
    Event On;
    std::optional<State> To;
    Steps Do;
  };
  const Steps companyNews{&Main::ShowDisclaimer, &Main::DestroyCompaniesMenu, &Main::UpdateVideosHistory,
                          &Main::LoadTemplatesCacheForCompany, &Main::StoreCompanyChangedEvent};
  const Steps hideForCard =
      Steps{&Main::HideMainMenu} + HIDE_SCENE_PANELS + Steps{&Main::HideSceneLayersMenu, &Main::HideBimProgressDetails};

  // clang-format off
  const std::vector<Row> rows{
      {Authentication, Event::SignInByDeepLinkRequested, STAYS, {}},
      {Authentication, Event::SignInByDeviceIdRequested, STAYS, {}},
      {Authentication, Event::SignOutRequested, STAYS, {&Main::AlreadySignedOut}},
      {Authentication, Event::ShowMainMenuRequested, STAYS,
       {&Main::HideSceneScreenInfoPanel, &Main::HideInfoBubble, &Main::HideSceneSlider, &Main::ShowMapMenu}},
      {Authentication, Event::HideMainMenuRequested, STAYS,
       {&Main::ShowSceneScreenInfoPanel, &Main::ShowInfoBubble, &Main::ShowSceneSlider, &Main::HideMainMenu}},
      {Authentication, Event::CompanySelected, STAYS,
       {&Main::LoadOptionsAfterSelection, &Main::InitialezeSceneHudAccuracyBubble, &Main::UpdateVideosHistory,
        &Main::LoadTemplatesCacheForCompany, &Main::SetRealityCaptureConfig}},
      {Authentication, Event::OptionsLoaded, LocalAuthentication,
       {&Main::InstantiateObjectsRelatedOptions, &Main::UpdateRelationsAfterOptionsLoaded}},

      {LocalAuthentication, Event::Authenticated, StartStateDispatcher, {}},
      {LocalAuthentication, Event::AuthenticationCanceled, Authentication, {}},
      {StartStateDispatcher, Event::SceneRequested, Calibration,
       {&Main::StartCalibration, &Main::HideCompass, &Main::ShowDisclaimer, &Main::HidePlacemarkInformationHUD,
        &Main::HideSceneSlider, &Main::HideSceneScreenInfoPanel, &Main::HideInfoBubble}},
      {StartStateDispatcher, Event::MapRequested, Map, {}},

      {Calibration, Event::Calibrated, Scene, {&Main::LoadScene, &Main::ShowCompass}},
      {Calibration, Event::SignInByDeviceIdRequested, STAYS, {&Main::AlreadySignedIn}},
      {Calibration, Event::SignInByDeepLinkRequested, AddingNewCompanyAtTheCalibration, {}},
      {Calibration, Event::SignOutRequested, Authentication, {&Main::SignOut}},
      {Calibration, Event::SceneCalibrationCancelRequested, Scene, {&Main::ValidSkipCalibration}},
      {Calibration, Event::MapCalibrationCancelRequested, Map, {&Main::ShowCompass}},

      {Scene, Event::CompanySelected, Scene, Steps{&Main::SynchronizeOptions, &Main::LoadScene} + companyNews},
      {Scene, Event::SelectCompanyMenuRequested, STAYS, {&Main::CreateClosableCompanyMenu}},
      {Scene, Event::SignInByDeviceIdRequested, STAYS, {&Main::AlreadySignedIn}},
      {Scene, Event::SignInByDeepLinkRequested, AddingNewCompanyAtTheScene, {}},
      {Scene, Event::AddingNewCompanyRequested, AddingNewCompanyAtTheScene, {}},
      {Scene, Event::SignOutRequested, Authentication, {&Main::SignOut}},
      {Scene, Event::RecalibrationRequested, Calibration, {&Main::StartCalibration, &Main::HideCompass}},
      {Scene, Event::OpenMapRequested, Map, {&Main::HideToolsMenu}},
      {Scene, Event::ReportRequested, Reporting, {&Main::HideToolsMenu}},
      {Scene, Event::AdjustCalibrationRequested, STAYS, {&Main::AdjustCalibration}},
      {Scene, Event::OpenAdjustCalibrationRequested, MainSceneState::AdjustCalibration, {&Main::HideToolsMenu}},
      {Scene, Event::InfoCardRequested, STAYS, hideForCard + Steps{&Main::ShowInfoCard, &Main::HideToolsMenu}},
      {Scene, Event::CloseInfoCardRequested, STAYS, Steps{&Main::DestroyInfocard} + SHOW_SCENE_PANELS},
      {Scene, Event::TagPreviewRequested, STAYS, hideForCard + Steps{&Main::ShowTagPreview}},
      {Scene, Event::CloseTagPreviewRequested, STAYS, Steps{&Main::HideTagPreview} + SHOW_SCENE_PANELS},
      {Scene, Event::TagUpdateRequested, STAYS,
       Steps{&Main::HideMainMenu, &Main::HideTagPreview} + HIDE_SCENE_PANELS + Steps{&Main::InitializeTagUpdate}},
      {Scene, Event::TagPlacementRequested, STAYS,
       Steps{&Main::HideMainMenu, &Main::HideTagPreview} + HIDE_SCENE_PANELS + Steps{&Main::InitializeTagPlacement}},
      {Scene, Event::DataCollectionRequested, DataCollection,
       Steps{&Main::HideMainMenu} + HIDE_SCENE_PANELS + Steps{&Main::ShowDataCollectionScreen, &Main::HideToolsMenu}},
      {Scene, Event::TagCreationRequested, STAYS,
       Steps{&Main::HideMainMenu} + HIDE_SCENE_PANELS + Steps{&Main::ShowTagCreationMenu, &Main::HideToolsMenu}},
      {Scene, Event::CloseTagCreationRequested, STAYS, Steps{&Main::HideTagCreationMenu} + SHOW_SCENE_PANELS},
      {Scene, Event::ReloadSceneRequested, STAYS, {&Main::ReloadSceneAtCorrectedPlace}},
      {Scene, Event::ReloadSceneAfterChangeElevationProviderRequested, STAYS, {&Main::ReloadSceneAtUser}},
      {Scene, Event::SceneLayersMenuRequested, STAYS,
       HIDE_SCENE_PANELS + Steps{&Main::ShowSceneLayersMenu, &Main::HideToolsMenu}},
      {Scene, Event::CloseSceneLayersMenuRequested, STAYS, Steps{&Main::HideSceneLayersMenu} + SHOW_SCENE_PANELS},
      {Scene, Event::BimProgressDetailsRequested, STAYS,
       Steps{&Main::HideToolsMenu, &Main::HideMainMenu, &Main::DestroyInfocard} + HIDE_SCENE_PANELS +
           Steps{&Main::HideSceneLayersMenu, &Main::HideTagPreview, &Main::ShowBimProgressDetails}},
      {Scene, Event::CloseBimProgressDetailsRequested, STAYS,
       Steps{&Main::HideBimProgressDetails} + SHOW_SCENE_PANELS},
      {Scene, Event::AdjustmentRequested, STAYS, {&Main::HideHighlightedPlacemark}},
      {Scene, Event::RealityCaptureRequested, RealityCapture, {&Main::HideToolsMenu}},
      {Scene, Event::PitViewRequested, PitView, {&Main::HideToolsMenu}},
      {Scene, Event::ShowMainMenuRequested, STAYS,
       HIDE_SCENE_PANELS + Steps{&Main::ShowSceneMenu, &Main::HideToolsMenu}},
      {Scene, Event::HideMainMenuRequested, STAYS, Steps{&Main::HideMainMenu} + SHOW_SCENE_PANELS},

      {Map, Event::CompanySelected, Map, Steps{&Main::CleanScene, &Main::SynchronizeOptions} + companyNews},
      {Map, Event::DataCollectionRequested, DataCollection,
       {&Main::HideSceneScreenInfoPanel, &Main::HideInfoBubble, &Main::HidePlacemarkInformationHUD,
        &Main::ShowDataCollectionScreen}},
      {Map, Event::ShowMainMenuRequested, STAYS, {&Main::HideMapToolbar, &Main::ShowMapMenu}},
      {Map, Event::HideMainMenuRequested, STAYS, {&Main::HideMainMenu, &Main::ShowMapToolbar}},
      {Map, Event::InfoCardRequested, STAYS,
       {&Main::HideMainMenu, &Main::HideSceneLayersMenu, &Main::HideMapToolbar, &Main::ShowInfoCard}},
      {Map, Event::CloseInfoCardRequested, STAYS, {&Main::DestroyInfocard, &Main::ShowMapToolbar}},
      {Map, Event::SceneLayersMenuRequested, STAYS,
       {&Main::HideMapToolbar, &Main::HideMainMenu, &Main::ShowSceneLayersMenu}},
      {Map, Event::CloseSceneLayersMenuRequested, STAYS, {&Main::HideSceneLayersMenu, &Main::ShowMapToolbar}},
      {Map, Event::BimProgressDetailsRequested, STAYS,
       {&Main::HideMapToolbar, &Main::HideMainMenu, &Main::HideSceneLayersMenu, &Main::ShowBimProgressDetails}},
      {Map, Event::CloseBimProgressDetailsRequested, STAYS, {&Main::HideBimProgressDetails, &Main::ShowMapToolbar}},
      {Map, Event::SelectCompanyMenuRequested, STAYS, {&Main::CreateClosableCompanyMenu}},
      {Map, Event::SignInByDeviceIdRequested, STAYS, {&Main::AlreadySignedIn}},
      {Map, Event::SignInByDeepLinkRequested, AddingNewCompanyAtTheScene, {}},
      {Map, Event::AddingNewCompanyRequested, AddingNewCompanyAtTheScene, {}},
      {Map, Event::SignOutRequested, Authentication, {&Main::SignOut}},
      {Map, Event::RecalibrationRequested, Calibration,
       {&Main::HidePlacemarkInformationHUD, &Main::HideSceneScreenInfoPanel, &Main::HideInfoBubble,
        &Main::StartCalibration, &Main::HideCompass}},
      {Map, Event::CloseMapRequested, STAYS, {&Main::CheckCalibration}},
      {Map, Event::SceneRequested, Scene, {&Main::ShowScene}},
      {Map, Event::ReportRequested, Reporting, HIDE_SCENE_PANELS},
      {Map, Event::AdjustCalibrationRequested, STAYS, {&Main::AdjustCalibration}},
      {Map, Event::OpenAdjustCalibrationRequested, STAYS, {&Main::StartMapAdjustCalibration}},
      {Map, Event::ReloadSceneRequested, STAYS, {&Main::ReloadSceneAtCorrectedPlace}},
      {Map, Event::OpenStreetViewRequested, StreetView, {&Main::HideSceneLayersMenu}},

      {DataCollection, Event::CloseDataCollectionRequested, Scene,
       Steps{&Main::HideDataCollectionScreen} + SHOW_SCENE_PANELS},
      {RealityCapture, Event::CloseRealityCaptureMenu, Scene, {}},

      {PitView, Event::DestroyPitViewRequested, Scene, {}},
      {PitView, Event::PitViewConfigurationRequested, STAYS,
       {&Main::HideSceneScreenInfoPanel, &Main::HidePlacemarkInformationHUD,
        &Main::CreatePitViewConfigurationMenu, &Main::HideInfoBubble}},
      {PitView, Event::PitViewConfigurationFinished, STAYS,
       {&Main::DestroyPitViewConfigurationMenu, &Main::ShowSceneScreenInfoPanel,
        &Main::ShowPlacemarkInformationHUD, &Main::ShowInfoBubble}},
      {PitView, Event::PitViewMovementRequested, STAYS,
       {&Main::ShowSceneScreenInfoPanel, &Main::CreatePitViewMovementScreen, &Main::ShowPlacemarkInformationHUD,
        &Main::DestroyPitViewConfigurationMenu, &Main::HideInfoBubble, &Main::StopPitHeightCorrection}},
      {PitView, Event::PitViewMovementFinished, STAYS,
       {&Main::DestroyPitViewMovementScreen, &Main::ShowInfoBubble, &Main::ShowPitBubble,
        &Main::StartPitHeightCorrection}},
      {PitView, Event::InfoCardRequested, STAYS,
       {&Main::ShowInfoCard, &Main::HideSceneScreenInfoPanel, &Main::HideInfoBubble,
        &Main::HidePlacemarkInformationHUD}},
      {PitView, Event::AdjustmentRequested, Scene,
       {&Main::HideSceneScreenInfoPanel, &Main::HideInfoBubble, &Main::HideHighlightedPlacemark}},
      {PitView, Event::CloseInfoCardRequested, STAYS,
       {&Main::DestroyInfocard, &Main::ShowSceneScreenInfoPanel, &Main::ShowInfoBubble,
        &Main::ShowPlacemarkInformationHUD}},
      {PitView, Event::TagPreviewRequested, STAYS, {&Main::ShowTagPreview, &Main::HideInfoBubble}},
      {PitView, Event::CloseTagPreviewRequested, STAYS, {&Main::HideTagPreview, &Main::ShowInfoBubble}},
      {PitView, Event::TagUpdateRequested, Scene, {Raise(Event::TagUpdateRequested)}},
      {PitView, Event::TagPlacementRequested, Scene, {Raise(Event::TagPlacementRequested)}},
      {PitView, Event::ShowMainMenuRequested, Scene, HIDE_SCENE_PANELS + Steps{&Main::ShowSceneMenu}},
      {PitView, Event::OpenMapRequested, Map, {}},

      {MainSceneState::AdjustCalibration, Event::CloseAdjustCalibrationRequested, Scene, {}},

      {AddingNewCompanyAtTheScene, Event::CanceledAddingNewCompany, Scene, {}},
      {AddingNewCompanyAtTheScene, Event::SignInByDeviceIdRequested, STAYS, {&Main::AlreadySignedIn}},
      {AddingNewCompanyAtTheScene, Event::CompanyAdded, Scene,
       {&Main::ReloadOptions, &Main::LoadScene, &Main::ShowDisclaimer}},
      {AddingNewCompanyAtTheScene, Event::SignOutRequested, Authentication, {&Main::SignOut}},
      {AddingNewCompanyAtTheScene, Event::HideMainMenuRequested, STAYS, {&Main::HideMainMenu}},
      {AddingNewCompanyAtTheCalibration, Event::CanceledAddingNewCompany, Calibration, {&Main::StartCalibration}},
      {AddingNewCompanyAtTheCalibration, Event::SignInByDeviceIdRequested, STAYS, {&Main::AlreadySignedIn}},
      {AddingNewCompanyAtTheCalibration, Event::CompanyAdded, Calibration,
       {&Main::ReloadOptions, &Main::StartCalibration, &Main::ShowDisclaimer}},
      {AddingNewCompanyAtTheCalibration, Event::SignOutRequested, Authentication, {&Main::SignOut}},
      {AddingNewCompanyAtTheCalibration, Event::HideMainMenuRequested, STAYS, {&Main::HideMainMenu}},

      {Reporting, Event::ExitReport, Scene, {}},

      {StreetView, Event::CloseStreetViewRequested, Map, {}},
      {StreetView, Event::InfoCardRequested, STAYS,
       {&Main::CloseStreetViewHUD, &Main::HideAdjusmentStreetView, &Main::HideSceneLayersMenu, &Main::ShowInfoCard}},
      {StreetView, Event::CloseInfoCardRequested, STAYS,
       {&Main::DestroyInfocard, &Main::OpenStreetViewHUD, &Main::ShowAdjusmentStreetView}},
      {StreetView, Event::SceneLayersMenuRequested, STAYS,
       {&Main::CloseStreetViewHUD, &Main::HideAdjusmentStreetView, &Main::ShowSceneLayersMenu,
        &Main::HidePlacemarkInformationHUD}},
      {StreetView, Event::CloseSceneLayersMenuRequested, STAYS,
       {&Main::HideSceneLayersMenu, &Main::OpenStreetViewHUD, &Main::ShowAdjusmentStreetView,
        &Main::ShowPlacemarkInformationHUD}},
      {StreetView, Event::BimProgressDetailsRequested, STAYS,
       {&Main::CloseStreetViewHUD, &Main::HideAdjusmentStreetView, &Main::HideSceneLayersMenu,
        &Main::HidePlacemarkInformationHUD, &Main::ShowBimProgressDetails}},
      {StreetView, Event::CloseBimProgressDetailsRequested, STAYS,
       {&Main::HideBimProgressDetails, &Main::OpenStreetViewHUD, &Main::ShowAdjusmentStreetView,
        &Main::ShowPlacemarkInformationHUD}}};
  // clang-format on
  for (const Row& row : rows)
    _fsm.AddTransition(row.From, row.On, row.To, row.Do.empty() ? Fsm::Action() : InTurn(row.Do));
}

}  // namespace plom

// The states and transitions of the main state machine. Without a target state, a transition only runs its actions. If
// the target is the current state, that state is left and entered again. The actions of a transition run after the
// enter actions of the new state.
#include "Adjustment.h"
#include "AppSettings.h"
#include "BimProgress.h"
#include "Calibrations.h"
#include "DataCollectionScreens.h"
#include "DebugTools.h"
#include "InfoCards.h"
#include "LocationCorrections.h"
#include "LocationLog.h"
#include "Maps.h"
#include "Menus.h"
#include "MobileMainSceneManager.h"
#include "Notes.h"
#include "Panels.h"
#include "Panorama.h"
#include "PhoneLock.h"
#include "Pit.h"
#include "Positions.h"
#include "RealityCaptureScreens.h"
#include "SceneLoading.h"
#include "SceneMarkers.h"
#include "SceneOptions.h"
#include "SignIn.h"
#include "TagScreens.h"

namespace plom {
namespace {

using Main = MobileMainSceneManager;

// An action of a state or transition: a function, or a method of a component. The component is searched only once, when
// the table is created. Later, the search would take longer because of thousands of placemarks.
class Step {
 public:
  // Takes the component's type from the method pointer, so &Maps::LoadMap finds the component
  // Maps. The search runs while the step is created, not when it is called, so the component must
  // already exist when the table is built.
  template <class Part>
  Step(void (Part::*action)())
      : _action([part = Ref<Part>(&SingletonOf<Part>()), action](Main&) { ((*part).*action)(); }) {}
  // Accepts anything that can be called with the state machine, such as the lambda from
  // StepToTrigger(). A method of MobileMainSceneManager itself matches both constructors. Overload
  // resolution then takes the one above, because its parameter is more specialised.
  template <class Work>
  requires std::is_invocable_v<Work&, Main&> Step(Work work) : _action(std::move(work)) {}
  // Steps made from a method ignore the argument, because they already hold their component.
  void operator()(Main& main) const { _action(main); }

 private:
  // Hides the difference between methods and functions, so both fit into one list. It can be
  // copied, which initializer lists and operator+ need.
  std::function<void(Main&)> _action;
};
using Steps = std::vector<Step>;

// Joins a list into the single function that the state machine takes for entering, leaving or a
// transition. The function owns its steps. They run in the order of the list, and no step can
// return a result to skip the following ones. An empty list gives a function that does nothing.
std::function<void(Main&)> RunAll(Steps steps) {
  return [steps = std::move(steps)](Main& main) {
    for (const Step& step : steps) step(main);
  };
}

// Raises an event from within a transition, whose actions run after the new state has been
// entered, so the new state's row handles it. For example, DataCollectionRequested in PitView
// first leads to Scene, and the repeated event then leads from Scene to DataCollection. Use it
// only in rows that change the state: in a row that stays, the same event would match the same row
// again without end.
Step StepToTrigger(MainSceneEvent event) {
  return [event](Main& main) { main.TriggerEvent(event); };
}

// Returns the steps that hide menus and cards when a state is left, because the user may have opened them just before.
Steps StepsToHideMenus() {
  // These steps run whether or not a menu or card is open, so each method must accept that there
  // is nothing to hide.
  return {&Menus::HideMainMenu, &Menus::HideSceneLayersMenu, &BimProgress::HideBimProgressDetails,
          &InfoCards::DestroyInfocard};
}

// The steps of the second list run after those of the first. The first list is taken by value, so
// a named list such as hidePanelsSteps stays unchanged and can be used in several rows. A braced
// list cannot be an operand, so it has to be written as Steps{...}.
Steps operator+(Steps first, const Steps& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

}  // namespace

// Gives each state its allowed activities and its enter and exit steps. Steps that belong to a
// state however it is reached stand here. Steps that depend on where the user comes from, or goes
// to, stand in the rows of AddTransitions().
void MobileMainSceneManager::CreateStates() {
  using enum Activity;
  // Registers one state, and derives from its activities whether the location correctors run in
  // it. Returns the descriptor, so that the caller can also set a parent. The lists are taken by
  // value, because one is extended and all are moved from.
  const auto createState = [this](State state, std::vector<Activity> allowedActivities, Steps enterSteps,
                                  Steps exitSteps) -> Fsm::Descriptor& {
    // Must be read before the list is moved into _allowedActivities below, because the moved list
    // can no longer be searched.
    const bool isCorrectionAllowed = std::ranges::count(allowedActivities, Correcting) > 0;
    // Each state sets the correctors itself when it is entered, so no state has to restore them
    // when it is left. This is the last enter step: on the way from Scene to StreetView, the
    // correctors are paused only after the steps that open the panorama. From Scene to Map, they
    // are resumed although they were not paused, so resuming twice must be harmless.
    enterSteps.push_back(isCorrectionAllowed ? &LocationCorrections::ResumeLocationCorrections
                                             : &LocationCorrections::PauseLocationCorrections);
    // Keeps the activities for later queries, such as the check for ViewingRemotePlace in
    // LocationLog.
    _allowedActivities[state] = std::move(allowedActivities);
    return _fsm.CreateState(state).Enter(RunAll(std::move(enterSteps))).Exit(RunAll(std::move(exitSteps)));
  };
  // Read once while the states are created, so a later change of the setting does not alter the
  // steps.
  const bool isDebugLayerEnabled = AppSettings::Instance().IsDebugLayerEnabled;
  // With IsDebugLayerEnabled, the sign-in screen has a menu, in which support staff can sign in by the device's id.
  const Steps showMenuButtonSteps = isDebugLayerEnabled ? Steps{&Panels::ShowMenuButton} : Steps{},
              hideMenuSteps = isDebugLayerEnabled ? Steps{&Panels::HideSceneScreenInfoPanel, &Menus::HideMainMenu,
                                                          &DebugTools::CloseDebugMenu}
                                                  : Steps{};
  // Allows no activity, so the correctors are paused. On sign-out, the transition's LeaveScene and
  // SignOut run after StartAuthorization, because actions follow the enter steps. Keep this order
  // in mind when changing any of these methods.
  createState(State::Authentication, {},
              showMenuButtonSteps + Steps{&RealityCaptureScreens::InterruptUploads, &SignIn::StartAuthorization},
              hideMenuSteps + Steps{&SignIn::StopAuthorization});
  // Reached only from Authentication, once the options are loaded. Authenticated leads on to the
  // dispatcher. AuthenticationCanceled leads back to Authentication, whose enter steps start the
  // authorization again.
  createState(State::LocalAuthentication, {}, {&PhoneLock::CheckDeviceAuthentication},
              {&PhoneLock::ExitFromAuthentication});
  // A state for a decision, without a screen of its own. The table leaves it in two ways:
  // SceneRequested leads to Calibration first, not directly to Scene, while MapRequested opens the
  // map without a calibration.
  createState(State::StartStateDispatcher, {}, {&Main::Dispatch}, {});
  // Has no enter steps of its own, because the start depends on the way in: the rows from the
  // dispatcher and Scene call StartCalibration, the row from Map calls StartCalibrationFromMap,
  // and the rows from adding a company call RestartCalibration. A new way in must bring its own
  // start. The exit step destroys the calibration system however the state is left, including for
  // adding a company.
  createState(State::Calibration, {Leaving}, {}, {&Calibrations::DestroyCalibrationSystem});
  // Shows the scene but does not allow Correcting, so the correctors do not move the scene while
  // the user adjusts it. Only Scene leads here. On the map, the same request keeps the state Map
  // and runs StartMapAdjustCalibration.
  createState(State::AdjustCalibration, {ViewingScene}, {&Adjustment::CreateAdjustCalibrationScreen},
              {&Adjustment::DestroyAdjustCalibrationScreen});
  // The centre of the table, and the only state that allows EditingRecords. If the user selects
  // another company, the target is Scene again: the exit steps hide the panels and menus, the
  // enter steps show the panels, and only then do the actions load the new company's scene.
  createState(
      State::Scene, {Loading, Correcting, SelectingObjects, EditingRecords, ViewingScene, Leaving},
      {&Main::InitSurfaceOffsetRelatedData, &Panels::ShowScenePanels},
      Steps{&Panels::HideScenePanels} + StepsToHideMenus() + Steps{&TagScreens::HideTagPreview, &Menus::HideToolsMenu});
  // Allows selecting an object but not editing its records. The exit steps close menus and cards
  // before they destroy the map. If the user selects another company, the target is Map again, so
  // the map is destroyed and loaded anew before CleanScene and SynchronizeOptions run.
  createState(State::Map, {Loading, Correcting, SelectingObjects, Leaving}, {&Maps::LoadMap},
              StepsToHideMenus() + Steps{&Maps::DestroyMap});
  // The screen is shown and hidden by the transitions, not by the state: the rows from Scene and
  // Map show it, and the row for CloseDataCollectionRequested hides it. A new way in or out must
  // do the same. Closing leads to Scene even if the user came from the map.
  createState(State::DataCollection, {Correcting, ViewingScene}, {}, {});
  // Can be reached from Scene and from Map, so the enter steps clear the screen themselves instead
  // of relying on the exit steps of the previous state. AddNewCompany comes last, when the panels
  // and menus are hidden. Both cancelling and adding a company lead to Scene, even if the user
  // came from the map.
  createState(State::AddingNewCompanyAtTheScene, {Correcting},
              Steps{&Panels::HideScenePanels} + StepsToHideMenus() +
                  Steps{&Menus::HideToolsMenu, &TagScreens::HideTagPreview, &SignIn::AddNewCompany},
              {&SignIn::StopAddingNewCompany, &Panels::ShowScenePanels})
      .Parent(State::Scene);
  // Separate from the state above because it returns to Calibration and keeps the correctors
  // paused. The calibration system was destroyed on the way here, so the rows that return, after
  // cancelling or adding, both call RestartCalibration.
  createState(State::AddingNewCompanyAtTheCalibration, {}, {&SignIn::AddNewCompany}, {&SignIn::StopAddingNewCompany});
  // The correctors are paused, so they do not move the scene behind the report. ExitReport leads
  // to Scene, also for a report that was started on the map.
  createState(State::Reporting, {ViewingScene}, {&Notes::CreateReportingScreen}, {&Notes::DestroyReportingScreen});
  // The position updates stop before the panorama is loaded, and start again only after it has
  // been destroyed, so they do not run while the scene stands at the remote place.
  // ViewingRemotePlace also makes LocationLog report the actual location instead of the one in the
  // panorama. Closing leads to Map, which is the only way in.
  createState(
      State::StreetView, {Loading, SelectingObjects, ViewingRemotePlace},
      {&Positions::StopGnssPositionUpdateInStreetViewMode, &Panorama::OpenStreetViewHUD,
       &Panels::ShowPlacemarkInformationHUD, &Panorama::LoadStreetView, &Panorama::CreateStreetViewAdjustmentController,
       &Panels::SuspendSceneSlider},
      {&Panorama::CloseStreetViewHUD, &Panorama::CloseStreetViewAdjustmentScreen, &Panels::HidePlacemarkInformationHUD,
       &Panorama::DestroyStreetView, &Positions::StartGnssPositionUpdateInStreetViewMode, &Panels::ShowSceneSlider});
  // Starts with the movement screen and without the info bubble. PitViewMovementFinished and
  // PitViewConfigurationRequested then change the screens without leaving the state. The pit view
  // may therefore be left with either screen open, so the exit steps destroy both and bring back
  // the bubbles and the slider. The correctors keep running, unlike in StreetView.
  createState(
      State::PitView, {Correcting, SelectingObjects, ViewingScene},
      {&Pit::SetCorrectSceneModeForPitView, &Pit::CreatePitView, &Pit::CreatePitViewMovementScreen,
       &Panels::HideInfoBubble, &Panels::SuspendSceneSlider},
      {&Pit::ReturnSceneModeToConfigured, &Pit::DestroyPitView, &Pit::DestroyPitViewConfigurationMenu,
       &Pit::DestroyPitViewMovementScreen, &Panels::ShowInfoBubble, &Panels::ShowToolsBubble, &Panels::ShowSceneSlider})
      .Parent(State::Scene);
  // Each enter step has its opposite among the exit steps. Keep them in pairs: the row that closes
  // this state has no actions, so nothing else brings back the scene, the compass and the markers.
  createState(State::RealityCapture, {},
              {&RealityCaptureScreens::CreateRealityCaptureMenu, &SceneLoading::DisableScene, &Adjustment::HideCompass,
               &SceneMarkers::HideMarkers},
              {&RealityCaptureScreens::CloseRealityCaptureMenu, &SceneLoading::EnableScene, &Adjustment::ShowCompass,
               &SceneMarkers::ShowMarkers});
}

// Registers actions for events that need neither a source nor a target state. None of these events
// has a row in AddTransitions(). Each action is a single step, so it needs no RunAll(), but a
// method must be wrapped in Step to become callable with the state machine.
void MobileMainSceneManager::AddGlobalActions() {
  _fsm.AddGlobalAction(Event::DebugMenuRequested, Step(&DebugTools::OpenDebugMenu));
  _fsm.AddGlobalAction(Event::CloseDebugMenuRequested, Step(&DebugTools::CloseDebugMenu));
  // One event both opens and closes the console, unlike the debug menu above, which has an event
  // for each.
  _fsm.AddGlobalAction(Event::LogConsoleSwitchRequested, Step(&DebugTools::OpenOrCloseLogConsole));
  _fsm.AddGlobalAction(Event::DebugInfoSwitchRequested, Step(&DebugTools::OpenOrCloseDebugInfoMenu));
  _fsm.AddGlobalAction(Event::GnssInfoRequested, Step(&LocationLog::WriteGnssDataToLog));
  // This event and the next form a pair: what one resumes, the other pauses.
  _fsm.AddGlobalAction(Event::ExternalWithPrecissionGnssModeEnabled, Step(&Positions::ResumeAccuracyDetection));
  _fsm.AddGlobalAction(Event::ExternalWithPrecissionGnssModeDisabled, Step(&Positions::PauseAccuracyDetection));
  _fsm.AddGlobalAction(Event::VisualizePlanesRequested, Step(&SceneOptions::VisualizePlanes));
  _fsm.AddGlobalAction(Event::SurfaceHighlightRequested, Step(&DebugTools::HighlightSurface));
  _fsm.AddGlobalAction(Event::CalibrationInfoRequested, Step(&DebugTools::ShowCalibrationDebugInfo));
  // In spite of its name, the event does not ask for the location. It switches the period of the
  // location reports, from 1 s to 0.3 s or back.
  _fsm.AddGlobalAction(Event::UserLocationRequested, Step(&LocationLog::ChangeTimeRate));
  _fsm.AddGlobalAction(Event::LocationCorrectionDebugStateChanged,
                       Step(&DebugTools::ChangeCorrectorsOrchestratorDebugState));
}

// Builds the table and registers each row. A pair of source state and event occurs only once in
// it. For example, OpenMapRequested in Scene runs the exit steps of Scene, then LoadMap and the
// resuming of the correctors as enter steps of Map, and finally the row's own HideToolsMenu.
void MobileMainSceneManager::AddTransitions() {
  using enum MainSceneState;
  // Differs from naming the current state as the target. CloseInfoCardRequested in Scene stays, so
  // it only removes the card and shows the panels. With Scene as the target, all exit and enter
  // steps of Scene would run as well.
  constexpr std::nullopt_t STAYS = std::nullopt;  // no target state
  // The rows below fill these fields by position, so their order must not change.
  struct Transition {
    State From;
    Event On;
    std::optional<State> To;
    // May be empty. The row is then registered with an empty action instead of a function that
    // runs no steps.
    Steps Actions;
  };
  // Shared by the rows for a changed and for an added company. The row for CompanySelected in
  // Authentication lists the same two methods itself, so a new step for loading a company may have
  // to be added there too.
  const Steps loadCompanySteps{&RealityCaptureScreens::UpdateVideosHistory,
                               &DataCollectionScreens::LoadTemplatesCacheForCompany};
  // Ends the rows for CompanySelected in Scene and Map, after SynchronizeOptions. The companies
  // menu was opened without a change of state, so it has to be destroyed here explicitly. The
  // first sign-in does not use this list.
  const Steps companyChangeSteps = Steps{&SignIn::ShowDisclaimer, &SignIn::DestroyCompaniesMenu} + loadCompanySteps +
                                   Steps{&SignIn::StoreCompanyChangedEvent};
  // For rows that open a card or a tag preview and stay in Scene. The exit steps of Scene do not
  // run there, so the row must clear the screen itself. The matching close rows call
  // ShowScenePanels to bring the panels back. Unlike StepsToHideMenus(), this list hides the
  // panels but leaves an open card alone.
  const Steps hidePanelsSteps{&Menus::HideMainMenu, &Panels::HideScenePanels, &Menus::HideSceneLayersMenu,
                              &BimProgress::HideBimProgressDetails};

  // clang-format off
  const std::vector<Transition> transitions{
      {Authentication, Event::SignInByDeepLinkRequested, STAYS, {}},
      {Authentication, Event::SignInByDeviceIdRequested, STAYS, {}},
      {Authentication, Event::SignOutRequested, STAYS, {&SignIn::AlreadySignedOut}},
      {Authentication, Event::ShowMainMenuRequested, STAYS, {&Panels::HideSceneScreenInfoPanel, &Menus::ShowSignInMenu}},
      {Authentication, Event::HideMainMenuRequested, STAYS, {&Panels::ShowMenuButton, &Menus::HideMainMenu}},
      {Authentication, Event::CompanySelected, STAYS,
       {&Main::LoadOptionsAfterSelection, &Panels::InitialezeSceneHudAccuracyBubble, &RealityCaptureScreens::UpdateVideosHistory,
        &DataCollectionScreens::LoadTemplatesCacheForCompany, &RealityCaptureScreens::SetRealityCaptureConfig}},
      {Authentication, Event::OptionsLoaded, LocalAuthentication,
       {&Main::InstantiateObjectsRelatedOptions, &Main::UpdateRelationsAfterOptionsLoaded}},

      {LocalAuthentication, Event::Authenticated, StartStateDispatcher, {}},
      {LocalAuthentication, Event::AuthenticationCanceled, Authentication, {}},
      {StartStateDispatcher, Event::SceneRequested, Calibration,
       {&Calibrations::StartCalibration, &Adjustment::HideCompass, &SignIn::ShowDisclaimer, &Panels::HideScenePanels}},
      {StartStateDispatcher, Event::MapRequested, Map, {&SignIn::ShowDisclaimer}},

      {Calibration, Event::Calibrated, Scene,
       {&SceneLoading::LoadScene, &Calibrations::SetSceneReliability, &Adjustment::ShowCompass}},
      {Calibration, Event::SignInByDeviceIdRequested, STAYS, {&SignIn::AlreadySignedIn}},
      {Calibration, Event::SignInByDeepLinkRequested, AddingNewCompanyAtTheCalibration, {}},
      {Calibration, Event::SignOutRequested, Authentication, {&SceneLoading::LeaveScene, &SignIn::SignOut}},
      {Calibration, Event::IdentityRefused, Authentication, {&SceneLoading::LeaveScene}},
      {Calibration, Event::SceneCalibrationCancelRequested, Scene, {&SceneLoading::ShowScene, &Adjustment::ShowCompass}},
      {Calibration, Event::MapCalibrationCancelRequested, Map, {&Adjustment::ShowCompass}},

      {Scene, Event::CompanySelected, Scene,
       Steps{&SceneLoading::SetStartLocationToUser, &SceneLoading::LoadScene, &Main::SynchronizeOptions} + companyChangeSteps},
      {Scene, Event::SelectCompanyMenuRequested, STAYS, {&SignIn::CreateClosableCompanyMenu}},
      {Scene, Event::SignInByDeviceIdRequested, STAYS, {&SignIn::AlreadySignedIn}},
      {Scene, Event::SignInByDeepLinkRequested, AddingNewCompanyAtTheScene, {}},
      {Scene, Event::AddingNewCompanyRequested, AddingNewCompanyAtTheScene, {}},
      {Scene, Event::SignOutRequested, Authentication, {&SceneLoading::LeaveScene, &SignIn::SignOut}},
      {Scene, Event::IdentityRefused, Authentication, {&SceneLoading::LeaveScene}},
      {Scene, Event::RecalibrationRequested, Calibration, {&Calibrations::StartCalibration, &Adjustment::HideCompass}},
      {Scene, Event::OpenMapRequested, Map, {&Menus::HideToolsMenu}},
      {Scene, Event::ReportRequested, Reporting, {&Menus::HideToolsMenu}},
      {Scene, Event::AdjustCalibrationRequested, STAYS, {&Adjustment::AdjustCalibration}},
      {Scene, Event::OpenAdjustCalibrationRequested, MainSceneState::AdjustCalibration, {&Menus::HideToolsMenu}},
      {Scene, Event::InfoCardRequested, STAYS, hidePanelsSteps + Steps{&InfoCards::ShowInfoCard, &Menus::HideToolsMenu}},
      {Scene, Event::CloseInfoCardRequested, STAYS, {&InfoCards::DestroyInfocard, &Panels::ShowScenePanels}},
      {Scene, Event::TagPreviewRequested, STAYS, hidePanelsSteps + Steps{&TagScreens::ShowTagPreview}},
      {Scene, Event::CloseTagPreviewRequested, STAYS, {&TagScreens::HideTagPreview, &Panels::ShowScenePanels}},
      {Scene, Event::TagUpdateRequested, STAYS,
       {&Menus::HideMainMenu, &TagScreens::HideTagPreview, &Panels::HideScenePanels, &TagScreens::InitializeTagUpdate}},
      {Scene, Event::TagPlacementRequested, STAYS,
       {&Menus::HideMainMenu, &TagScreens::HideTagPreview, &Panels::HideScenePanels, &TagScreens::InitializeTagPlacement}},
      {Scene, Event::DataCollectionRequested, DataCollection,
       {&Menus::HideMainMenu, &Panels::HideScenePanels, &DataCollectionScreens::ShowDataCollectionScreen, &Menus::HideToolsMenu}},
      {Scene, Event::TagCreationRequested, STAYS,
       {&Menus::HideMainMenu, &Panels::HideScenePanels, &TagScreens::ShowTagCreationMenu, &Menus::HideToolsMenu}},
      {Scene, Event::CloseTagCreationRequested, STAYS, {&TagScreens::HideTagCreationMenu, &Panels::ShowScenePanels}},
      {Scene, Event::ReloadSceneRequested, STAYS, {&SceneLoading::ReloadSceneAtCorrectedPlace}},
      {Scene, Event::ReloadSceneAfterChangeElevationProviderRequested, STAYS, {&SceneLoading::ReloadSceneAtUser}},
      {Scene, Event::SceneLayersMenuRequested, STAYS,
       {&Panels::HideScenePanels, &Menus::ShowSceneLayersMenu, &Menus::HideToolsMenu}},
      {Scene, Event::CloseSceneLayersMenuRequested, STAYS, {&Menus::HideSceneLayersMenu, &Panels::ShowScenePanels}},
      {Scene, Event::BimProgressDetailsRequested, STAYS,
       {&Menus::HideToolsMenu, &Menus::HideMainMenu, &InfoCards::DestroyInfocard, &Panels::HideScenePanels,
        &Menus::HideSceneLayersMenu, &TagScreens::HideTagPreview, &BimProgress::ShowBimProgressDetails}},
      {Scene, Event::CloseBimProgressDetailsRequested, STAYS, {&BimProgress::HideBimProgressDetails, &Panels::ShowScenePanels}},
      {Scene, Event::AdjustmentRequested, STAYS, {&InfoCards::HideHighlightedPlacemark}},
      {Scene, Event::RealityCaptureRequested, RealityCapture, {&Menus::HideToolsMenu}},
      {Scene, Event::PitViewRequested, PitView, {&Menus::HideToolsMenu, &Panels::ShowPlacemarkInformationHUD}},
      {Scene, Event::ShowMainMenuRequested, STAYS, {&Panels::HideScenePanels, &Menus::ShowSceneMenu, &Menus::HideToolsMenu}},
      {Scene, Event::HideMainMenuRequested, STAYS, {&Menus::HideMainMenu, &Panels::ShowScenePanels}},

      {Map, Event::CompanySelected, Map,
       Steps{&SceneLoading::CleanScene, &Main::SynchronizeOptions} + companyChangeSteps},
      {Map, Event::DataCollectionRequested, DataCollection,
       {&Panels::HideSceneScreenInfoPanel, &Panels::HideInfoBubble, &Panels::HidePlacemarkInformationHUD,
        &DataCollectionScreens::ShowDataCollectionScreen}},
      {Map, Event::ShowMainMenuRequested, STAYS, {&Maps::HideMapToolbar, &Menus::ShowMapMenu}},
      {Map, Event::HideMainMenuRequested, STAYS, {&Menus::HideMainMenu, &Maps::ShowMapToolbar}},
      {Map, Event::InfoCardRequested, STAYS,
       {&Menus::HideMainMenu, &Menus::HideSceneLayersMenu, &Maps::HideMapToolbar, &InfoCards::ShowInfoCard}},
      {Map, Event::CloseInfoCardRequested, STAYS, {&InfoCards::DestroyInfocard, &Maps::ShowMapToolbar}},
      {Map, Event::SceneLayersMenuRequested, STAYS,
       {&Maps::HideMapToolbar, &Menus::HideMainMenu, &Menus::ShowSceneLayersMenu}},
      {Map, Event::CloseSceneLayersMenuRequested, STAYS, {&Menus::HideSceneLayersMenu, &Maps::ShowMapToolbar}},
      {Map, Event::BimProgressDetailsRequested, STAYS,
       {&Maps::HideMapToolbar, &Menus::HideMainMenu, &Menus::HideSceneLayersMenu, &BimProgress::ShowBimProgressDetails}},
      {Map, Event::CloseBimProgressDetailsRequested, STAYS, {&BimProgress::HideBimProgressDetails, &Maps::ShowMapToolbar}},
      {Map, Event::SelectCompanyMenuRequested, STAYS, {&SignIn::CreateClosableCompanyMenu}},
      {Map, Event::SignInByDeviceIdRequested, STAYS, {&SignIn::AlreadySignedIn}},
      {Map, Event::SignInByDeepLinkRequested, AddingNewCompanyAtTheScene, {}},
      {Map, Event::AddingNewCompanyRequested, AddingNewCompanyAtTheScene, {}},
      {Map, Event::SignOutRequested, Authentication, {&SceneLoading::LeaveScene, &SignIn::SignOut}},
      {Map, Event::IdentityRefused, Authentication, {&SceneLoading::LeaveScene}},
      {Map, Event::RecalibrationRequested, Calibration,
       {&Panels::HidePlacemarkInformationHUD, &Panels::HideSceneScreenInfoPanel, &Panels::HideInfoBubble,
        &Calibrations::StartCalibrationFromMap, &Adjustment::HideCompass}},
      {Map, Event::CloseMapRequested, STAYS, {&Calibrations::CheckCalibration}},
      {Map, Event::SceneRequested, Scene, {&SceneLoading::ShowScene}},
      {Map, Event::ReportRequested, Reporting, {&Panels::HideScenePanels}},
      {Map, Event::AdjustCalibrationRequested, STAYS, {&Adjustment::AdjustCalibration}},
      {Map, Event::OpenAdjustCalibrationRequested, STAYS, {&Maps::StartMapAdjustCalibration}},
      {Map, Event::ReloadSceneRequested, STAYS, {&SceneLoading::ReloadSceneAtCorrectedPlace}},
      {Map, Event::OpenStreetViewRequested, StreetView, {&Menus::HideSceneLayersMenu}},

      {DataCollection, Event::CloseDataCollectionRequested, Scene,
       {&DataCollectionScreens::HideDataCollectionScreen, &Panels::ShowScenePanels}},
      {RealityCapture, Event::CloseRealityCaptureMenu, Scene, {}},

      {PitView, Event::DestroyPitViewRequested, Scene, {}},
      {PitView, Event::PitViewConfigurationRequested, STAYS,
       {&Panels::HideSceneScreenInfoPanel, &Panels::HidePlacemarkInformationHUD,
        &Pit::CreatePitViewConfigurationMenu, &Panels::HideInfoBubble}},
      {PitView, Event::PitViewConfigurationFinished, STAYS,
       {&Pit::DestroyPitViewConfigurationMenu, &Panels::ShowSceneScreenInfoPanel,
        &Panels::ShowPlacemarkInformationHUD, &Panels::ShowInfoBubble}},
      {PitView, Event::PitViewMovementRequested, STAYS,
       {&Panels::ShowSceneScreenInfoPanel, &Pit::CreatePitViewMovementScreen, &Panels::ShowPlacemarkInformationHUD,
        &Pit::DestroyPitViewConfigurationMenu, &Panels::HideInfoBubble, &Pit::StopPitHeightCorrection}},
      {PitView, Event::PitViewMovementFinished, STAYS,
       {&Pit::DestroyPitViewMovementScreen, &Panels::ShowInfoBubble, &Pit::ShowPitBubble,
        &Pit::StartPitHeightCorrection}},
      {PitView, Event::InfoCardRequested, STAYS,
       {&InfoCards::ShowInfoCard, &Panels::HideSceneScreenInfoPanel, &Panels::HideInfoBubble,
        &Panels::HidePlacemarkInformationHUD}},
      {PitView, Event::AdjustmentRequested, Scene,
       {&Panels::HideSceneScreenInfoPanel, &Panels::HideInfoBubble, &InfoCards::HideHighlightedPlacemark}},
      {PitView, Event::CloseInfoCardRequested, STAYS,
       {&InfoCards::DestroyInfocard, &Panels::ShowSceneScreenInfoPanel, &Panels::ShowInfoBubble,
        &Panels::ShowPlacemarkInformationHUD}},
      {PitView, Event::TagPreviewRequested, STAYS, {&TagScreens::ShowTagPreview, &Panels::HideInfoBubble}},
      {PitView, Event::CloseTagPreviewRequested, STAYS, {&TagScreens::HideTagPreview, &Panels::ShowInfoBubble}},
      {PitView, Event::TagUpdateRequested, Scene, {StepToTrigger(Event::TagUpdateRequested)}},
      {PitView, Event::TagPlacementRequested, Scene, {StepToTrigger(Event::TagPlacementRequested)}},
      {PitView, Event::ShowMainMenuRequested, Scene, {&Panels::HideScenePanels, &Menus::ShowSceneMenu}},
      {PitView, Event::OpenMapRequested, Map, {}},
      // These events open a tool of the scene. First, the pit view is closed. Then the state Scene handles the event.
      {PitView, Event::SceneLayersMenuRequested, Scene, {StepToTrigger(Event::SceneLayersMenuRequested)}},
      {PitView, Event::AdjustCalibrationRequested, Scene, {StepToTrigger(Event::AdjustCalibrationRequested)}},
      {PitView, Event::DataCollectionRequested, Scene, {StepToTrigger(Event::DataCollectionRequested)}},
      {PitView, Event::TagCreationRequested, Scene, {StepToTrigger(Event::TagCreationRequested)}},
      {PitView, Event::ReportRequested, Scene, {StepToTrigger(Event::ReportRequested)}},
      {PitView, Event::RealityCaptureRequested, Scene, {StepToTrigger(Event::RealityCaptureRequested)}},
      {PitView, Event::PitViewRequested, Scene, {StepToTrigger(Event::PitViewRequested)}},

      {MainSceneState::AdjustCalibration, Event::CloseAdjustCalibrationRequested, Scene, {}},

      {AddingNewCompanyAtTheScene, Event::CanceledAddingNewCompany, Scene, {&SceneLoading::ShowScene}},
      {AddingNewCompanyAtTheScene, Event::SignInByDeviceIdRequested, STAYS, {&SignIn::AlreadySignedIn}},
      {AddingNewCompanyAtTheScene, Event::CompanyAdded, Scene,
       Steps{&SceneLoading::CleanScene, &Main::ReloadOptions, &SceneLoading::ShowScene, &SignIn::ShowDisclaimer} +
           loadCompanySteps},
      {AddingNewCompanyAtTheScene, Event::SignOutRequested, Authentication, {&SceneLoading::LeaveScene, &SignIn::SignOut}},
      {AddingNewCompanyAtTheScene, Event::HideMainMenuRequested, STAYS, {&Menus::HideMainMenu}},
      {AddingNewCompanyAtTheCalibration, Event::CanceledAddingNewCompany, Calibration, {&Calibrations::RestartCalibration}},
      {AddingNewCompanyAtTheCalibration, Event::SignInByDeviceIdRequested, STAYS, {&SignIn::AlreadySignedIn}},
      {AddingNewCompanyAtTheCalibration, Event::CompanyAdded, Calibration,
       Steps{&SceneLoading::CleanScene, &Main::ReloadOptions, &Calibrations::RestartCalibration, &SignIn::ShowDisclaimer} +
           loadCompanySteps},
      {AddingNewCompanyAtTheCalibration, Event::SignOutRequested, Authentication,
       {&SceneLoading::LeaveScene, &SignIn::SignOut}},
      {AddingNewCompanyAtTheCalibration, Event::HideMainMenuRequested, STAYS, {&Menus::HideMainMenu}},

      {Reporting, Event::ExitReport, Scene, {}},

      {StreetView, Event::CloseStreetViewRequested, Map, {}},
      {StreetView, Event::InfoCardRequested, STAYS,
       {&Panorama::CloseStreetViewHUD, &Panorama::HideAdjusmentStreetView, &Menus::HideSceneLayersMenu,
        &InfoCards::ShowInfoCard}},
      {StreetView, Event::CloseInfoCardRequested, STAYS,
       {&InfoCards::DestroyInfocard, &Panorama::OpenStreetViewHUD, &Panorama::ShowAdjusmentStreetView}},
      {StreetView, Event::SceneLayersMenuRequested, STAYS,
       {&Panorama::CloseStreetViewHUD, &Panorama::HideAdjusmentStreetView, &Menus::ShowSceneLayersMenu,
        &Panels::HidePlacemarkInformationHUD}},
      {StreetView, Event::CloseSceneLayersMenuRequested, STAYS,
       {&Menus::HideSceneLayersMenu, &Panorama::OpenStreetViewHUD, &Panorama::ShowAdjusmentStreetView,
        &Panels::ShowPlacemarkInformationHUD}},
      {StreetView, Event::BimProgressDetailsRequested, STAYS,
       {&Panorama::CloseStreetViewHUD, &Panorama::HideAdjusmentStreetView, &Menus::HideSceneLayersMenu,
        &Panels::HidePlacemarkInformationHUD, &BimProgress::ShowBimProgressDetails}},
      {StreetView, Event::CloseBimProgressDetailsRequested, STAYS,
       {&BimProgress::HideBimProgressDetails, &Panorama::OpenStreetViewHUD, &Panorama::ShowAdjusmentStreetView,
        &Panels::ShowPlacemarkInformationHUD}}};
  // clang-format on
  for (const Transition& transition : transitions)
    _fsm.AddTransition(transition.From, transition.On, transition.To,
                       transition.Actions.empty() ? Fsm::Action() : RunAll(transition.Actions));
}

}  // namespace plom

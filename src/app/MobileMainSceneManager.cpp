/*
 * Runs the application's state machine and passes the user's options to the parts that need them.
 * OnCreated() makes the options manager, and OnFirstFrame() connects the listeners, fills the
 * transition table and starts the machine. Events enter through TriggerEvent(), wait in the
 * machine's queue and lead to the actions of the table. Options reach the parts in two ways:
 * single changes through the listeners of ListenToOptions(), and a whole loaded set through
 * UpdateRelationsAfterOptionsLoaded() and InitSurfaceOffsetRelatedData().
 */
#include "MobileMainSceneManager.h"

#include "Adjustment.h"
#include "ApplicationOptionsFileStore.h"
#include "Constants.h"
#include "InfoCards.h"
#include "Localisation.h"
#include "LocationCorrections.h"
#include "Panels.h"
#include "Phone.h"
#include "Positions.h"
#include "Scene.h"
#include "SceneLoading.h"
#include "SceneMarkers.h"
#include "System.h"
#include "TagScreens.h"
#include "TapGuard.h"
#include "Telemetry.h"

namespace plom {

MobileMainSceneManager::MobileMainSceneManager()
    : _fsm(this, State::Authentication, "MobileMainSceneManager"),
      _log(LogManager::GetLogger<MobileMainSceneManager>()) {}

void MobileMainSceneManager::OnCreated() {
  // Must exist before the first frame, because other parts register at Options() in their own
  // OnFirstFrame(), as Panels does.
  _applicationOptionsManager =
      std::make_shared<ApplicationOptionsManager>(std::make_shared<ApplicationOptionsFileStore>(
          CurrentPhone().System->DataFolder(), ApplicationOptionsFileStore::FILE_NAME));
}

void MobileMainSceneManager::OnFirstFrame() {
  _log->LogInfo("Start");
  Telemetry::Instance().Send(Constants::TelemetryEvents::APP_START);
  // Set before ListenToOptions(), whose GNSS listener uses this reference.
  _sceneManager = &SingletonOf<SceneManager>();
  ListenToOptions();

  auto& selector = SingletonOf<IPlacemarkSelector>();
  selector.OnPlacemarkSelected.AddListener(this, [this, &selector](const PlacemarkPtr&) {
    // If no card may open now, the selection is undone at once, so that no placemark stays
    // selected without its card.
    CanSelectObjects() ? TriggerEvent(Event::InfoCardRequested) : selector.DeselectPlacemark();
  });
  selector.OnPlacemarkDeselected.AddListener(this, [this] {
    // If the deselection above raises this event, the same check keeps it from asking to close a
    // card.
    if (CanSelectObjects()) TriggerEvent(Event::CloseInfoCardRequested);
  });

  CreateStates();
  AddGlobalActions();
  AddTransitions();
  StartRoutine(_fsm.StartFsm());
}

// Looks the activity up in the list of the current state. A state without a list allows nothing.
bool MobileMainSceneManager::Allows(Activity activity) const {
  if (activity == Activity::Leaving && !_fsm.AreAllEventsHandled()) return false;  // queued events may open a form
  const auto allowedActivities = _allowedActivities.find(CurrentState());
  return allowedActivities != _allowedActivities.end() && std::ranges::count(allowedActivities->second, activity) > 0;
}

// Outside the Scene state the answer is false, and the two parts are not asked.
bool MobileMainSceneManager::IsUserEditing() const {
  return CurrentState() == State::Scene &&
         (SingletonOf<TagScreens>().IsTagBeingEdited() || SingletonOf<InfoCards>().IsPlacemarkBeingChanged());
}

// The test for a transition uses the state at the time of the call. If other events are still
// queued, the state may be different when this event is handled.
void MobileMainSceneManager::TriggerEvent(Event event) {
  // Global actions do not block taps, because they do not change the state.
  if (IsHandlingTouches() && HasTransitionFor(event)) BlockTaps();
  _fsm.TriggerEvent(event);
}

void MobileMainSceneManager::BlockTaps() {
  // The condition runs later, so it holds a reference that can be tested instead of a plain
  // pointer. If the manager no longer exists, the condition is true, so that taps do not stay
  // blocked.
  BlockTapsUntil(
      [manager = Ref<MobileMainSceneManager>(this)] { return !manager || manager->_fsm.AreAllEventsHandled(); });
}

// Each listener applies just the option that changed. Panels listens to the options for its own
// displays itself.
void MobileMainSceneManager::ListenToOptions() {
  ApplicationOptionsManager& options = *_applicationOptionsManager;
  options.OnGnssModeChanged.AddListener(this, [this](GnssMode mode, ExternalGnssProviderDetails, bool) {
    SingletonOf<Positions>().GnssModeChanged();
    _sceneManager->OnGnssModeChanged(mode);
  });
  options.OnAnntenaPositionChanged.AddListener(
      this, [](const AntennaPositionOffset&) { SingletonOf<Positions>().UpdateAntennaOffsetDetectorSettings(); });
  options.OnIsCompassEnabledChanged.AddListener(
      this, [](bool isEnabled) { SingletonOf<Adjustment>().SetCompassState(isEnabled); });
  // The language is set first, because the display then fetches its translated texts again.
  options.OnLanguageChanged.AddListener(this, [](Language language) {
    SetLanguage(std::string(LanguageCode(language)));
    SingletonOf<Panels>().UpdatePlacemarkHudLanguage();
  });
}

void MobileMainSceneManager::OnPause(bool isPaused) {
  Telemetry::Instance().Send(isPaused ? Constants::TelemetryEvents::APP_SUSPEND
                                      : Constants::TelemetryEvents::APP_RESUME);
}

void MobileMainSceneManager::OnQuit() { Telemetry::Instance().Send(Constants::TelemetryEvents::APP_END); }

// Every start state other than Calibration leads to the map.
void MobileMainSceneManager::Dispatch() {
  TriggerEvent(CurrentOptions().StartState == StartState::Calibration ? Event::SceneRequested : Event::MapRequested);
}

void MobileMainSceneManager::InitSurfaceOffsetRelatedData() {
  const ApplicationOptionsViewModel options = CurrentOptions();
  _log->LogWarningFormat("Update surface offset to {0}", options.SurfaceOffset);
  _sceneManager->UpdateSurfaceOffset(options.SurfaceOffset);
  SingletonOf<LocationCorrections>().UpdateAbsoluteHeightSource();
  // The scene manager gets the GNSS mode here, as UpdateRelationsAfterOptionsLoaded() tells only
  // Positions about it.
  _sceneManager->OnGnssModeChanged(options.GnssMode);
}

// Loads the options even if they are already loaded, because they may belong to the company of the last sign-in.
void MobileMainSceneManager::LoadOptionsAfterSelection() {
  _log->LogInfo("FSM ACTION Load application options.");
  Task<> optionsTask(_applicationOptionsManager->IsOptionsLoaded() ? _applicationOptionsManager->ReloadOptions()
                                                                   : _applicationOptionsManager->LoadOptions());
  optionsTask.ContinueWith([this](const Task<>& task) {
    // A failure is logged and the event is triggered all the same. Otherwise the state machine
    // would wait for OptionsLoaded without end.
    if (task.IsFaulted()) _log->LogException(task.Exception());
    TriggerEvent(Event::OptionsLoaded);
  });
  RunCoroutine(optionsTask, *this);
}

// Triggers no event, unlike LoadOptionsAfterSelection(). The state machine does not wait for the
// result, so the continuation itself passes the new options to the parts.
void MobileMainSceneManager::ReloadOptions() {
  _log->LogInfo("FSM ACTION Reload options");
  Task<> optionsTask(_applicationOptionsManager->ReloadOptions());
  optionsTask.ContinueWith([this](const Task<>& task) {
    task.Wait();
    UpdateRelationsAfterOptionsLoaded();
    InitSurfaceOffsetRelatedData();  // the scene may have opened before the new options were loaded
  });
  RunCoroutine(optionsTask, *this);
}

void MobileMainSceneManager::SynchronizeOptions() {
  _log->LogInfo("FSM ACTION Synchronize options after company selection");
  _applicationOptionsManager->CompanySwitched();
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  // A company without options of its own gets the built-in ones, so the two values below are
  // always defined.
  const auto companyOptions = company->ApplicationOptions.value_or(ApplicationOptionsViewModel(BuiltInOptions()));
  ChangeFixedHeightMode();
  // The company prescribes these two options. The user's other options stay.
  _applicationOptionsManager->ChangeLocalAuthneticationEnabled(companyOptions.IsLocalAuthenticationEnabled);
  // Changes only the stored option. The scene manager receives the offset in
  // InitSurfaceOffsetRelatedData().
  _applicationOptionsManager->ChangeSurfaceOffset(companyOptions.SurfaceOffset);
}

void MobileMainSceneManager::UpdateRelationsAfterOptionsLoaded() {
  const ApplicationOptionsViewModel options = CurrentOptions();
  // Comes before Panels::ApplyOptions(), which renews translated texts and needs the new language
  // for that.
  SetLanguage(std::string(LanguageCode(options.Language)));
  _sceneManager->SetMeasurementUnits(options.MeasurementSystem);
  Positions& positionsPart = SingletonOf<Positions>();
  positionsPart.GnssModeChanged();
  SingletonOf<Panels>().ApplyOptions();
  SingletonOf<SceneMarkers>().SetGnssMarkerState(options.IsGnssLocationEnabled);
  SingletonOf<LocationCorrections>().InitHeightCorrectionState();
  SingletonOf<SceneLoading>().ElevationProviderUpdated();
  ChangeFixedHeightMode();
}

// If the phone is mounted on a pole, keeps the ground at a fixed distance below the phone. Otherwise lets tracking
// correct the scene's height.
void MobileMainSceneManager::ChangeFixedHeightMode() {
  // Only the presence of a height counts, so even 0 means that the phone is on a pole. The two
  // options are always opposite: a height of 1.8 gives fixed height on and drift adjustment off,
  // and no height gives the reverse.
  const bool isPhoneOnPole = CurrentOptions().PhoneHeightOnPole().has_value();
  _applicationOptionsManager->ChangeIsFixedHeightEnabled(isPhoneOnPole);
  _applicationOptionsManager->ChangeIsAutoVerticalDriftAdjustmentEnabled(!isPhoneOnPole);
}

}  // namespace plom

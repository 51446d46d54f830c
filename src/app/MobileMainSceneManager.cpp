#include "MobileMainSceneManager.h"

#include "Adjustment.h"
#include "ApplicationOptionsFileStore.h"
#include "Calibrations.h"
#include "Collection.h"
#include "Constants.h"
#include "Corrections.h"
#include "GpsUtils.h"
#include "Localisation.h"
#include "Panels.h"
#include "Phone.h"
#include "Positions.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "SceneMarkers.h"
#include "SceneOptions.h"
#include "System.h"
#include "TagScreens.h"
#include "Telemetry.h"
#include "UserLocationManager.h"

namespace plom {

MobileMainSceneManager::MobileMainSceneManager()
    : _fsm(this, State::Authentication, "MobileMainSceneManager"),
      _log(LogManager::GetLogger<MobileMainSceneManager>()) {}

void MobileMainSceneManager::OnCreated() {
  _applicationOptionsManager =
      std::make_shared<ApplicationOptionsManager>(std::make_shared<ApplicationOptionsFileStore>(
          CurrentPhone().System->DataFolder(), ApplicationOptionsFileStore::FILE_NAME));
}

void MobileMainSceneManager::OnFirstFrame() {
  _log->LogInfo("Start");
  Telemetry::Instance().Send(Constants::TelemetryEvents::APP_START);
  _sceneManager = &SingletonOf<SceneManager>();
  _userLocationManager = &SingletonOf<UserLocationManager>();
  _notificationManager = &SingletonOf<INotificationManager>();
  ListenToOptions();

  auto& selector = SingletonOf<IPlacemarkSelector>();
  selector.OnPlacemarkSelected.AddListener(this, [this, &selector](const PlacemarkPtr&) {
    IsLookingAround() ? TriggerEvent(Event::InfoCardRequested) : selector.DeselectPlacemark();
  });
  selector.OnPlacemarkDeselected.AddListener(this, [this] {
    if (IsLookingAround()) TriggerEvent(Event::CloseInfoCardRequested);
  });

  DescribeStates();
  DescribeGlobalActions();
  DescribeRows();
  StartRoutine(_fsm.StartFsm());
}

bool MobileMainSceneManager::IsLookingAround() const {
  const State state = CurrentState();
  if (state == State::Scene)
    return !SingletonOf<TagScreens>().IsTagInWork() && !SingletonOf<Collection>().IsPlacemarkInWork();
  return state == State::Map || state == State::PitView || state == State::StreetView;
}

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
  options.OnLanguageChanged.AddListener(this, [this](Language language) {
    SetLanguage(std::string(LanguageCode(language)));
    SingletonOf<Panels>().Translate();
  });
  options.OnElevationProviderChanged.AddListener(this,
                                                 [this](ElevationProviderViewModel) { UpdateElevationProvider(); });
  options.OnCustomElevationProviderChanged.AddListener(this,
                                                       [this](std::optional<Guid>) { UpdateElevationProvider(); });
}

void MobileMainSceneManager::OnPause(bool isPaused) {
  Telemetry::Instance().Send(isPaused ? Constants::TelemetryEvents::APP_SUSPEND
                                      : Constants::TelemetryEvents::APP_RESUME);
}

void MobileMainSceneManager::OnQuit() { Telemetry::Instance().Send(Constants::TelemetryEvents::APP_END); }

void MobileMainSceneManager::Dispatch() {
  TriggerEvent(CurrentOptions().StartState == StartState::Calibration ? Event::SceneRequested : Event::MapRequested);
}

void MobileMainSceneManager::BeginAt(const CalibrationResult& result) {
  _startSceneLocation = result;
  _userLocationManager->UpdateOriginLocation(result.GnssData.Location);
  _userLocationManager->SetOriginRotation(result.GnssData.Azimuth - double(HeadingOf(FromEuler(result.UserRotation))));
}

bool MobileMainSceneManager::IsFirstCalibrationWasDone() const {
  return SingletonOf<Calibrations>().IsFirstCalibrationWasDone();
}

// ---- the scene ----

void MobileMainSceneManager::InitSurfaceOffsetRelatedData() {
  const ApplicationOptionsViewModel options = CurrentOptions();
  _log->LogWarningFormat("Update surface offset to {0}", options.SurfaceOffset);
  _sceneManager->UpdateSurfaceOffset(options.SurfaceOffset);
  SingletonOf<Corrections>().ChooseHeights();
  _sceneManager->OnGnssModeChanged(options.GnssMode);
}

void MobileMainSceneManager::LoadScene() {
  _log->LogInfo("FSM ACTION Load scene.");
  if (!IsFirstCalibrationWasDone() && CurrentState() != State::StreetView) {
    _log->LogError("Can't load scene since start location isn't set.");
    return ResumeLocationCorrections();  // paused by a request to load it anew
  }
  ElevationProviderUpdated();
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  const GeoCoordinate& start = _startSceneLocation.GnssData.Location;
  _userLocationManager->UpdateOriginLocation(start);
  auto& options = SingletonOf<SceneOptions>();
  options.ReleaseHeight();
  options.ApplyDisplayOptions();
  SingletonOf<SceneMarkers>().ShowMarkers();
  _loadingScene.Stop();
  _loadingScene = StartRoutine(
      LoadAndReport({company->Slug, company->TeamSlug, GeoCoordinate(start.Latitude, start.Longitude),
                     static_cast<float>(_startSceneLocation.GnssData.Azimuth), _startSceneLocation.UserPosition,
                     _startSceneLocation.UserRotation, SingletonOf<ISceneLayersManager>().GetSceneLayersOptions()}));
}

Routine MobileMainSceneManager::LoadAndReport(SceneLoadRequest request) {
  const auto loading = AsTask(_sceneManager->LoadSceneAfterProcessesStop(std::move(request)));
  co_yield loading.Run();
  if (loading.IsFaulted()) _log->LogException(loading.Exception());
  if (!loading.IsFaulted() && loading.Result())
    _notificationManager->ShowNotification(NotificationType::Success, Localise("SystemMessages/data_load_complete"));
  ResumeLocationCorrections();
  SingletonOf<SceneOptions>().UpdateFixedHeightState();
}

// Elsewhere the user stands where he is not, or moves the scene himself; on return from there they are resumed.
void MobileMainSceneManager::ResumeLocationCorrections() {
  constexpr std::array CORRECTED{State::Scene, State::Map, State::DataCollection, State::AddingNewCompanyAtTheScene,
                                 State::PitView};
  if (std::ranges::count(CORRECTED, CurrentState()) > 0) SingletonOf<Corrections>().ResumeLocationCorrections();
}

void MobileMainSceneManager::CleanScene() {
  _loadingScene.Stop();
  _sceneManager->StopAndCleanScene();
}

void MobileMainSceneManager::LeaveScene() {
  _requestingReload.Stop();
  CleanScene();
  SingletonOf<SceneMarkers>().HideMarkers();
}

void MobileMainSceneManager::ShowScene() {
  if (!IsFirstCalibrationWasDone()) return TriggerEvent(Event::OpenMapRequested);
  const bool isEmpty = _sceneManager->IsClearScene() && !_loadingScene.IsRunning();
  if (!ElevationProviderUpdated() && !isEmpty) return;
  KeepCorrectedPlace();
  LoadScene();
  SingletonOf<Adjustment>().ShowCompass();
}

void MobileMainSceneManager::UpdateSceneLocation(const GeoCoordinate& newCoordinate) {
  _reloadSceneCoordinate = newCoordinate;
  if (!_requestingReload.IsRunning()) _requestingReload = StartRoutine(RequestSceneReload(this));
}

// Asks until the scene or the map, which alone can load it anew, has heard it.
Routine MobileMainSceneManager::RequestSceneReload(MobileMainSceneManager* main) {
  constexpr double SECONDS_BETWEEN_REQUESTS = 1;
  while (true) {
    if (main->CurrentState() == State::Scene || main->CurrentState() == State::Map) {
      SingletonOf<Corrections>().PauseLocationCorrections();
      main->TriggerEvent(Event::ReloadSceneRequested);
    }
    co_yield Seconds{SECONDS_BETWEEN_REQUESTS};
  }
}

void MobileMainSceneManager::ReloadSceneAtCorrectedPlace() {
  _requestingReload.Stop();
  ReloadSceneInLocation(_reloadSceneCoordinate, _userLocationManager->GetUserRotation());
}

void MobileMainSceneManager::ReloadSceneAtUser() {
  ReloadSceneInLocation(_userLocationManager->GetUserLocation(), _userLocationManager->GetUserRotation());
}

void MobileMainSceneManager::ReloadSceneInLocation(const GeoCoordinate& newLocation, double azimuth) {
  PlaceNextScene(newLocation, azimuth);
  _userLocationManager->UpdateOriginLocation(newLocation);
  LoadScene();
}

void MobileMainSceneManager::KeepCorrectedPlace() {
  PlaceNextScene(_userLocationManager->GetUserLocation(), _userLocationManager->GetUserRotation());
}

void MobileMainSceneManager::PlaceNextScene(const GeoCoordinate& userLocation, double azimuth) {
  const SceneObject& camera = Camera::Main()->Object();
  _startSceneLocation.GnssData.Location = userLocation;
  _startSceneLocation.GnssData.Azimuth = azimuth;
  _startSceneLocation.UserPosition = camera.Position();
  _startSceneLocation.UserRotation = camera.Euler();
}

void MobileMainSceneManager::UpdateUserLocation(const GeoCoordinate& newLocation) {
  const bool canLoad =
      CurrentState() == State::Scene || CurrentState() == State::Map || CurrentState() == State::StreetView;
  const double way = GpsUtils::GetDistance(_userLocationManager->GetUserLocation(), newLocation);
  if (canLoad && way > _sceneManager->GetPlacemarksLoadingRadius())
    ReloadSceneInLocation(newLocation, _userLocationManager->GetUserRotation());
  else
    _sceneManager->TranslateSceneRoot(newLocation, true);
}

bool MobileMainSceneManager::ElevationProviderUpdated() {
  const ApplicationOptionsViewModel options = CurrentOptions();
  LandscapeProvider& landscape = _sceneManager->GetLandscapeProvider();
  if (landscape.ElevationProvider == options.ElevationProvider &&
      landscape.CustomElevationProvider == options.CustomElevationProvider)
    return false;
  landscape.ElevationProvider = options.ElevationProvider;
  landscape.CustomElevationProvider = options.CustomElevationProvider;
  return true;
}

void MobileMainSceneManager::UpdateElevationProvider() {
  if (CurrentState() == State::Scene && ElevationProviderUpdated())
    TriggerEvent(Event::ReloadSceneAfterChangeElevationProviderRequested);
}

// ---- options ----

// After a second sign-in those of the first company must not stay.
void MobileMainSceneManager::LoadOptionsAfterSelection() {
  _log->LogInfo("FSM ACTION Load application options.");
  Task<> loading(_applicationOptionsManager->IsOptionsLoaded() ? _applicationOptionsManager->ReloadOptions()
                                                               : _applicationOptionsManager->LoadOptions());
  loading.ContinueWith([this](const Task<>& task) {
    if (task.IsFaulted()) _log->LogException(task.Exception());
    TriggerEvent(Event::OptionsLoaded);
  });
  RunCoroutine(loading, *this);
}

void MobileMainSceneManager::ReloadOptions() {
  _log->LogInfo("FSM ACTION Reload options");
  Task<> loading(_applicationOptionsManager->ReloadOptions());
  loading.ContinueWith([this](const Task<>& task) {
    task.Wait();
    UpdateRelationsAfterOptionsLoaded();
    InitSurfaceOffsetRelatedData();  // the scene was entered with the former company's
  });
  RunCoroutine(loading, *this);
}

void MobileMainSceneManager::SynchronizeOptions() {
  _log->LogInfo("FSM ACTION Synchronize options after company selection");
  _applicationOptionsManager->CompanySwitched();
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  const auto prescribed = company->ApplicationOptions.value_or(ApplicationOptionsViewModel(BuiltInOptions()));
  // What the company prescribes holds from now on; the user's own choices stay.
  ChangeFixedHeightMode();
  _applicationOptionsManager->ChangeLocalAuthneticationEnabled(prescribed.IsLocalAuthenticationEnabled);
  _applicationOptionsManager->ChangeSurfaceOffset(prescribed.SurfaceOffset);
}

void MobileMainSceneManager::UpdateRelationsAfterOptionsLoaded() {
  const ApplicationOptionsViewModel options = CurrentOptions();
  SetLanguage(std::string(LanguageCode(options.Language)));
  _sceneManager->SetMeasurementUnits(options.MeasurementSystem);
  Positions& positions = SingletonOf<Positions>();
  positions.GnssModeChanged();
  SingletonOf<Panels>().ApplyOptions();
  SingletonOf<SceneMarkers>().SetGnssMarkerState(options.IsGnssLocationEnabled);
  SingletonOf<Corrections>().InitHeightCorrectionState();
  ElevationProviderUpdated();
  ChangeFixedHeightMode();
}

// The height above the ground is that of the receiver's pole.
void MobileMainSceneManager::ChangeFixedHeightMode() {
  const bool isHeightFixed = CurrentOptions().HeightOnPole().has_value();
  _applicationOptionsManager->ChangeIsFixedHeightEnabled(isHeightFixed);
  _applicationOptionsManager->ChangeIsAutoVerticalDriftAdjustmentEnabled(!isHeightFixed);
}

}  // namespace plom

#include "SceneLoading.h"

#include "Adjustment.h"
#include "Calibrations.h"
#include "GpsUtils.h"
#include "LocationCorrections.h"
#include "MobileMainSceneManager.h"
#include "NotifyUser.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "SceneMarkers.h"
#include "SceneOptions.h"
#include "UserLocationManager.h"

namespace plom {

void SceneLoading::OnFirstFrame() {
  _sceneManager = &SingletonOf<SceneManager>();
  _userLocationManager = &SingletonOf<UserLocationManager>();
  ApplicationOptionsManager& options = *Main().Options();
  options.OnElevationProviderChanged.AddListener(this,
                                                 [this](ElevationProviderViewModel) { UpdateElevationProvider(); });
  options.OnCustomElevationProviderChanged.AddListener(this,
                                                       [this](std::optional<Guid>) { UpdateElevationProvider(); });
}

void SceneLoading::LoadScene() {
  _log->LogInfo("FSM ACTION Load scene.");
  if (!SingletonOf<Calibrations>().IsFirstCalibrationWasDone() && !Main().Allows(Activity::ViewingRemotePlace)) {
    _log->LogError("Can't load scene since start location isn't set.");
    return ResumeLocationCorrections();  // RequestSceneReload() may have paused them
  }
  ElevationProviderUpdated();
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  const GeoCoordinate& startLocation = _startSceneLocation.GnssData.Location;
  auto& options = SingletonOf<SceneOptions>();
  options.ReleaseHeight();
  options.ApplyDisplayOptions();
  SingletonOf<SceneMarkers>().ShowMarkers();
  _sceneLoadingRoutine.Stop();
  _sceneLoadingRoutine = StartRoutine(
      LoadAndReport({company->Slug, company->TeamSlug, GeoCoordinate(startLocation.Latitude, startLocation.Longitude),
                     static_cast<float>(_startSceneLocation.GnssData.Azimuth), _startSceneLocation.UserPosition,
                     _startSceneLocation.UserRotation, SingletonOf<ISceneLayersManager>().GetSceneLayersOptions()}));
}

Routine SceneLoading::LoadAndReport(SceneLoadRequest request) {
  const auto loading = AsTask(_sceneManager->LoadSceneAfterProcessesStop(std::move(request)));
  co_yield loading.Run();
  if (loading.IsFaulted()) _log->LogException(loading.Exception());
  if (!loading.IsFaulted() && loading.Result())
    NotifyUser(NotificationType::Success, "SystemMessages/data_load_complete");
  ResumeLocationCorrections();
  SingletonOf<SceneOptions>().UpdateFixedHeightState();
}

void SceneLoading::ResumeLocationCorrections() {
  if (Main().Allows(Activity::Correcting)) SingletonOf<LocationCorrections>().ResumeLocationCorrections();
}

void SceneLoading::CleanScene() {
  _sceneLoadingRoutine.Stop();
  _sceneManager->StopAndCleanScene();
}

void SceneLoading::LeaveScene() {
  _reloadRequestRoutine.Stop();
  CleanScene();
  SingletonOf<SceneMarkers>().HideMarkers();
}

void SceneLoading::ShowScene() {
  if (!SingletonOf<Calibrations>().IsFirstCalibrationWasDone()) return TriggerEvent(MainSceneEvent::OpenMapRequested);
  const bool isEmpty = _sceneManager->IsClearScene() && !_sceneLoadingRoutine.IsRunning();
  if (!ElevationProviderUpdated() && !isEmpty) return;
  SetStartLocationToUser();
  LoadScene();
  SingletonOf<Adjustment>().ShowCompass();
}

void SceneLoading::UpdateSceneLocation(const GeoCoordinate& newCoordinate) {
  _reloadSceneCoordinate = newCoordinate;
  if (!_reloadRequestRoutine.IsRunning()) _reloadRequestRoutine = StartRoutine(RequestSceneReload());
}

// Requests a reload of the scene every second, until the scene or the map handles it. Other screens cannot.
Routine SceneLoading::RequestSceneReload() {
  constexpr double SECONDS_BETWEEN_REQUESTS = 1;
  while (true) {
    if (Main().Handles(MainSceneEvent::ReloadSceneRequested)) {
      SingletonOf<LocationCorrections>().PauseLocationCorrections();
      TriggerEvent(MainSceneEvent::ReloadSceneRequested);
    }
    co_yield Seconds{SECONDS_BETWEEN_REQUESTS};
  }
}

void SceneLoading::ReloadSceneAtCorrectedPlace() {
  _reloadRequestRoutine.Stop();
  ReloadSceneInLocation(_reloadSceneCoordinate, _userLocationManager->GetUserRotation());
}

void SceneLoading::ReloadSceneAtUser() {
  ReloadSceneInLocation(_userLocationManager->GetUserLocation(), _userLocationManager->GetUserRotation());
}

void SceneLoading::ReloadSceneInLocation(const GeoCoordinate& newLocation, double azimuth) {
  SetStartLocation(newLocation, azimuth);
  LoadScene();
}

void SceneLoading::SetStartLocationToUser() {
  SetStartLocation(_userLocationManager->GetUserLocation(), _userLocationManager->GetUserRotation());
}

// Replaces the stored height of the user by the measured one if they differ clearly: the user may have calibrated in a
// trench. Smaller differences are ignored, as the user may have set the height by hand.
void SceneLoading::UpdateUserHeight() const {
  constexpr float MIN_DIFFERENCE = 0.25f;  // metres; trenches are deeper
  if (Main().CurrentOptions().IsFixedHeightEnabled || Main().Allows(Activity::ViewingRemotePlace)) return;
  const auto height = SingletonOf<LocationCorrections>().MeasureHeight();
  if (height && std::abs(*height - _userLocationManager->GetUserHeight()) > MIN_DIFFERENCE)
    _userLocationManager->SetUserHeight(*height);
}

void SceneLoading::SetStartLocation(const GeoCoordinate& userLocation, double azimuth) {
  UpdateUserHeight();
  const SceneObject& camera = Camera::Main()->Object();
  _startSceneLocation.GnssData.Location = userLocation;
  _startSceneLocation.GnssData.Azimuth = azimuth;
  _startSceneLocation.UserPosition = camera.Position();
  _startSceneLocation.UserRotation = camera.Euler();
}

void SceneLoading::UpdateUserLocation(const GeoCoordinate& newLocation) {
  const double distance = GpsUtils::GetDistance(_userLocationManager->GetUserLocation(), newLocation);
  if (Main().Allows(Activity::Loading) && distance > _sceneManager->GetPlacemarksLoadingRadius())
    ReloadSceneInLocation(newLocation, _userLocationManager->GetUserRotation());
  else
    _sceneManager->TranslateSceneRoot(newLocation, true);
}

bool SceneLoading::ElevationProviderUpdated() {
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  LandscapeProvider& landscape = _sceneManager->GetLandscapeProvider();
  if (landscape.ElevationProvider == options.ElevationProvider &&
      landscape.CustomElevationProvider == options.CustomElevationProvider)
    return false;
  landscape.ElevationProvider = options.ElevationProvider;
  landscape.CustomElevationProvider = options.CustomElevationProvider;
  return true;
}

void SceneLoading::UpdateElevationProvider() {
  constexpr auto RELOAD = MainSceneEvent::ReloadSceneAfterChangeElevationProviderRequested;
  if (Main().Handles(RELOAD) && ElevationProviderUpdated()) TriggerEvent(RELOAD);
}

}  // namespace plom

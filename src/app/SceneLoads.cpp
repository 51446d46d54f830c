#include "SceneLoads.h"

#include "Adjustment.h"
#include "Calibrations.h"
#include "Corrections.h"
#include "GpsUtils.h"
#include "MobileMainSceneManager.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "SceneMarkers.h"
#include "SceneOptions.h"
#include "TellUser.h"
#include "UserLocationManager.h"

namespace plom {

void SceneLoads::OnFirstFrame() {
  _sceneManager = &SingletonOf<SceneManager>();
  _userLocationManager = &SingletonOf<UserLocationManager>();
  ApplicationOptionsManager& options = *Main().Options();
  options.OnElevationProviderChanged.AddListener(this,
                                                 [this](ElevationProviderViewModel) { UpdateElevationProvider(); });
  options.OnCustomElevationProviderChanged.AddListener(this,
                                                       [this](std::optional<Guid>) { UpdateElevationProvider(); });
}

void SceneLoads::LoadScene() {
  _log->LogInfo("FSM ACTION Load scene.");
  if (!SingletonOf<Calibrations>().IsFirstCalibrationWasDone() && !Main().Allows(Activity::StandingElsewhere)) {
    _log->LogError("Can't load scene since start location isn't set.");
    return ResumeLocationCorrections();  // paused by a request to load it anew
  }
  ElevationProviderUpdated();
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  const GeoCoordinate& start = _startSceneLocation.GnssData.Location;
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

Routine SceneLoads::LoadAndReport(SceneLoadRequest request) {
  const auto loading = AsTask(_sceneManager->LoadSceneAfterProcessesStop(std::move(request)));
  co_yield loading.Run();
  if (loading.IsFaulted()) _log->LogException(loading.Exception());
  if (!loading.IsFaulted() && loading.Result())
    TellUser(NotificationType::Success, "SystemMessages/data_load_complete");
  ResumeLocationCorrections();
  SingletonOf<SceneOptions>().UpdateFixedHeightState();
}

void SceneLoads::ResumeLocationCorrections() {
  if (Main().Allows(Activity::Correcting)) SingletonOf<Corrections>().ResumeLocationCorrections();
}

void SceneLoads::CleanScene() {
  _loadingScene.Stop();
  _sceneManager->StopAndCleanScene();
}

void SceneLoads::LeaveScene() {
  _requestingReload.Stop();
  CleanScene();
  SingletonOf<SceneMarkers>().HideMarkers();
}

void SceneLoads::ShowScene() {
  if (!SingletonOf<Calibrations>().IsFirstCalibrationWasDone()) return TriggerEvent(MainSceneEvent::OpenMapRequested);
  const bool isEmpty = _sceneManager->IsClearScene() && !_loadingScene.IsRunning();
  if (!ElevationProviderUpdated() && !isEmpty) return;
  KeepCorrectedPlace();
  LoadScene();
  SingletonOf<Adjustment>().ShowCompass();
}

void SceneLoads::UpdateSceneLocation(const GeoCoordinate& newCoordinate) {
  _reloadSceneCoordinate = newCoordinate;
  if (!_requestingReload.IsRunning()) _requestingReload = StartRoutine(RequestSceneReload());
}

// Asks until the scene or the map, which alone can load it anew, has heard it.
Routine SceneLoads::RequestSceneReload() {
  constexpr double SECONDS_BETWEEN_REQUESTS = 1;
  while (true) {
    if (Main().Handles(MainSceneEvent::ReloadSceneRequested)) {
      SingletonOf<Corrections>().PauseLocationCorrections();
      TriggerEvent(MainSceneEvent::ReloadSceneRequested);
    }
    co_yield Seconds{SECONDS_BETWEEN_REQUESTS};
  }
}

void SceneLoads::ReloadSceneAtCorrectedPlace() {
  _requestingReload.Stop();
  ReloadSceneInLocation(_reloadSceneCoordinate, _userLocationManager->GetUserRotation());
}

void SceneLoads::ReloadSceneAtUser() {
  ReloadSceneInLocation(_userLocationManager->GetUserLocation(), _userLocationManager->GetUserRotation());
}

void SceneLoads::ReloadSceneInLocation(const GeoCoordinate& newLocation, double azimuth) {
  PlaceNextScene(newLocation, azimuth);
  LoadScene();
}

void SceneLoads::KeepCorrectedPlace() {
  PlaceNextScene(_userLocationManager->GetUserLocation(), _userLocationManager->GetUserRotation());
}

// While nothing corrects the heights, the last one may be that of a trench in which he has calibrated. What differs by
// less he may have set by hand.
void SceneLoads::FollowClimb() const {
  constexpr float CLIMB = 0.25f;  // metres, out of the shallowest trench
  if (Main().CurrentOptions().IsFixedHeightEnabled || Main().Allows(Activity::StandingElsewhere)) return;
  const auto height = SingletonOf<Corrections>().MeasureHeight();
  if (height && std::abs(*height - _userLocationManager->GetUserHeight()) > CLIMB)
    _userLocationManager->SetUserHeight(*height);
}

void SceneLoads::PlaceNextScene(const GeoCoordinate& userLocation, double azimuth) {
  FollowClimb();
  const SceneObject& camera = Camera::Main()->Object();
  _startSceneLocation.GnssData.Location = userLocation;
  _startSceneLocation.GnssData.Azimuth = azimuth;
  _startSceneLocation.UserPosition = camera.Position();
  _startSceneLocation.UserRotation = camera.Euler();
}

void SceneLoads::UpdateUserLocation(const GeoCoordinate& newLocation) {
  const double way = GpsUtils::GetDistance(_userLocationManager->GetUserLocation(), newLocation);
  if (Main().Allows(Activity::Loading) && way > _sceneManager->GetPlacemarksLoadingRadius())
    ReloadSceneInLocation(newLocation, _userLocationManager->GetUserRotation());
  else
    _sceneManager->TranslateSceneRoot(newLocation, true);
}

bool SceneLoads::ElevationProviderUpdated() {
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  LandscapeProvider& landscape = _sceneManager->GetLandscapeProvider();
  if (landscape.ElevationProvider == options.ElevationProvider &&
      landscape.CustomElevationProvider == options.CustomElevationProvider)
    return false;
  landscape.ElevationProvider = options.ElevationProvider;
  landscape.CustomElevationProvider = options.CustomElevationProvider;
  return true;
}

void SceneLoads::UpdateElevationProvider() {
  constexpr auto RELOAD = MainSceneEvent::ReloadSceneAfterChangeElevationProviderRequested;
  if (Main().Handles(RELOAD) && ElevationProviderUpdated()) TriggerEvent(RELOAD);
}

}  // namespace plom

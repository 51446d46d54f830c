/*
 * Decides when the scene is loaded, reloaded, moved or cleaned, and from which place. A load has
 * two steps: SetStartLocation() records the user's coordinate together with the camera pose, then
 * LoadScene() builds a request from them and starts a routine. Reloads caused by corrections go
 * through an event first, which RequestSceneReload() repeats until the state machine accepts it.
 * Location corrections are paused for such a reload and resumed when the load ends or is refused.
 */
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
  // Both listeners ignore the value they are given, because UpdateElevationProvider() reads the
  // options itself.
  options.OnElevationProviderChanged.AddListener(this,
                                                 [this](ElevationProviderViewModel) { UpdateElevationProvider(); });
  options.OnCustomElevationProviderChanged.AddListener(this,
                                                       [this](std::optional<Guid>) { UpdateElevationProvider(); });
}

void SceneLoading::LoadScene() {
  _log->LogInfo("FSM ACTION Load scene.");
  // Without a calibration the start location means nothing, except when a remote place is viewed.
  if (!SingletonOf<Calibrations>().IsFirstCalibrationWasDone() && !Main().Allows(Activity::ViewingRemotePlace)) {
    _log->LogError("Can't load scene since start location isn't set.");
    return ResumeLocationCorrections();  // RequestSceneReload() may have paused the corrections
  }
  // The result does not matter here, since the scene is loaded anyway; the call only brings the
  // provider up to date before the load.
  ElevationProviderUpdated();
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  const GeoCoordinate& startLocation = _startSceneLocation.GnssData.Location;
  auto& sceneOptionsPart = SingletonOf<SceneOptions>();
  // The fixed height stays off during the load; LoadSceneAndNotify() lets the options decide on it
  // again at its end.
  sceneOptionsPart.DisableFixedHeight();
  sceneOptionsPart.ApplyDisplayOptions();
  SingletonOf<SceneMarkers>().ShowMarkers();
  // Stops a load that is still running, so that only the newest request reports its end and
  // resumes the corrections.
  _sceneLoadingRoutine.Stop();
  // The location is rebuilt from latitude and longitude alone, so the altitude is not passed on.
  _sceneLoadingRoutine = StartRoutine(LoadSceneAndNotify(
      {company->Slug, company->TeamSlug, GeoCoordinate(startLocation.Latitude, startLocation.Longitude),
       static_cast<float>(_startSceneLocation.GnssData.Azimuth), _startSceneLocation.UserPosition,
       _startSceneLocation.UserRotation, SingletonOf<ISceneLayersManager>().GetSceneLayersOptions()}));
}

Routine SceneLoading::LoadSceneAndNotify(SceneLoadRequest request) {
  const auto loadingTask = AsTask(_sceneManager->LoadSceneAfterProcessesStop(std::move(request)));
  co_yield loadingTask.Run();
  if (loadingTask.IsFaulted()) _log->LogException(loadingTask.Exception());
  // The result is read only if the task did not fail. A load that ends with false shows no message
  // and logs nothing here.
  if (!loadingTask.IsFaulted() && loadingTask.Result())
    NotifyUser(NotificationType::Success, "SystemMessages/data_load_complete");
  // Runs after a failed load too; otherwise corrections paused by RequestSceneReload() would stay
  // paused.
  ResumeLocationCorrections();
  SingletonOf<SceneOptions>().UpdateFixedHeightState();
}

void SceneLoading::ResumeLocationCorrections() {
  if (Main().Allows(Activity::Correcting)) SingletonOf<LocationCorrections>().ResumeLocationCorrections();
}

void SceneLoading::CleanScene() {
  // The routine is stopped first, so that it cannot announce a finished load for a scene that is
  // being cleaned.
  _sceneLoadingRoutine.Stop();
  _sceneManager->StopAndCleanScene();
}

void SceneLoading::LeaveScene() {
  // Without this, the request routine would go on asking for a reload every second after the scene
  // is left.
  _reloadRequestRoutine.Stop();
  CleanScene();
  SingletonOf<SceneMarkers>().HideMarkers();
}

void SceneLoading::ShowScene() {
  if (!SingletonOf<Calibrations>().IsFirstCalibrationWasDone()) return TriggerEvent(MainSceneEvent::OpenMapRequested);
  // A scene that is clear only because its load is still running does not count as empty, so the
  // load is not started twice.
  const bool isSceneEmpty = _sceneManager->IsClearScene() && !_sceneLoadingRoutine.IsRunning();
  // The provider check stands first because it also stores the new provider, which must happen for
  // an empty scene too. A filled scene with an unchanged provider is kept as it is.
  if (!ElevationProviderUpdated() && !isSceneEmpty) return;
  SetStartLocationToUser();
  LoadScene();
  SingletonOf<Adjustment>().ShowCompass();
}

void SceneLoading::UpdateSceneLocation(const GeoCoordinate& newCoordinate) {
  // Overwritten even while a request is waiting, so the reload uses the latest coordinate.
  _reloadSceneCoordinate = newCoordinate;
  if (!_reloadRequestRoutine.IsRunning()) _reloadRequestRoutine = StartRoutine(RequestSceneReload());
}

// Requests the reload once a second while the current state can reload the scene. Only the states Scene and Map can do
// this. ReloadSceneAtCorrectedPlace() stops this routine.
Routine SceneLoading::RequestSceneReload() {
  constexpr double SECONDS_BETWEEN_REQUESTS = 1;
  while (true) {
    if (Main().HasTransitionFor(MainSceneEvent::ReloadSceneRequested)) {
      // Pauses before the event, so that the scene is not corrected while its reload begins.
      SingletonOf<LocationCorrections>().PauseLocationCorrections();
      TriggerEvent(MainSceneEvent::ReloadSceneRequested);
    }
    co_yield Seconds{SECONDS_BETWEEN_REQUESTS};
  }
}

void SceneLoading::ReloadSceneAtCorrectedPlace() {
  _reloadRequestRoutine.Stop();
  // The coordinate was stored with the request, but the heading is the one the user has now.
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
void SceneLoading::CorrectStoredUserHeight() const {
  constexpr float MIN_HEIGHT_DIFFERENCE = 0.25f;  // metres; trenches are deeper
  // A fixed height is the user's own choice, and in a remote place the measured height says
  // nothing about the scene.
  if (Main().CurrentOptions().IsFixedHeightEnabled || Main().Allows(Activity::ViewingRemotePlace)) return;
  const auto measuredPhoneHeight = SingletonOf<LocationCorrections>().MeasurePhoneHeight();
  // Without a measurement the stored height stays. With 1.6 m stored, a measured 1.3 m replaces
  // it, as they differ by 0.3 m, while 1.45 m does not.
  if (measuredPhoneHeight &&
      std::abs(*measuredPhoneHeight - _userLocationManager->GetUserHeight()) > MIN_HEIGHT_DIFFERENCE)
    _userLocationManager->SetUserHeight(*measuredPhoneHeight);
}

void SceneLoading::SetStartLocation(const GeoCoordinate& userLocation, double azimuth) {
  CorrectStoredUserHeight();
  const SceneObject& camera = Camera::Main()->Object();
  _startSceneLocation.GnssData.Location = userLocation;
  _startSceneLocation.GnssData.Azimuth = azimuth;
  // The pose is stored with the coordinate because together they tie a point of the scene to a
  // place on the earth. LoadScene() needs both.
  _startSceneLocation.UserPosition = camera.Position();
  _startSceneLocation.UserRotation = camera.Euler();
}

void SceneLoading::UpdateUserLocation(const GeoCoordinate& newLocation) {
  const double distanceToNewLocation = GpsUtils::GetDistance(_userLocationManager->GetUserLocation(), newLocation);
  // Beyond the loading radius the loaded objects no longer surround the user, so the scene is
  // loaded again. With a radius of 200 m, a jump of 250 m reloads and one of exactly 200 m only
  // moves the scene. States that do not allow loading move it at any distance.
  if (Main().Allows(Activity::Loading) && distanceToNewLocation > _sceneManager->GetPlacemarksLoadingRadius())
    ReloadSceneInLocation(newLocation, _userLocationManager->GetUserRotation());
  else
    _sceneManager->TranslateSceneRoot(newLocation, true);
}

// Copies the provider from the options and tells whether it changed. A second call returns false
// until the options change again, so a caller that gets true must see to the reload.
bool SceneLoading::ElevationProviderUpdated() {
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  LandscapeProvider& landscapeProvider = _sceneManager->GetLandscapeProvider();
  if (landscapeProvider.ElevationProvider == options.ElevationProvider &&
      landscapeProvider.CustomElevationProvider == options.CustomElevationProvider)
    return false;
  landscapeProvider.ElevationProvider = options.ElevationProvider;
  landscapeProvider.CustomElevationProvider = options.CustomElevationProvider;
  return true;
}

void SceneLoading::UpdateElevationProvider() {
  constexpr auto RELOAD_EVENT = MainSceneEvent::ReloadSceneAfterChangeElevationProviderRequested;
  // The transition is checked first, so in a state that cannot reload the old provider stays
  // stored. ShowScene() then still finds the difference later and loads the scene.
  if (Main().HasTransitionFor(RELOAD_EVENT) && ElevationProviderUpdated()) TriggerEvent(RELOAD_EVENT);
}

}  // namespace plom

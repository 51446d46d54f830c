/*
 * Keeps one map screen for the main scene and carries requests between it and the rest of the app.
 * The first LoadMap creates the screen and connects its listeners; closing merely hides it, so
 * later calls reuse the same object and its connections. Menu, close and calibration requests
 * become main scene events, while street view and a new user position are handled by direct calls.
 * LoadMap has to come before the other map actions, which use the map without a check, except
 * RemovePlacemark.
 */
#include "Maps.h"

#include "AdjustCalibrationControlController.h"
#include "Adjustment.h"
#include "Calibrations.h"
#include "GpsUtils.h"
#include "LocationCorrections.h"
#include "MapManager.h"
#include "MobileMainSceneManager.h"
#include "Panorama.h"
#include "SceneLoading.h"
#include "Screens.h"
#include "UserLocationManager.h"

namespace plom {

void Maps::LoadMap() {
  _log->LogInfo("FSM ACTION Load map.");
  // Read before CreateMap, which sets _mapManager and would make this false.
  const bool isFirstOpening = !_mapManager;
  if (isFirstOpening) CreateMap();
  // UpdateMapProviders stands first because || would skip it on the first opening, and the map
  // would load without the user's providers. If they already match, it returns false, and
  // isFirstOpening still forces the first load.
  if (UpdateMapProviders() || isFirstOpening)
    _mapManager->LoadMap();
  else
    _mapManager->ShowMap();
  _mapManager->ShowMapControls();
}

void Maps::CreateMap() {
  auto& calibrationsPart = SingletonOf<Calibrations>();
  // The height is stored only until the first calibration is done; a map created later leaves it
  // alone.
  if (!calibrationsPart.IsFirstCalibrationWasDone()) calibrationsPart.StoreMeasuredUserHeight();
  _mapManager = &OpenScreen<MapManager>(BuildMapScreen, "Map");
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  const LocationCorrections& locationCorrections = SingletonOf<LocationCorrections>();
  _mapManager->AccuracyBubbles->Initialize(locationCorrections.CorrectionEvents(), options.MeasurementSystem,
                                           locationCorrections.BubbleState());
  // The current options are applied by hand here, since the listeners added below report only
  // later changes.
  _mapManager->SetAccuracyVisible(options.IsAccuracyGnssInfoEnabled);
  _mapManager->SetGnss2DMarkerState(options.IsGnssLocationEnabled);
  // Listeners are added once for the created map. Connecting them in LoadMap instead would add
  // them again at each opening, and one request would be handled several times.
  ListenToMap();
  ListenToOptions();
}

void Maps::ListenToMap() {
  TriggerEventWhen(_mapManager->CloseMapRequested, MainSceneEvent::CloseMapRequested);
  TriggerEventWhen(_mapManager->MainMenuRequested, MainSceneEvent::ShowMainMenuRequested);
  TriggerEventWhen(_mapManager->SceneLayersMenuRequested, MainSceneEvent::SceneLayersMenuRequested);
  TriggerEventWhen(
      _mapManager->Object().GetInChildren<AdjustCalibrationControlController>(true)->OnAdjustCalibrationRequested,
      MainSceneEvent::AdjustCalibrationRequested);
  _mapManager->OnStreetViewRequested.AddListener(&SingletonOf<Panorama>(), &Panorama::GoTo);
  _mapManager->OnUserPositionChanged.AddListener(this, &Maps::UserPositionChanged);
}

// If the map is hidden, new map providers take effect when it is opened.
void Maps::ListenToOptions() {
  // The callbacks use _mapManager unchecked, so they may be added only after CreateMap has set it.
  ApplicationOptionsManager& options = *Main().Options();
  options.OnAccuracyGnssInfoEnabledChanged.AddListener(
      this, [this](bool isEnabled) { _mapManager->SetAccuracyVisible(isEnabled); });
  options.OnMeasurementSystemChanged.AddListener(
      this, [this](MeasurementSystem system) { _mapManager->AccuracyBubbles->SetMeasurementSystem(system); });
  options.OnGnssLocationEnableChanged.AddListener(
      this, [this](bool isEnabled) { _mapManager->SetGnss2DMarkerState(isEnabled); });
  // Both callbacks ignore the value they get and compare both providers with the current options.
  // If one change alters both, the first callback can apply them together, and the second then
  // finds no difference and doesn't load again.
  options.OnMapProviderChanged.AddListener(this, [this](MapProvider) { ReloadMapIfNeeded(); });
  options.OnCustomMapProviderChanged.AddListener(this, [this](std::optional<Guid>) { ReloadMapIfNeeded(); });
}

// Both providers are set even if one differs. The caller must load the map on true, because the
// next call compares with the values set here and reports no change.
bool Maps::UpdateMapProviders() {
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  if (_mapManager->GetMapProvider() == options.MapProvider &&
      _mapManager->GetCustomMapProvider() == options.CustomMapProvider)
    return false;
  _mapManager->SetMapProvider(options.MapProvider);
  _mapManager->SetCustomMapProvider(options.CustomMapProvider);
  return true;
}

void Maps::ReloadMapIfNeeded() {
  // The activity check must come first. Updating the providers of a hidden map would use up the
  // difference, and the next LoadMap would just show the old map.
  if (_mapManager->Object().IsActive() && UpdateMapProviders()) _mapManager->LoadMap();
}

void Maps::DestroyMap() {
  _log->LogInfo("FSM ACTION Destroy map.");
  _mapManager->HideMap();
}

void Maps::ShowMapToolbar() {
  _log->LogInfo("FSM ACTION Show map toolbar.");
  _mapManager->ShowMapControls();
}

void Maps::HideMapToolbar() {
  _log->LogInfo("FSM ACTION Hide map toolbar.");
  _mapManager->HideMapControls();
}

void Maps::StartMapAdjustCalibration() {
  _log->LogInfo("FSM ACTION Start map adjust calibration");
  _mapManager->StartAdjustCalibration();
}

void Maps::RemovePlacemark(const Guid& dataSourceId, const std::string& placemarkId) {
  // Placemarks can be removed before the map has ever been opened; then there is nothing to do.
  if (_mapManager) _mapManager->RemovePlacemark(dataSourceId, placemarkId);
}

// Moves the scene as the user has chosen on the map, and rotates it by newRotation, in degrees. If the new position is
// far away, reloads the scene there, but not before the first calibration.
void Maps::UserPositionChanged(const GeoCoordinate& newUserPosition, float newRotation) {
  // Measured before the scene moves, so that it is the distance from the old location to the
  // chosen one.
  const double distanceToNewPosition =
      GpsUtils::GetDistance(SingletonOf<UserLocationManager>().GetUserLocation(), newUserPosition);
  auto& adjustmentPart = SingletonOf<Adjustment>();
  adjustmentPart.RotationAdjustmentDone(newRotation);
  // The lambda holds newUserPosition by reference, so it has to run before this method returns.
  adjustmentPart.MoveSceneAlongTerrain(
      [&] { SingletonOf<ISceneReferenceFrame>().TranslateSceneRoot(newUserPosition, false); });
  // The comparison is strict: with a radius of 500, a distance of 500 keeps the loaded placemarks
  // and 501 reloads the scene. The move above happens in either case.
  if (distanceToNewPosition > SingletonOf<ISceneManager>().GetPlacemarksLoadingRadius() &&
      SingletonOf<Calibrations>().IsFirstCalibrationWasDone())
    SingletonOf<SceneLoading>().ReloadSceneAtUser();
}

}  // namespace plom

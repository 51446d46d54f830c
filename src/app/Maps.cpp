#include "Maps.h"

#include "AdjustCalibrationControlController.h"
#include "Adjustment.h"
#include "AppSettings.h"
#include "Calibrations.h"
#include "Corrections.h"
#include "ExecutionContext.h"
#include "GpsUtils.h"
#include "ILoaderController.h"
#include "MapManager.h"
#include "MobileMainSceneManager.h"
#include "Positions.h"
#include "Renderer.h"
#include "SceneExtensions.h"
#include "SceneLoads.h"
#include "Screens.h"
#include "StreetViewPanorama.h"
#include "StreetViewScreens.h"
#include "UserLocationManager.h"

namespace plom {
namespace {

ISceneManager& TheScene() { return SingletonOf<ISceneManager>(); }
IUserLocationManager& TheUser() { return SingletonOf<IUserLocationManager>(); }

}  // namespace

void Maps::OnCreated() { FixedLocationControl = &Object().Add<plom::FixedLocationControl>(); }

// ---- the map ----

void Maps::LoadMap() {
  _log->LogInfo("FSM ACTION Load map.");
  const bool isNew = !_mapManager;
  if (isNew) CreateMap();
  _mapManager->SetGnssMode(Main().CurrentOptions().GnssMode);
  if (SetProviders() || isNew)
    _mapManager->LoadMap();
  else
    _mapManager->ShowMap();
  _mapManager->ShowMapControls();
}

void Maps::CreateMap() {
  auto& calibrations = SingletonOf<Calibrations>();
  if (!calibrations.IsFirstCalibrationWasDone()) calibrations.MeasureUserHeight();
  _mapManager = &OpenScreen<MapManager>(BuildMapScreen, "Map");
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  const Corrections& corrections = SingletonOf<Corrections>();
  const Positions& positions = SingletonOf<Positions>();
  _mapManager->AccuracyBubbles->Initialize(corrections.Wrapper(), options.MeasurementSystem, corrections.BubbleState());
  _mapManager->SetAccuracyVisible(options.IsAccuracyGnssInfoEnabled);
  _mapManager->SetGnss2DMarkerState(options.IsGnssLocationEnabled);
  _mapManager->SetAntennaOffsetDetector(positions.Antenna(), positions.Machine());
  ListenToMap();
  ListenToOptions();
}

void Maps::ListenToMap() {
  TriggerOn(_mapManager->CloseMapRequested, MainSceneEvent::CloseMapRequested);
  TriggerOn(_mapManager->MainMenuRequested, MainSceneEvent::ShowMainMenuRequested);
  TriggerOn(_mapManager->SceneLayersMenuRequested, MainSceneEvent::SceneLayersMenuRequested);
  TriggerOn(_mapManager->Object().GetInChildren<AdjustCalibrationControlController>(true)->OnAdjustCalibrationRequested,
            MainSceneEvent::AdjustCalibrationRequested);
  _mapManager->OnStreetViewRequested.AddListener(this, [this](const GeoCoordinate& place) {
    _streetViewLocation = place;
    TriggerEvent(MainSceneEvent::OpenStreetViewRequested);
  });
  _mapManager->OnUserPositionChanged.AddListener(this, &Maps::UserPositionChanged);
}

// What changes while the map is hidden takes effect when it opens.
void Maps::ListenToOptions() {
  ApplicationOptionsManager& options = *Main().Options();
  options.OnAccuracyGnssInfoEnabledChanged.AddListener(
      this, [this](bool isEnabled) { _mapManager->SetAccuracyVisible(isEnabled); });
  options.OnMeasurementSystemChanged.AddListener(
      this, [this](MeasurementSystem system) { _mapManager->AccuracyBubbles->SetMeasurementSystem(system); });
  options.OnGnssLocationEnableChanged.AddListener(
      this, [this](bool isEnabled) { _mapManager->SetGnss2DMarkerState(isEnabled); });
  options.OnGnssModeChanged.AddListener(
      this, [this](GnssMode mode, const ExternalGnssProviderDetails&, bool) { _mapManager->SetGnssMode(mode); });
  options.OnMapProviderChanged.AddListener(this, [this](MapProvider) { ReloadWithProviders(); });
  options.OnCustomMapProviderChanged.AddListener(this, [this](std::optional<Guid>) { ReloadWithProviders(); });
}

bool Maps::SetProviders() {
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  if (_mapManager->GetMapProvider() == options.MapProvider &&
      _mapManager->GetCustomMapProvider() == options.CustomMapProvider)
    return false;
  _mapManager->SetMapProvider(options.MapProvider);
  _mapManager->SetCustomMapProvider(options.CustomMapProvider);
  return true;
}

void Maps::ReloadWithProviders() {
  if (_mapManager->Object().IsActive() && SetProviders()) _mapManager->LoadMap();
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
  if (_mapManager) _mapManager->RemovePlacemark(dataSourceId, placemarkId);
}

void Maps::UserPositionChanged(const GeoCoordinate& newUserPosition, float newRotation) {
  auto& adjustment = SingletonOf<Adjustment>();
  adjustment.RotationAdjustmentDone(newRotation);
  adjustment.MoveAlongTerrain([&] { TheScene().TranslateSceneRoot(newUserPosition, false); });
}

// ---- the panorama ----

void Maps::LoadStreetView() {
  _log->LogInfo("FSM ACTION Load street view.");
  _streetViewInstance = Instantiate(BuildPanorama, "StreetView");
  AddToRoot(*_streetViewInstance);
  const double azimuth = TheUser().GetOriginRotation() + 180;  // of the pictures' front, on the tracking's -z
  _sceneLocation = TheUser().GetUserLocation();
  SetUserLocation({_streetViewLocation.Latitude, _streetViewLocation.Longitude});
  _cameraBefore = MainCamera().Position();
  FixedLocationControl->SetFixedLocationState(true);
  _showingPictures = StartRoutine(ShowPictures(_streetViewInstance->Get<plom::Renderer>()->SharedMaterial(), azimuth));
}

Routine Maps::ShowPictures(MaterialPtr material, double azimuth) const {
  constexpr int FACE_PIXELS = 640;
  auto& loader = SingletonOf<ILoaderController>();
  loader.ShowLoader();
  const std::shared_ptr<void> hiding(nullptr, [&loader](void*) { loader.HideLoader(); });
  const CubemapStreetViewVisualizer visualizer(
      std::make_shared<GoogleStreetViewProvider>(AppSettings::Instance().GoogleApiKey, SessionProperties()), material,
      FACE_PIXELS);
  co_yield visualizer.CreateStreetViewVisualization(_streetViewLocation, azimuth);
}

void Maps::SetUserLocation(const GeoCoordinate& newLocation) {
  if (!SingletonOf<Calibrations>().IsFirstCalibrationWasDone()) SingletonOf<Adjustment>().ShowCompass();
  if (TheScene().IsClearScene())
    SingletonOf<SceneLoads>().ReloadSceneInLocation(newLocation, TheUser().GetUserRotation());
  else
    SingletonOf<SceneLoads>().UpdateUserLocation(newLocation);
}

// He may have walked on in the street while the panorama stood still around him.
GeoCoordinate Maps::PlaceInTheStreet() const {
  const Vector3 way = FromEuler({0, -TheScene().GetSceneRootRotation(), 0}) * (MainCamera().Position() - _cameraBefore);
  const Geodetic place =
      GpsUtils::EnuToGeodetic({way.x, way.z, 0}, _sceneLocation.Latitude, _sceneLocation.Longitude, 0);
  return {place.Latitude, place.Longitude, _sceneLocation.Altitude};
}

void Maps::DestroyStreetView() {
  _log->LogInfo("FSM ACTION Destroy street view.");
  _showingPictures.Stop();
  FixedLocationControl->SetFixedLocationState(false);
  if (SingletonOf<Calibrations>().IsFirstCalibrationWasDone()) {
    const GeoCoordinate place = PlaceInTheStreet();
    const auto groundAt = [](const GeoCoordinate& there) {
      const Vector3 point = TheScene().PointOf(there);
      return point.y - TheScene().HeightAboveTrueGround(point);
    };
    TheScene().LiftSceneRoot(groundAt(place) - groundAt(_sceneLocation));  // what he has climbed meanwhile
    SetUserLocation(place);
  } else {
    SingletonOf<SceneLoads>().CleanScene();
    TheUser().UpdateOriginLocation(_sceneLocation);
  }
  Destroy(_streetViewInstance);
}

void Maps::OpenStreetViewHUD() {
  if (_streetViewHUD) return;  // a card that was closed twice
  _log->LogInfo("FSM ACTION Open street view HUD.");
  _streetViewHUD = &OpenScreen<StreetViewHUDController>(BuildStreetViewHUD, "StreetViewHUD");
  TriggerOn(_streetViewHUD->CloseRequested, MainSceneEvent::CloseStreetViewRequested);
  TriggerOn(_streetViewHUD->LayersRequested, MainSceneEvent::SceneLayersMenuRequested);
}

void Maps::CloseStreetViewHUD() {
  _log->LogInfo("FSM ACTION Close street view HUD.");
  CloseScreen(_streetViewHUD);
}

// The pictures were taken from a car's roof.
void Maps::CreateStreetViewAdjustmentController() {
  constexpr float HEIGHT = 250;  // centimetres
  _previousUserHeight = TheUser().GetUserHeight();
  const float height = _previousUserHeight + TheScene().GetVerticalDrift(_previousUserHeight);
  auto& adjustment = SingletonOf<Adjustment>();
  adjustment.HeightAdjustmentDone(HEIGHT - height * 100);
  _streetViewAdjustment =
      &OpenScreen<StreetViewHeightAdjustmentController>(BuildStreetViewHeightAdjustment, "StreetViewHeightAdjustment");
  _streetViewAdjustment->Initialize(HEIGHT, Main().CurrentOptions().MeasurementSystem);
  _streetViewAdjustment->OnHeightAdjustmentDone.AddListener(&adjustment, &Adjustment::HeightAdjustmentDone);
}

void Maps::CloseStreetViewAdjustmentScreen() {
  _log->LogInfo("FSM ACTION Close street view adjustment screen.");
  SingletonOf<Adjustment>().HeightAdjustmentDone((_previousUserHeight - TheUser().GetUserHeight()) * 100);
  CloseScreen(_streetViewAdjustment);
}

void Maps::ShowAdjusmentStreetView() { _streetViewAdjustment->Object().SetActive(true); }

void Maps::HideAdjusmentStreetView() { _streetViewAdjustment->Object().SetActive(false); }

}  // namespace plom

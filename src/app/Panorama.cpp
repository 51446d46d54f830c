/*
 * Surrounds the user with pictures of a street, moves the scene there, and later brings the user
 * back. GoTo() stores the location and triggers an event. LoadStreetView() remembers where the
 * user and the phone are, moves the scene and loads the pictures in a routine. DestroyStreetView()
 * uses the remembered values to add the path walked in the meantime. The height slider works
 * through Adjustment, and closing it restores the earlier height.
 */
#include "Panorama.h"

#include "Adjustment.h"
#include "AppSettings.h"
#include "Calibrations.h"
#include "ExecutionContext.h"
#include "GpsUtils.h"
#include "ILoaderController.h"
#include "MobileMainSceneManager.h"
#include "NotifyUser.h"
#include "Renderer.h"
#include "SceneExtensions.h"
#include "SceneLoading.h"
#include "Screens.h"
#include "StreetViewPanorama.h"
#include "StreetViewScreens.h"
#include "TrackingWatch.h"
#include "UserLocationManager.h"

namespace plom {
namespace {

ISceneManager& TheScene() { return SingletonOf<ISceneManager>(); }
IUserLocationManager& TheUser() { return SingletonOf<IUserLocationManager>(); }

}  // namespace

void Panorama::OnCreated() { _fixedLocation = &Object().Add<FixedLocationControl>(); }

void Panorama::GoTo(const GeoCoordinate& location) {
  // Stored before the event is triggered, because LoadStreetView() takes no argument and reads the
  // location from this field.
  _streetViewLocation = location;
  TriggerEvent(MainSceneEvent::OpenStreetViewRequested);
}

// The azimuth of the pictures is the origin's rotation plus half a turn: a rotation of 30 degrees
// gives 210.
void Panorama::LoadStreetView() {
  _log->LogInfo("FSM ACTION Load street view.");
  _streetViewInstance = Instantiate(BuildPanorama, "StreetView");
  AddToRoot(*_streetViewInstance);
  // Direction of the pictures' front side, in degrees from north. This side is at -z of the world.
  const double pictureAzimuth = TheUser().GetOriginRotation() + 180;
  // Taken before the scene moves, so that objects with an absolute height already follow the
  // ground during the move.
  _heightCouplingToken = SingletonOf<SceneReferenceFrame>().CoupleEllipsoidToScene();
  // Must be read before SetUserLocation() changes it. DestroyStreetView() needs the old location
  // for the way back.
  _sceneLocation = TheUser().GetUserLocation();
  SetUserLocation({_streetViewLocation.Latitude, _streetViewLocation.Longitude});
  _phonePositionAtOpening = SingletonOf<TrackingWatch>().PositionWithoutJumps();
  _fixedLocation->SetFixedLocationState(true);
  // The handle is kept so that DestroyStreetView() can stop the loading if the user leaves early.
  _pictureLoadingRoutine =
      StartRoutine(ShowPictures(_streetViewInstance->Get<plom::Renderer>()->SharedMaterial(), pictureAzimuth));
}

// Takes the material by value, because the routine continues after LoadStreetView() has returned
// and needs its own reference.
Routine Panorama::ShowPictures(MaterialPtr material, double pictureAzimuth) const {
  constexpr int CUBE_FACE_PIXELS = 640;
  const CubemapStreetViewVisualizer visualizer(
      std::make_shared<GoogleStreetViewProvider>(AppSettings::Instance().GoogleApiKey, SessionProperties()), material,
      CUBE_FACE_PIXELS);
  const Task<> pictureTask(visualizer.CreateStreetViewVisualization(
      _streetViewLocation, pictureAzimuth, ShowLoaderUntilReleased(&SingletonOf<ILoaderController>())));
  co_yield pictureTask.Run();
  // A failure leads to a log entry and a warning. No event is triggered, so the street view stays
  // open until the user closes it.
  if (!pictureTask.IsFaulted()) co_return;
  _log->LogException(pictureTask.Exception());
  NotifyUser(NotificationType::Warning, "SystemMessages/did_not_work");
}

void Panorama::SetUserLocation(const GeoCoordinate& newLocation) {
  if (!SingletonOf<Calibrations>().IsFirstCalibrationWasDone()) SingletonOf<Adjustment>().ShowCompass();
  // A clear scene has nothing that could be moved, so it is loaded around the new location.
  if (TheScene().IsClearScene())
    SingletonOf<SceneLoading>().ReloadSceneInLocation(newLocation, TheUser().GetUserRotation());
  else
    SingletonOf<SceneLoading>().UpdateUserLocation(newLocation);
}

// Returns the location where the user opened the street view, plus the path that the user has walked since.
GeoCoordinate Panorama::ActualUserLocation() const {
  // Undoes the scene root's rotation, so that x counts as east and z as north. With a rotation of
  // 0, a walk of 3 along x and 4 along z gives a place 3 m east and 4 m north of the old location.
  const Vector3 movementSinceOpening = FromEuler({0, -TheScene().GetSceneRootRotation(), 0}) *
                                       (SingletonOf<TrackingWatch>().PositionWithoutJumps() - _phonePositionAtOpening);
  const Geodetic userLocation = GpsUtils::EnuToGeodetic({movementSinceOpening.x, movementSinceOpening.z, 0},
                                                        _sceneLocation.Latitude, _sceneLocation.Longitude, 0);
  // Keeps the altitude from the opening. DestroyStreetView() handles walking up or down by
  // comparing ground heights.
  return {userLocation.Latitude, userLocation.Longitude, _sceneLocation.Altitude};
}

void Panorama::DestroyStreetView() {
  _log->LogInfo("FSM ACTION Destroy street view.");
  // Comes first, because the routine works with the material of the object that is destroyed at
  // the end.
  _pictureLoadingRoutine.Stop();
  _fixedLocation->SetFixedLocationState(false);
  if (SingletonOf<Calibrations>().IsFirstCalibrationWasDone()) {
    const GeoCoordinate userLocation = ActualUserLocation();
    // Gives the ground's height in the world: a point at height 5 that is 2 above the terrain
    // gives 3. If the ground is at 3 where the user is now and at 1 where the user started,
    // LiftSceneRoot() gets 2.
    const auto groundHeightAt = [](const GeoCoordinate& coordinate) {
      const Vector3 point = TheScene().GeoCoordinateToWorld(coordinate);
      return point.y - TheScene().HeightAboveTerrain(point);
    };
    // Corrects the scene's height if the user has walked up or down while the street view was open.
    TheScene().LiftSceneRoot(groundHeightAt(userLocation) - groundHeightAt(_sceneLocation));
    SetUserLocation(userLocation);
  } else {
    // Without a calibration there is no earlier placement to return to, so the scene is emptied
    // and the origin goes back to the old location.
    SingletonOf<SceneLoading>().CleanScene();
    TheUser().UpdateOriginLocation(_sceneLocation);
  }
  // Released only after the scene has moved, so that the heights follow the ground on the way back
  // too.
  _heightCouplingToken = nullptr;
  Destroy(_streetViewInstance);
}

void Panorama::OpenStreetViewHUD() {
  if (_streetViewHUD) return;  // closing an info card opens the HUD, and may be requested twice
  _log->LogInfo("FSM ACTION Open street view HUD.");
  _streetViewHUD = &OpenScreen<StreetViewHUDController>(BuildStreetViewHUD, "StreetViewHUD");
  TriggerEventWhen(_streetViewHUD->CloseRequested, MainSceneEvent::CloseStreetViewRequested);
  TriggerEventWhen(_streetViewHUD->LayersRequested, MainSceneEvent::SceneLayersMenuRequested);
}

void Panorama::CloseStreetViewHUD() {
  _log->LogInfo("FSM ACTION Close street view HUD.");
  CloseScreen(_streetViewHUD);
}

// Opens the slider for the camera's height. It starts at 2.5 m, because the pictures were taken from a car's roof.
void Panorama::CreateStreetViewAdjustmentController() {
  constexpr float CAMERA_HEIGHT_CENTIMETRES = 250;
  _previousUserHeight = TheUser().GetUserHeight();
  const float cameraHeightMetres = _previousUserHeight + TheScene().GetVerticalDrift(_previousUserHeight);
  auto& adjustmentPart = SingletonOf<Adjustment>();
  // Adjustment expects a change in centimetres, not a height. With a user height of 1.6 m and a
  // drift of 0.1 m, the camera is at 170 cm, so the change is 80.
  adjustmentPart.HeightAdjustmentDone(CAMERA_HEIGHT_CENTIMETRES - cameraHeightMetres * 100);
  _streetViewAdjustment =
      &OpenScreen<StreetViewHeightAdjustmentController>(BuildStreetViewHeightAdjustment, "StreetViewHeightAdjustment");
  _streetViewAdjustment->Initialize(CAMERA_HEIGHT_CENTIMETRES, Main().CurrentOptions().MeasurementSystem);
  _streetViewAdjustment->OnHeightAdjustmentDone.AddListener(&adjustmentPart, &Adjustment::HeightAdjustmentDone);
}

void Panorama::CloseStreetViewAdjustmentScreen() {
  _log->LogInfo("FSM ACTION Close street view adjustment screen.");
  // Passes the change back to the saved height: from 2.5 m to 1.6 m, this is -90 cm.
  SingletonOf<Adjustment>().HeightAdjustmentDone((_previousUserHeight - TheUser().GetUserHeight()) * 100);
  CloseScreen(_streetViewAdjustment);
}

void Panorama::ShowAdjusmentStreetView() { _streetViewAdjustment->Object().SetActive(true); }

// Keeps the screen and the adjusted height. Call it only while the adjustment screen is open.
void Panorama::HideAdjusmentStreetView() { _streetViewAdjustment->Object().SetActive(false); }

}  // namespace plom

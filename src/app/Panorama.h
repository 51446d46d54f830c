// The street view: pictures of a street in all directions, which the user opens on the map. While it is open, the
// pictures replace the camera image, and the scene is moved to the street's location.
#pragma once

#include "FixedLocationControl.h"
#include "GeoCoordinate.h"
#include "MainScenePart.h"
#include "Material.h"
#include "SceneObject.h"

namespace plom {

class Panorama : public MainScenePart {
 public:
  void OnCreated() override;

  void GoTo(const GeoCoordinate& location);  // opens the street view at this location

  void LoadStreetView();
  void DestroyStreetView();
  void OpenStreetViewHUD();
  void CloseStreetViewHUD();
  // These functions open, close, show and hide the slider for the camera's height.
  void CreateStreetViewAdjustmentController();
  void CloseStreetViewAdjustmentScreen();
  void ShowAdjusmentStreetView();
  void HideAdjusmentStreetView();

  GeoCoordinate ActualUserLocation() const;  // the user's real location while the street view is open

 private:
  void SetUserLocation(const GeoCoordinate& newLocation);  // moves the scene, or loads it if necessary
  Routine ShowPictures(MaterialPtr material, double pictureAzimuth) const;

  Ref<FixedLocationControl> _fixedLocation;
  Ref<SceneObject> _streetViewInstance;
  Ref<class StreetViewHUDController> _streetViewHUD;
  Ref<class StreetViewHeightAdjustmentController> _streetViewAdjustment;
  RoutineHandle _pictureLoadingRoutine;
  GeoCoordinate _streetViewLocation;
  GeoCoordinate _sceneLocation;                // the user's location when the street view was opened
  Vector3 _phonePositionAtOpening{0};          // TrackingWatch::PositionWithoutJumps() when the street view was opened
  float _previousUserHeight = 0;               // metres; restored when the street view is closed
  std::shared_ptr<void> _heightCouplingToken;  // if not null, objects with an absolute height follow the ground
};

}  // namespace plom

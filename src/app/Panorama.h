// The street-level panorama into which the map leads: the scene stands around the chosen place while pictures of it
// take the place of the camera's.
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

  void GoTo(const GeoCoordinate& place);

  void LoadStreetView();
  void DestroyStreetView();
  void OpenStreetViewHUD();
  void CloseStreetViewHUD();
  void CreateStreetViewAdjustmentController();
  void CloseStreetViewAdjustmentScreen();
  void ShowAdjusmentStreetView();
  void HideAdjusmentStreetView();

  GeoCoordinate ActualUserLocation() const;  // where the user truly is, while a panorama is open

 private:
  void SetUserLocation(const GeoCoordinate& newLocation);
  Routine ShowPictures(MaterialPtr material, double azimuth) const;

  Ref<FixedLocationControl> _fixedLocation;
  Ref<SceneObject> _streetViewInstance;
  Ref<class StreetViewHUDController> _streetViewHUD;
  Ref<class StreetViewHeightAdjustmentController> _streetViewAdjustment;
  RoutineHandle _showingPictures;
  GeoCoordinate _streetViewLocation, _sceneLocation;  // the panorama's, and the user's before it opened
  Vector3 _walkedToBefore{0};                         // as it opened
  float _previousUserHeight = 0;                      // metres
  std::shared_ptr<void> _together;                    // ground and what has an absolute height, while he is elsewhere
};

}  // namespace plom

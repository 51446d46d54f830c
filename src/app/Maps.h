// The map's screen, and the street-level panorama into which it leads.
#pragma once

#include "FixedLocationControl.h"
#include "GeoCoordinate.h"
#include "MainScenePart.h"
#include "Material.h"
#include "SceneObject.h"

namespace plom {

class Maps : public MainScenePart {
 public:
  // Made once, then shown and hidden.
  void LoadMap();
  void DestroyMap();
  void ShowMapToolbar();
  void HideMapToolbar();
  void StartMapAdjustCalibration();
  void RemovePlacemark(const Guid& dataSourceId, const std::string& placemarkId);  // it was deleted

  // The scene stands around the chosen place while pictures of it take the place of the camera's.
  void LoadStreetView();
  void DestroyStreetView();
  void OpenStreetViewHUD();
  void CloseStreetViewHUD();
  void CreateStreetViewAdjustmentController();
  void CloseStreetViewAdjustmentScreen();
  void ShowAdjusmentStreetView();
  void HideAdjusmentStreetView();

  void OnCreated() override;

 private:
  void CreateMap();
  void ListenToMap();
  void ListenToOptions();
  bool SetProviders();  // true where they are others than before
  void ReloadWithProviders();
  void UserPositionChanged(const GeoCoordinate& newUserPosition, float newRotation);
  void SetUserLocation(const GeoCoordinate& newLocation);
  GeoCoordinate PlaceInTheStreet() const;
  Routine ShowPictures(MaterialPtr material, double azimuth) const;

  Ref<class MapManager> _mapManager;
  Ref<plom::FixedLocationControl> FixedLocationControl;
  Ref<SceneObject> _streetViewInstance;
  Ref<class StreetViewHUDController> _streetViewHUD;
  Ref<class StreetViewHeightAdjustmentController> _streetViewAdjustment;
  RoutineHandle _showingPictures;
  GeoCoordinate _streetViewLocation, _sceneLocation;  // the panorama's, and the user's before it opened
  Vector3 _cameraBefore{0};                           // as it opened
  float _previousUserHeight = 0;                      // metres
};

}  // namespace plom

// Opens the map and handles its requests.
#pragma once

#include "GeoCoordinate.h"
#include "Guid.h"
#include "MainScenePart.h"

namespace plom {

class Maps : public MainScenePart {
 public:
  void LoadMap();     // creates the map at the first call. Later shows it, and reloads it if its provider has changed
  void DestroyMap();  // only hides the map
  void ShowMapToolbar();
  void HideMapToolbar();
  void StartMapAdjustCalibration();  // lets the user correct the scene by moving and turning the map
  void RemovePlacemark(const Guid& dataSourceId, const std::string& placemarkId);  // removes it from the map

 private:
  void CreateMap();
  void ListenToMap();
  void ListenToOptions();
  bool UpdateMapProviders();  // applies the user's options. Returns true if a provider has changed
  void ReloadMapIfNeeded();
  void UserPositionChanged(const GeoCoordinate& newUserPosition, float newRotation);

  Ref<class MapManager> _mapManager;
};

}  // namespace plom

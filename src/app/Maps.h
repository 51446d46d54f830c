// The map's screen.
#pragma once

#include "GeoCoordinate.h"
#include "Guid.h"
#include "MainScenePart.h"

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

 private:
  void CreateMap();
  void ListenToMap();
  void ListenToOptions();
  bool SetProviders();  // true where they are others than before
  void ReloadWithProviders();
  void UserPositionChanged(const GeoCoordinate& newUserPosition, float newRotation);

  Ref<class MapManager> _mapManager;
};

}  // namespace plom

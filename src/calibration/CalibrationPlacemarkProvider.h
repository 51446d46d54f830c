// Draws on the calibration's map what the organisation has marked for calibrations, so that the user knows his site.
#pragma once

#include "IMapPlacemarksProvider.h"
#include "LogManager.h"
#include "MapPlacemarks.h"

namespace plom {

class CalibrationPlacemarkProvider : public Component, public IMapPlacemarksProvider {
 public:
  CalibrationPlacemarkProvider();

  Ref<SceneObject> PointPlacemarkContainer, LinePlacemarksContainer;
  Ref<SceneObject> ScalingTransform;     // of the map
  MapPositionPtr MapPositionController;  // of the map now drawn; before any tile asks

  Routine CreatePlacemarks(TileId tileId, SceneLayersOptions sceneLayersOptions) override;
  void RemovePlacemarks(const TileId& tileId) override;
  void RemovePlacemark(const Guid& dataSourceId, const std::string& placemarkId) override;  // std::logic_error

 private:
  using Objects = std::vector<Ref<SceneObject>>;

  void AddPlacemark(const PlacemarkBaseDataViewModel& placemark, const TileId& tile, Objects& drawn);
  SceneObject& AddLine(const PlacemarkBaseDataViewModel& placemark, const TileId& tile);

  const LogPtr _log;
  std::unordered_map<TileId, Objects> _placemarks;
  MapSymbols _symbols;
};

}  // namespace plom

// Draws placemarks on the calibration map, so that the user recognises the site. Draws only the types of objects that
// the organisation has selected for this map.
#pragma once

#include "IMapPlacemarksProvider.h"
#include "LogManager.h"
#include "MapPlacemarks.h"

namespace plom {

class CalibrationPlacemarkProvider : public Component, public IMapPlacemarksProvider {
 public:
  CalibrationPlacemarkProvider();

  Ref<SceneObject> PointPlacemarkContainer, LinePlacemarksContainer;
  Ref<SceneObject> ScalingTransform;     // the map's object that is scaled by zooming
  MapPositionPtr MapPositionController;  // converts locations to points on the map. Set it before CreatePlacemarks()

  Routine CreatePlacemarks(TileId tileId, SceneLayersOptions sceneLayersOptions) override;
  void RemovePlacemarks(const TileId& tileId) override;
  // Not supported: throws std::logic_error.
  void RemovePlacemark(const Guid& dataSourceId, const std::string& placemarkId) override;

 private:
  using Objects = std::vector<Ref<SceneObject>>;

  void AddPlacemark(const PlacemarkBaseDataViewModel& placemark, const TileId& tile, Objects& drawnObjects);
  SceneObject& AddLinePlacemark(const PlacemarkBaseDataViewModel& placemark, const TileId& tile);

  const LogPtr _log;
  std::unordered_map<TileId, Objects> _placemarks;
  MapSymbols _mapSymbols;
};

}  // namespace plom

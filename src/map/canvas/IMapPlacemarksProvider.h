// Draws an organisation's placemarks on a map, tile by tile.
#pragma once

#include <string>

#include "Guid.h"
#include "ISceneLayersManager.h"
#include "Routine.h"
#include "TileId.h"

namespace plom {

class IMapPlacemarksProvider {
 public:
  virtual ~IMapPlacemarksProvider() = default;
  // Once for each tile that appears; the tile stops it when it goes.
  virtual Routine CreatePlacemarks(TileId tileId, SceneLayersOptions sceneLayersOptions) = 0;
  virtual void RemovePlacemarks(const TileId& tileId) = 0;
  // Hidden ones stay as they are. Who draws at one zoom level alone has nothing to hide.
  virtual void ShowPlacemarks(const TileId& /*tileId*/, bool /*isShown*/) {}
  virtual void RemovePlacemark(const Guid& dataSourceId, const std::string& placemarkId) = 0;
};

}  // namespace plom

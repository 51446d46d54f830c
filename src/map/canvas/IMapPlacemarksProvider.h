// Draws an organisation's placemarks on a map, tile by tile.
#pragma once

#include <string>

#include "Guid.h"
#include "ISceneLayersManager.h"
#include "Routine.h"
#include "TileSearches.h"

namespace plom {

// When the user opens a map again, its data is reloaded if it is older than this.
inline constexpr double RELOAD_INTERVAL_SECONDS = 30;

class IMapPlacemarksProvider {
 public:
  virtual ~IMapPlacemarksProvider() = default;
  TileSearches Searches;

  // Loads and draws the placemarks of a tile. It is called when the tile appears, and again after a failure or when the
  // tile is out of date. The tile may stop this routine at any time, for example when it leaves the view.
  virtual Routine CreatePlacemarks(TileId tileId, SceneLayersOptions sceneLayersOptions) = 0;
  // True if placemarks of the tile are missing or outdated. Outdated placemarks stay visible until they are reloaded.
  virtual bool IsTileOutOfDate(const TileId& /*tileId*/) const { return false; }
  // True if the tile may lack placemarks of these layers, because they are still loading or a data source was
  // unavailable.
  virtual bool MayTileLackPlacemarks(const TileId& /*tileId*/, const std::vector<Guid>& /*layers*/) const {
    return false;
  }
  virtual void RemovePlacemarks(const TileId& tileId) = 0;
  // Shows or hides the tile's placemarks without destroying them. Not needed by maps that draw placemarks at only one
  // zoom level.
  virtual void SetPlacemarksVisible(const TileId& /*tileId*/, bool /*isShown*/) {}
  virtual void RemovePlacemark(const Guid& dataSourceId, const std::string& placemarkId) = 0;
};

}  // namespace plom

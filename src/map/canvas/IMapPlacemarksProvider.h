// Draws an organisation's placemarks on a map, tile by tile.
#pragma once

#include <string>

#include "Guid.h"
#include "ISceneLayersManager.h"
#include "Routine.h"
#include "TileSearches.h"

namespace plom {

// What was asked for no longer ago still serves when a map is opened again.
inline constexpr double FRESH_SECONDS = 30;

class IMapPlacemarksProvider {
 public:
  virtual ~IMapPlacemarksProvider() = default;
  TileSearches Searches;

  // For each tile that appears, and again when it has failed or is out of date; the tile stops it when it goes.
  virtual Routine CreatePlacemarks(TileId tileId, SceneLayersOptions sceneLayersOptions) = 0;
  // Whether a tile lacks something by now, or has it from too long ago. Meanwhile it shows what it has.
  virtual bool IsOutOfDate(const TileId& /*tileId*/) const { return false; }
  // Whether something of these layers may be missing there: it has not come yet, or some of their sources were away.
  virtual bool MayBeIncomplete(const TileId& /*tileId*/, const std::vector<Guid>& /*layers*/) const { return false; }
  virtual void RemovePlacemarks(const TileId& tileId) = 0;
  // Hidden ones stay as they are. Who draws at one zoom level alone has nothing to hide.
  virtual void ShowPlacemarks(const TileId& /*tileId*/, bool /*isShown*/) {}
  virtual void RemovePlacemark(const Guid& dataSourceId, const std::string& placemarkId) = 0;
};

}  // namespace plom

// Searches for the placemarks of map tiles, a few tiles at a time.
#pragma once

#include <unordered_set>

#include "BoxSearch.h"
#include "TileId.h"

namespace plom {

struct TileSearchResult {
  PlacemarksSearchResultPtr FoundPlacemarks;
  // The exception if a part of the tile could not be loaded, otherwise null. A retry may succeed.
  std::exception_ptr Failure;
};

class TileSearches {
 public:
  bool IsBusy() const;  // true if no further search may start now
  bool IsSearchInProgress(const TileId& tile) const { return _tilesBeingSearched->contains(tile); }
  // Searches for the tile's placemarks. Shows messages about the search to the user, unless isQuiet is true.
  RoutineOf<TileSearchResult> Find(TileId tile, BoxSearch search, PlacemarkSearchInBboxRequest request,
                                   bool isQuiet = false) const;

 private:
  using Tiles = std::unordered_set<TileId>;
  // The tiles for which a search is running. Searches share this set, because they may outlive this object.
  const std::shared_ptr<Tiles> _tilesBeingSearched = std::make_shared<Tiles>();
};

}  // namespace plom

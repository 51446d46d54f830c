// Searches for the placemarks of map tiles, a few tiles at a time.
#pragma once

#include <unordered_set>

#include "BoxSearch.h"
#include "TileId.h"

namespace plom {

struct TileAnswer {
  PlacemarksSearchResultPtr Found;
  // Set if a part of the tile could not be loaded. A retry may succeed.
  std::exception_ptr Failure;
};

class TileSearches {
 public:
  bool IsBusy() const;  // the maximum count of searches is running
  bool IsInProgress(const TileId& tile) const { return _runningSearches->contains(tile); }
  // Shows messages about the search to the user, unless isQuiet is true.
  RoutineOf<TileAnswer> Find(TileId tile, BoxSearch search, PlacemarkSearchInBboxRequest box,
                             bool isQuiet = false) const;

 private:
  using Tiles = std::unordered_set<TileId>;
  // Shared with the running searches, which may outlive this object.
  const std::shared_ptr<Tiles> _runningSearches = std::make_shared<Tiles>();
};

}  // namespace plom

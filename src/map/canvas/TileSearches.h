// Searches for what lies in a map's tiles: a few at a time, however many are in sight.
#pragma once

#include <unordered_set>

#include "BoxSearch.h"
#include "TileId.h"

namespace plom {

struct TileAnswer {
  PlacemarksSearchResultPtr Found;
  std::exception_ptr Failure;  // of a part, which may come another time; or none
};

class TileSearches {
 public:
  bool IsBusy() const;  // another tile has to wait
  bool IsInProgress(const TileId& tile) const { return _underWay->contains(tile); }
  // The user is told of it, unless it is quiet.
  RoutineOf<TileAnswer> Find(TileId tile, BoxSearch search, PlacemarkSearchInBboxRequest box,
                             bool isQuiet = false) const;

 private:
  using Tiles = std::unordered_set<TileId>;
  const std::shared_ptr<Tiles> _underWay = std::make_shared<Tiles>();  // which may outlive this
};

}  // namespace plom

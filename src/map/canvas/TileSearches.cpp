/*
 * Runs a tile's box search as a task, keeps the tile in a shared set meanwhile, and yields the
 * found placemarks with the failure of a part, or throws if the GIS is unavailable.
 */
#include "TileSearches.h"

#include "PlacemarksRequestNotificationsDecorator.h"

namespace plom {
namespace {

constexpr std::size_t MAX_RUNNING_SEARCHES = 4;

}  // namespace

bool TileSearches::IsBusy() const { return _tilesBeingSearched->size() >= MAX_RUNNING_SEARCHES; }

RoutineOf<TileSearchResult> TileSearches::Find(TileId tile, BoxSearch search, PlacemarkSearchInBboxRequest request,
                                               bool isQuiet) const {
  const auto tilesBeingSearched = _tilesBeingSearched;
  // Find() does not check the limit itself, so code that must respect it asks IsBusy() first.
  tilesBeingSearched->insert(tile);
  // Removes the tile from the running searches when this routine ends or is stopped.
  const std::shared_ptr<void> removeTileAtEnd(nullptr, [&](void*) { tilesBeingSearched->erase(tile); });
  auto searchRoutine = search.Find(std::move(request));
  const auto searchTask = AsTask(isQuiet ? std::move(searchRoutine) : SearchAndNotifyUser(std::move(searchRoutine)));
  co_yield searchTask.Run();
  // Failure() is read after the search has run, when its outcome is known.
  const TileSearchResult tileSearchResult{searchTask.Result(), search.Failure()};
  ThrowIfGisUnavailable(*tileSearchResult.FoundPlacemarks);
  co_yield tileSearchResult;
}

}  // namespace plom

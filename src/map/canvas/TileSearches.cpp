#include "TileSearches.h"

#include "PlacemarksRequestNotificationsDecorator.h"

namespace plom {
namespace {

constexpr std::size_t MAX_RUNNING_SEARCHES = 4;

}  // namespace

bool TileSearches::IsBusy() const { return _runningSearches->size() >= MAX_RUNNING_SEARCHES; }

RoutineOf<TileSearchResult> TileSearches::Find(TileId tile, BoxSearch search, PlacemarkSearchInBboxRequest request,
                                               bool isQuiet) const {
  const auto runningSearches = _runningSearches;
  runningSearches->insert(tile);
  // Removes the tile from the running searches when this routine ends or is stopped.
  const std::shared_ptr<void> removeTileAtEnd(nullptr, [&](void*) { runningSearches->erase(tile); });
  auto searchRoutine = search.Find(std::move(request));
  const auto searchTask = AsTask(isQuiet ? std::move(searchRoutine) : SearchWithMessages(std::move(searchRoutine)));
  co_yield searchTask.Run();
  const TileSearchResult tileResult{searchTask.Result(), search.Failure()};
  ThrowIfGisUnavailable(*tileResult.Found);
  co_yield tileResult;
}

}  // namespace plom

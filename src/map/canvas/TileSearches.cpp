#include "TileSearches.h"

#include "PlacemarksRequestNotificationsDecorator.h"

namespace plom {
namespace {

constexpr std::size_t MAX_SEARCHES = 4;

}  // namespace

bool TileSearches::IsBusy() const { return _runningSearches->size() >= MAX_SEARCHES; }

RoutineOf<TileAnswer> TileSearches::Find(TileId tile, BoxSearch search, PlacemarkSearchInBboxRequest box,
                                         bool isQuiet) const {
  const auto runningSearches = _runningSearches;
  runningSearches->insert(tile);
  // Removes the tile from the running searches when this routine ends or is stopped.
  const std::shared_ptr<void> removeAtEnd(nullptr, [&](void*) { runningSearches->erase(tile); });
  auto finding = search.Find(std::move(box));
  const auto searching = AsTask(isQuiet ? std::move(finding) : SearchWithMessages(std::move(finding)));
  co_yield searching.Run();
  const TileAnswer answer{searching.Result(), search.Failure()};
  ThrowIfGisUnavailable(*answer.Found);
  co_yield answer;
}

}  // namespace plom

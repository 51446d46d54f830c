#include "TileSearches.h"

#include "PlacemarksRequestNotificationsDecorator.h"

namespace plom {
namespace {

constexpr std::size_t MOST_AT_A_TIME = 4;

}  // namespace

bool TileSearches::IsBusy() const { return _underWay->size() >= MOST_AT_A_TIME; }

RoutineOf<TileAnswer> TileSearches::Find(TileId tile, BoxSearch search, PlacemarkSearchInBboxRequest box,
                                         bool isQuiet) const {
  const auto underWay = _underWay;
  underWay->insert(tile);
  const std::shared_ptr<void> end(nullptr, [&](void*) { underWay->erase(tile); });  // also when this is stopped
  auto finding = search.Find(std::move(box));
  const auto searching = AsTask(isQuiet ? std::move(finding) : SearchWithMessages(std::move(finding)));
  co_yield searching.Run();
  const TileAnswer answer{searching.Result(), search.Failure()};
  ThrowIfGisUnavailable(*answer.Found);
  co_yield answer;
}

}  // namespace plom

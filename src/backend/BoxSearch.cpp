#include "BoxSearch.h"

#include <array>
#include <ranges>
#include <unordered_set>

#include "HttpExchange.h"
#include "Task.h"

namespace plom {
namespace {

constexpr int MOST_QUARTERED = 5;  // the whole, and each of its quarters

bool IsAsLongAsItMayBe(const PlacemarksSearchResult& answer, const PlacemarkSearchInBboxRequest& box) {
  const auto& records = answer.PlacemarkBaseDataList;
  const auto count = std::max(records.size() + records.SkippedIds.size(), static_cast<std::size_t>(answer.Count));
  return box.Count > 0 && count >= static_cast<std::size_t>(box.Count);
}

std::array<PlacemarkSearchInBboxRequest, 4> QuartersOf(const PlacemarkSearchInBboxRequest& box) {
  const double latitude = (box.MinLatitude + box.MaxLatitude) / 2;
  const double longitude = (box.MinLongitude + box.MaxLongitude) / 2;
  std::array<PlacemarkSearchInBboxRequest, 4> quarters{box, box, box, box};
  for (const std::size_t north : {0u, 1u})
    for (const std::size_t east : {0u, 1u}) {
      PlacemarkSearchInBboxRequest& quarter = quarters[2 * north + east];
      (north ? quarter.MinLatitude : quarter.MaxLatitude) = latitude;
      (east ? quarter.MinLongitude : quarter.MaxLongitude) = longitude;
    }
  return quarters;
}

// What lies in several quarters comes with each of them, and the first one counts. On any thread.
PlacemarksSearchResultPtr Join(const std::vector<PlacemarksSearchResultPtr>& answers, bool isWhole) {
  const auto all = std::make_shared<PlacemarksSearchResult>();
  all->ReturnedPlacemarkSize = answers.front()->ReturnedPlacemarkSize;
  std::unordered_set<std::string> records, skippedIds, symbols;
  for (const PlacemarksSearchResultPtr& answer : answers) {
    isWhole &= answer->Status == PlacemarksSearchStatus::Success;
    for (const PlacemarkPtr& record : answer->PlacemarkBaseDataList)
      if (records.insert(record->UniqueId()).second) all->PlacemarkBaseDataList.push_back(record);
    for (const std::string& id : answer->PlacemarkBaseDataList.SkippedIds)
      if (skippedIds.insert(id).second) all->PlacemarkBaseDataList.SkippedIds.push_back(id);
    for (const auto& symbol : answer->Symbols)
      if (symbols.insert(symbol.first).second) all->Symbols.push_back(symbol);
  }
  all->Count = static_cast<std::int32_t>(all->PlacemarkBaseDataList.size());
  if (!isWhole) all->Status = PlacemarksSearchStatus::PartialSuccess;
  return all;
}

}  // namespace

RoutineOf<BoxSearch::Answer> BoxSearch::Find(PlacemarkSearchInBboxRequest box) {
  _failure = nullptr;
  const auto asking = AsTask(_ask(box));
  co_yield asking.Run();
  const Answer first = asking.Result();
  if (!IsAsLongAsItMayBe(*first, box)) {
    co_yield first;
    co_return;
  }
  if (_hear) _hear(first);
  _parts = {{box, first}};
  int crowded = 0;
  for (std::size_t i = 0; i < _parts.size(); ++i) {
    if (!IsAsLongAsItMayBe(*_parts[i].Found, _parts[i].Box) || ++crowded > MOST_QUARTERED) continue;
    const Routine asking = AskForQuarters(i);
    co_yield asking;
  }
  std::vector<Answer> latestFirst;
  bool isWhole = true;
  for (const Part& part : _parts | std::views::reverse) {
    if (!part.Found) continue;
    isWhole &= !IsAsLongAsItMayBe(*part.Found, part.Box);
    latestFirst.push_back(part.Found);
  }
  const auto joining = RunJob([latestFirst, isWhole] { return Join(latestFirst, isWhole); });
  co_yield Operation(joining);
  co_yield Answer(joining->Result());
}

Routine BoxSearch::AskForQuarters(std::size_t part) {
  const auto quarters = QuartersOf(_parts[part].Box);
  std::size_t missing = quarters.size();
  for (const PlacemarkSearchInBboxRequest& quarter : quarters) {
    if (IsConnectionLost(_failure)) break;  // the others would be waited for in vain
    const auto asking = AsTask(_ask(quarter));
    co_yield asking.Run();
    if (asking.IsFaulted()) {
      _failure = asking.Exception();
      continue;
    }
    _parts.push_back({quarter, asking.Result()});
    if (_hear) _hear(_parts.back().Found);
    --missing;
  }
  if (missing == 0) _parts[part].Found = nullptr;
}

}  // namespace plom

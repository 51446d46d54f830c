#include "BoxSearch.h"

#include <array>
#include <ranges>
#include <unordered_set>

#include "HttpExchange.h"
#include "Task.h"

namespace plom {
namespace {

constexpr int MAX_DIVIDED_BOXES = 5;  // enough for the whole box and each of its quarters

bool MayLackRecords(const PlacemarksSearchResult& response, const PlacemarkSearchInBboxRequest& box) {
  const auto& records = response.PlacemarkBaseDataList;
  const auto count = std::max(records.size() + records.SkippedIds.size(), static_cast<std::size_t>(response.Count));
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

// Merges the responses. A record that several of them have is taken from the first one. May run on any thread.
PlacemarksSearchResultPtr Merge(const std::vector<PlacemarksSearchResultPtr>& responses, bool isComplete) {
  const auto merged = std::make_shared<PlacemarksSearchResult>();
  merged->ReturnedPlacemarkSize = responses.front()->ReturnedPlacemarkSize;
  std::unordered_set<std::string> records, skippedIds, symbols;
  for (const PlacemarksSearchResultPtr& response : responses) {
    isComplete &= response->Status == PlacemarksSearchStatus::Success;
    for (const PlacemarkPtr& record : response->PlacemarkBaseDataList)
      if (records.insert(record->UniqueId()).second) merged->PlacemarkBaseDataList.push_back(record);
    for (const std::string& id : response->PlacemarkBaseDataList.SkippedIds)
      if (skippedIds.insert(id).second) merged->PlacemarkBaseDataList.SkippedIds.push_back(id);
    for (const auto& symbol : response->Symbols)
      if (symbols.insert(symbol.first).second) merged->Symbols.push_back(symbol);
  }
  merged->Count = static_cast<std::int32_t>(merged->PlacemarkBaseDataList.size());
  if (!isComplete) merged->Status = PlacemarksSearchStatus::PartialSuccess;
  return merged;
}

}  // namespace

RoutineOf<BoxSearch::Response> BoxSearch::Find(PlacemarkSearchInBboxRequest box) {
  _failure = nullptr;
  const auto searching = AsTask(_sendRequest(box));
  co_yield searching.Run();
  const Response firstResponse = searching.Result();
  if (!MayLackRecords(*firstResponse, box)) {
    co_yield firstResponse;
    co_return;
  }
  if (_onResponse) _onResponse(firstResponse);
  _searchedBoxes = {{box, firstResponse}};
  int dividedCount = 0;
  for (std::size_t i = 0; i < _searchedBoxes.size(); ++i) {
    if (!MayLackRecords(*_searchedBoxes[i].Found, _searchedBoxes[i].Box) || ++dividedCount > MAX_DIVIDED_BOXES)
      continue;
    const Routine searching = SearchQuarters(i);
    co_yield searching;
  }
  std::vector<Response> latestFirst;
  bool isComplete = true;
  for (const Part& part : _searchedBoxes | std::views::reverse) {
    if (!part.Found) continue;
    isComplete &= !MayLackRecords(*part.Found, part.Box);
    latestFirst.push_back(part.Found);
  }
  const auto merging = RunJob([latestFirst, isComplete] { return Merge(latestFirst, isComplete); });
  co_yield Operation(merging);
  co_yield Response(merging->Result());
}

Routine BoxSearch::SearchQuarters(std::size_t part) {
  const auto quarters = QuartersOf(_searchedBoxes[part].Box);
  std::size_t missingQuarterCount = quarters.size();
  for (const PlacemarkSearchInBboxRequest& quarter : quarters) {
    if (IsConnectionLost(_failure)) break;  // the other requests would fail, too
    const auto searching = AsTask(_sendRequest(quarter));
    co_yield searching.Run();
    if (searching.IsFaulted()) {
      _failure = searching.Exception();
      continue;
    }
    _searchedBoxes.push_back({quarter, searching.Result()});
    if (_onResponse) _onResponse(_searchedBoxes.back().Found);
    --missingQuarterCount;
  }
  if (missingQuarterCount == 0) _searchedBoxes[part].Found = nullptr;
}

}  // namespace plom

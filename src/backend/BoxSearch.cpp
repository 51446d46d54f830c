/*
 * Searches a box and, where a response reaches the request's limit, searches its quarters as well.
 * Find keeps the boxes in _searchedBoxes, which serves as a queue: SearchQuarters appends the
 * quarters, and the loop in Find reaches them later and may divide them again. At the end, the
 * responses still needed are merged on a job, without duplicates. Both routines share
 * _searchedBoxes and _lastQuarterFailure, so one object can run only one search at a time.
 */
#include "BoxSearch.h"

#include <array>
#include <ranges>
#include <unordered_set>

#include "HttpExchange.h"
#include "Task.h"

namespace plom {
namespace {

constexpr int MAX_DIVIDED_BOXES = 5;  // enough for the whole box and each of its quarters

// A response that reaches the limit may have been cut off. Skipped records count too: with a limit
// of 500, 499 records and 1 skipped one are a full response. A limit of 0 or less means that
// nothing is considered cut off.
bool MayLackRecords(const PlacemarksSearchResult& response, const PlacemarkSearchInBboxRequest& box) {
  const auto& records = response.PlacemarkBaseDataList;
  const auto recordCount =
      std::max(records.size() + records.SkippedIds.size(), static_cast<std::size_t>(response.Count));
  return box.Count > 0 && recordCount >= static_cast<std::size_t>(box.Count);
}

// The order is south-west, south-east, north-west, north-east. For latitudes from 10 to 20, the
// southern quarters cover 10 to 15 and the northern ones 15 to 20. A record on the shared line can
// be found twice; MergeResponses removes the duplicate.
std::array<PlacemarkSearchInBboxRequest, 4> QuartersOf(const PlacemarkSearchInBboxRequest& box) {
  const double middleLatitude = (box.MinLatitude + box.MaxLatitude) / 2;
  const double middleLongitude = (box.MinLongitude + box.MaxLongitude) / 2;
  std::array<PlacemarkSearchInBboxRequest, 4> quarters{box, box, box, box};
  for (const std::size_t isNorth : {0u, 1u})
    for (const std::size_t isEast : {0u, 1u}) {
      PlacemarkSearchInBboxRequest& quarter = quarters[2 * isNorth + isEast];
      (isNorth ? quarter.MinLatitude : quarter.MaxLatitude) = middleLatitude;
      (isEast ? quarter.MinLongitude : quarter.MaxLongitude) = middleLongitude;
    }
  return quarters;
}

// Merges responses that are sorted from the latest to the oldest. If several responses contain the same record, uses
// the record of the latest response. May run on any thread.
PlacemarksSearchResultPtr MergeResponses(const std::vector<PlacemarksSearchResultPtr>& responses, bool hasAllRecords) {
  const auto mergedResult = std::make_shared<PlacemarksSearchResult>();
  mergedResult->ReturnedPlacemarkSize = responses.front()->ReturnedPlacemarkSize;
  std::unordered_set<std::string> recordIds, skippedIds, symbolKeys;
  for (const PlacemarksSearchResultPtr& response : responses) {
    hasAllRecords &= response->Status == PlacemarksSearchStatus::Success;
    for (const PlacemarkPtr& record : response->PlacemarkBaseDataList)
      if (recordIds.insert(record->UniqueId()).second) mergedResult->PlacemarkBaseDataList.push_back(record);
    for (const std::string& skippedId : response->PlacemarkBaseDataList.SkippedIds)
      if (skippedIds.insert(skippedId).second) mergedResult->PlacemarkBaseDataList.SkippedIds.push_back(skippedId);
    for (const auto& symbol : response->Symbols)
      if (symbolKeys.insert(symbol.first).second) mergedResult->Symbols.push_back(symbol);
  }
  mergedResult->Count = static_cast<std::int32_t>(mergedResult->PlacemarkBaseDataList.size());
  if (!hasAllRecords) mergedResult->Status = PlacemarksSearchStatus::PartialSuccess;
  return mergedResult;
}

}  // namespace

RoutineOf<BoxSearch::Response> BoxSearch::Find(PlacemarkSearchInBboxRequest box) {
  _lastQuarterFailure = nullptr;
  const auto searchTask = AsTask(_sendSearchRequest(box));
  co_yield searchTask.Run();
  const Response firstResponse = searchTask.Result();
  if (!MayLackRecords(*firstResponse, box)) {
    co_yield firstResponse;
    co_return;
  }
  if (_onResponse) _onResponse(firstResponse);
  _searchedBoxes = {{box, firstResponse}};
  int dividedBoxCount = 0;
  // Uses an index, because SearchQuarters appends to the vector during the loop, which can
  // invalidate iterators and references.
  for (std::size_t i = 0; i < _searchedBoxes.size(); ++i) {
    // Only full boxes are counted, because || skips the increment for the others. With 5 divided
    // boxes, there are at most 1 + 5 * 4 = 21 requests. Full boxes beyond that stay undivided,
    // which makes the result partial.
    if (!MayLackRecords(*_searchedBoxes[i].SearchResult, _searchedBoxes[i].Box) ||
        ++dividedBoxCount > MAX_DIVIDED_BOXES)
      continue;
    const Routine quarterSearch = SearchQuarters(i);
    co_yield quarterSearch;
  }
  std::vector<Response> responsesLatestFirst;
  bool hasAllRecords = true;
  // Responses were appended as they arrived, so the reverse order puts the latest first, as
  // MergeResponses expects.
  for (const SearchedBox& searchedBox : _searchedBoxes | std::views::reverse) {
    if (!searchedBox.SearchResult) continue;
    hasAllRecords &= !MayLackRecords(*searchedBox.SearchResult, searchedBox.Box);
    responsesLatestFirst.push_back(searchedBox.SearchResult);
  }
  const auto mergeJob =
      RunJob([responsesLatestFirst, hasAllRecords] { return MergeResponses(responsesLatestFirst, hasAllRecords); });
  co_yield Operation(mergeJob);
  co_yield Response(mergeJob->Result());
}

Routine BoxSearch::SearchQuarters(std::size_t boxIndex) {
  const auto quarters = QuartersOf(_searchedBoxes[boxIndex].Box);
  std::size_t unansweredQuarterCount = quarters.size();
  for (const PlacemarkSearchInBboxRequest& quarter : quarters) {
    // The failure outlives this call, so after a lost connection the boxes that Find divides later
    // send no requests either.
    if (IsConnectionLost(_lastQuarterFailure)) break;  // the requests for the other quarters would fail, too
    const auto searchTask = AsTask(_sendSearchRequest(quarter));
    co_yield searchTask.Run();
    if (searchTask.IsFaulted()) {
      _lastQuarterFailure = searchTask.Exception();
      continue;
    }
    _searchedBoxes.push_back({quarter, searchTask.Result()});
    if (_onResponse) _onResponse(_searchedBoxes.back().SearchResult);
    --unansweredQuarterCount;
  }
  // If a quarter is unanswered, the response of the whole box stays, so its records aren't lost.
  // As that box is still full, Find then reports PartialSuccess.
  if (unansweredQuarterCount == 0) _searchedBoxes[boxIndex].SearchResult = nullptr;
}

}  // namespace plom

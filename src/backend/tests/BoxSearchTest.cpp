#include "BoxSearch.h"

#include <gmock/gmock.h>

#include "BackendRig.h"

namespace plom {
namespace {

// A search service with one pipe and the given valves. Returns no more records than the request's Count, and begins
// with the valve that was added last.
struct FakeSearchService {
  std::vector<std::pair<double, double>> ValvePositions;  // latitude and longitude
  // Returns the status of the response for a box, or throws.
  std::function<PlacemarksSearchStatus(const PlacemarkSearchInBboxRequest&)> StatusFor;
  int RequestCount = 0;

  static RoutineOf<PlacemarksSearchResultPtr> RespondToSearch(FakeSearchService* service,
                                                              PlacemarkSearchInBboxRequest box) {
    ++service->RequestCount;
    co_yield NextFrame{};
    const auto response = std::make_shared<PlacemarksSearchResult>();
    response->Status = service->StatusFor ? service->StatusFor(box) : PlacemarksSearchStatus::Success;
    const auto addRecord = [&](const std::string& id) {
      if (++response->Count > box.Count) return --response->Count, void();
      response->PlacemarkBaseDataList.push_back(std::make_shared<PlacemarkBaseDataViewModel>());
      response->PlacemarkBaseDataList.back()->Id = id;
    };
    for (std::size_t i = service->ValvePositions.size(); i-- > 0;) {
      const auto& [latitude, longitude] = service->ValvePositions[i];
      if (latitude >= box.MinLatitude && latitude <= box.MaxLatitude && longitude >= box.MinLongitude &&
          longitude <= box.MaxLongitude)
        addRecord(std::to_string(i));
    }
    addRecord("pipe");
    response->Symbols = {{"valve", "picture"}};
    co_yield PlacemarksSearchResultPtr(response);
  }
};

class BoxSearchTest : public BackendTest {
 protected:
  PlacemarkSearchInBboxRequest BoxRequest{.MaxLatitude = 8, .MaxLongitude = 8, .Count = 10};
  FakeSearchService SearchService;
  BoxSearch Search{[this](const PlacemarkSearchInBboxRequest& box) {
    return FakeSearchService::RespondToSearch(&SearchService, box);
  }};

  void AddValves(int count, double latitude, double longitude, double spacing) {
    for (int i = 0; i < count; ++i)
      SearchService.ValvePositions.emplace_back(latitude + i * spacing, longitude + i * spacing);
  }
};

TEST_F(BoxSearchTest, FindsAllRecordsWithoutDuplicates) {
  struct Case {
    const char* Name;
    int ValveCount;
    double FirstValveDegrees, SpacingDegrees;
    int RequestCount;
    bool FindsAllRecords;
  };
  for (const Case& testCase :
       {Case{"a few valves", 8, 1, 0.5, 1, true},
        Case{"exactly the maximum, so that some may be missing", 9, 1, 0.7, 5, true},
        Case{"a street across the box", 15, 0.2, 0.5, 5, true}, Case{"many in a corner", 16, 0.1, 0.25, 9, true},
        Case{"many in a small area", 16, 0.27, 0.03, 17, true},
        Case{"too many in one place", 30, 0.1, 0.01, 21, false}}) {
    SCOPED_TRACE(testCase.Name);
    SearchService = {};
    AddValves(testCase.ValveCount, testCase.FirstValveDegrees, testCase.FirstValveDegrees, testCase.SpacingDegrees);
    const auto searchResult = ResultOf(Search.Find(BoxRequest));
    EXPECT_EQ(SearchService.RequestCount, testCase.RequestCount);
    EXPECT_EQ(searchResult->Status,
              testCase.FindsAllRecords ? PlacemarksSearchStatus::Success : PlacemarksSearchStatus::PartialSuccess);
    std::set<std::string> ids;
    for (const PlacemarkPtr& record : searchResult->PlacemarkBaseDataList) EXPECT_TRUE(ids.insert(record->Id).second);
    if (testCase.FindsAllRecords)
      EXPECT_EQ(ids.size(), static_cast<std::size_t>(testCase.ValveCount + 1));
    else
      EXPECT_GE(ids.size(), 10u);
    EXPECT_EQ(searchResult->Symbols.size(), 1u);
    EXPECT_FALSE(Search.Failure());
  }
}

TEST_F(BoxSearchTest, KeepsFoundRecordsIfQuarterFails) {
  AddValves(15, 0.2, 0.2, 0.5);
  const auto isNorthEastQuarter = [](const PlacemarkSearchInBboxRequest& box) {
    return box.MinLatitude == 4 && box.MinLongitude == 4;
  };
  for (const bool doesRequestFail : {false, true}) {
    SearchService.StatusFor = [=](const PlacemarkSearchInBboxRequest& box) {
      if (isNorthEastQuarter(box) && doesRequestFail) throw std::runtime_error("no response");
      return isNorthEastQuarter(box) ? PlacemarksSearchStatus::PartialSuccess : PlacemarksSearchStatus::Success;
    };
    const auto searchResult = ResultOf(Search.Find(BoxRequest));
    EXPECT_EQ(searchResult->Status, PlacemarksSearchStatus::PartialSuccess);
    // The response for the whole box has the valves of the failed quarter.
    EXPECT_EQ(searchResult->PlacemarkBaseDataList.size(), 16u);
    EXPECT_EQ(static_cast<bool>(Search.Failure()), doesRequestFail);
  }
  SearchService.StatusFor = [](const auto&) -> PlacemarksSearchStatus { throw std::runtime_error("no response"); };
  EXPECT_EQ(ExceptionMessageOf(Search.Find(BoxRequest)), "no response");
}

}  // namespace
}  // namespace plom

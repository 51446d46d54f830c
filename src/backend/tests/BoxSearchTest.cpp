#include "BoxSearch.h"

#include <gmock/gmock.h>

#include "BackendRig.h"

namespace plom {
namespace {

// A service with one long pipe and many valves that answers with ten records and no more, the latest first.
struct Service {
  std::vector<std::pair<double, double>> Valves;                                      // latitude and longitude
  std::function<PlacemarksSearchStatus(const PlacemarkSearchInBboxRequest&)> Status;  // or throws
  int Questions = 0;

  static RoutineOf<PlacemarksSearchResultPtr> Answer(Service* service, PlacemarkSearchInBboxRequest box) {
    ++service->Questions;
    co_yield NextFrame{};
    const auto answer = std::make_shared<PlacemarksSearchResult>();
    answer->Status = service->Status ? service->Status(box) : PlacemarksSearchStatus::Success;
    const auto add = [&](const std::string& id) {
      if (++answer->Count > box.Count) return --answer->Count, void();
      answer->PlacemarkBaseDataList.push_back(std::make_shared<PlacemarkBaseDataViewModel>());
      answer->PlacemarkBaseDataList.back()->Id = id;
    };
    for (std::size_t i = service->Valves.size(); i-- > 0;) {
      const auto& [latitude, longitude] = service->Valves[i];
      if (latitude >= box.MinLatitude && latitude <= box.MaxLatitude && longitude >= box.MinLongitude &&
          longitude <= box.MaxLongitude)
        add(std::to_string(i));
    }
    add("pipe");
    answer->Symbols = {{"valve", "picture"}};
    co_yield PlacemarksSearchResultPtr(answer);
  }
};

class BoxSearchTest : public BackendTest {
 protected:
  PlacemarkSearchInBboxRequest Box{.MaxLatitude = 8, .MaxLongitude = 8, .Count = 10};
  Service Town;
  BoxSearch Search{[this](const PlacemarkSearchInBboxRequest& box) { return Service::Answer(&Town, box); }};

  void Build(int valves, double latitude, double longitude, double apart) {
    for (int i = 0; i < valves; ++i) Town.Valves.emplace_back(latitude + i * apart, longitude + i * apart);
  }
};

TEST_F(BoxSearchTest, FindsAllThatLiesThereEachOnce) {
  struct Case {
    const char* Name;
    int Valves;
    double From, Apart;
    int Questions;
    bool IsWhole;
  };
  for (const Case& test :
       {Case{"few", 8, 1, 0.5, 1, true},
        Case{"as many as an answer holds, which may be all or not", 9, 1, 0.7, 5, true},
        Case{"a street across the box", 15, 0.2, 0.5, 5, true}, Case{"a crowded corner", 16, 0.1, 0.25, 9, true},
        Case{"a crowded yard", 16, 0.27, 0.03, 17, true}, Case{"one heap", 30, 0.1, 0.01, 21, false}}) {
    SCOPED_TRACE(test.Name);
    Town = {};
    Build(test.Valves, test.From, test.From, test.Apart);
    const auto found = ResultOf(Search.Find(Box));
    EXPECT_EQ(Town.Questions, test.Questions);
    EXPECT_EQ(found->Status, test.IsWhole ? PlacemarksSearchStatus::Success : PlacemarksSearchStatus::PartialSuccess);
    std::set<std::string> ids;
    for (const PlacemarkPtr& record : found->PlacemarkBaseDataList) EXPECT_TRUE(ids.insert(record->Id).second);
    if (test.IsWhole)
      EXPECT_EQ(ids.size(), static_cast<std::size_t>(test.Valves + 1));
    else
      EXPECT_GE(ids.size(), 10u);
    EXPECT_EQ(found->Symbols.size(), 1u);
    EXPECT_FALSE(Search.Failure());
  }
}

TEST_F(BoxSearchTest, WhatOneQuarterLacksTakesNothingFromTheOthers) {
  Build(15, 0.2, 0.2, 0.5);
  const auto isNorthEast = [](const PlacemarkSearchInBboxRequest& box) {
    return box.MinLatitude == 4 && box.MinLongitude == 4;
  };
  for (const bool isFailure : {false, true}) {
    Town.Status = [=](const PlacemarkSearchInBboxRequest& box) {
      if (isNorthEast(box) && isFailure) throw std::runtime_error("no answer");
      return isNorthEast(box) ? PlacemarksSearchStatus::PartialSuccess : PlacemarksSearchStatus::Success;
    };
    const auto found = ResultOf(Search.Find(Box));
    EXPECT_EQ(found->Status, PlacemarksSearchStatus::PartialSuccess);
    EXPECT_EQ(found->PlacemarkBaseDataList.size(), 16u);  // the first answer had its valves
    EXPECT_EQ(static_cast<bool>(Search.Failure()), isFailure);
  }
  Town.Status = [](const auto&) -> PlacemarksSearchStatus { throw std::runtime_error("no answer"); };
  EXPECT_EQ(FailureOf(Search.Find(Box)), "no answer");
}

}  // namespace
}  // namespace plom

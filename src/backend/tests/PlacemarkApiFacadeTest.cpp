/*
 * Checks when PlacemarkApiFacade answers from its caches of records and images and when it asks
 * the server. The tests set the fake server's response, call the facade and then take the server's
 * list of requests, which also empties it; an empty list means that the answer came from a cache.
 * Creations and edits have to reach the cached records too, while failed, unconfirmed or
 * overlapping changes must not leave outdated ones behind. The facade is a component of a scene
 * object and uses the fixture's Server and Session.
 */
#include "PlacemarkApiFacade.h"

#include "BackendRig.h"
#include "Refusal.h"

namespace plom {
namespace {

class PlacemarkApiFacadeTest : public BackendTest {
 protected:
  PlacemarkApiFacadeTest() { Facade = &SceneObject::Create("Facade")->Add<PlacemarkApiFacade>(Server.Url(), Session); }

  // Uses the same slugs as FeatureLayer, so it finds the records that a test has changed through
  // that address.
  PlacemarkFullPtr GetRecord(const std::string& id) {
    return ResultOf(Facade->GetPlacemark("acme", "north", "water", id));
  }
  static GeometryDtoPtr PointAt(double latitude, double longitude) {
    return std::make_shared<PointDto>(NewPosition{latitude, longitude, 3.0});
  }

  const FeatureLayerAddress FeatureLayer{"acme", "north", "water", Guid::New()};
  Ref<PlacemarkApiFacade> Facade;
};

TEST_F(PlacemarkApiFacadeTest, CachesRecordsFor50Minutes) {
  Server.SetResponse(200, R"({"Id":"v1"})");
  const auto firstRecord = GetRecord("v1");
  EXPECT_EQ(GetRecord("v1"), firstRecord);
  EXPECT_EQ(Server.TakeRequests().size(), 1u);
  Rig.AdvanceWithoutFrames(50 * 60);
  const auto secondRecord = GetRecord("v1");
  EXPECT_NE(secondRecord, firstRecord);
  EXPECT_EQ(Server.TakeRequests().size(), 1u);

  // The monotonic time is the present in each case, so the UTC time decides: a record loaded 2999
  // seconds ago is kept, and one of 3000 seconds is out of date. At -1 the load time lies in the
  // future, so the age cannot be relied on.
  for (const auto& [loadedSecondsAgo, isOutOfDate] : {std::pair(0, false), {2999, false}, {3000, true}, {-1, true}})
    EXPECT_EQ(PlacemarkApiFacade::IsRecordOutOfDate(
                  {CurrentClock().MonotonicSeconds(), AddSeconds(CurrentClock().UtcNow(), -loadedSecondsAgo)}),
              isOutOfDate)
        << loadedSecondsAgo;

  // Another user signs in on the same phone. The record must be loaded again, as its permissions may differ.
  const IdentityViewModel colleagueIdentity{.AccessToken = "a", .RefreshToken = "r", .IdentityId = "colleague"};
  Session->SetProperty("IdentityData", std::make_shared<const IdentityViewModel>(colleagueIdentity));
  EXPECT_NE(GetRecord("v1"), secondRecord);
}

TEST_F(PlacemarkApiFacadeTest, CachesCopyOfEachCreatedRecord) {
  // All creations share this record, and each one overwrites its id and position. After "b", it
  // holds latitude 20, so the cached record "a" can show 10 only if the cache has its own copy,
  // geometry included.
  const auto formRecord = std::make_shared<PlacemarkFullDataViewModel>();
  formRecord->Id = "template";
  formRecord->Geometry = std::make_shared<PointGeometry>(0, 0);
  const auto createRecord = [&](const std::string& id, double latitude) {
    Server.SetResponse(200, R"({"Data":")" + id + R"("})");
    const auto createdId = ResultOf(Facade->CreatePlacemark(FeatureLayer, "template", {{"Depth", "1 m"}},
                                                            {{"depth", "1"}}, formRecord, PointAt(latitude, 2)));
    EXPECT_EQ(createdId.Data, id);
    EXPECT_EQ(formRecord->Id, id);
    EXPECT_EQ(formRecord->Latitude, latitude);
  };
  createRecord("a", 10);
  createRecord("b", 20);
  Server.TakeRequests();
  const auto firstRecord = GetRecord("a");
  EXPECT_TRUE(Server.TakeRequests().empty());
  EXPECT_EQ(std::tuple(firstRecord->Id, firstRecord->Latitude, firstRecord->Altitude, firstRecord->CompanySlug),
            std::tuple("a", 10, 3, "acme"));
  EXPECT_EQ(std::static_pointer_cast<PointGeometry>(firstRecord->Geometry)->Latitude, 10);
  EXPECT_EQ(firstRecord->DynamicProperties, (AttributeValues{{"depth", "1"}}));

  createRecord("b2", 30);
  // The server returns an id that is already in the cache. The cached record then stays as it is,
  // with latitude 10 and not 40, and a log entry reports it.
  Server.SetResponse(200, R"({"Data":"a"})");
  Run(Facade->CreatePlacemark(FeatureLayer, "template", {}, {}, formRecord, PointAt(40, 2)));
  EXPECT_EQ(Rig.LogCount("Created placemark a, already in cache"), 1);
  EXPECT_EQ(GetRecord("a")->Latitude, 10);
}

TEST_F(PlacemarkApiFacadeTest, CachedRecordsShowSavedEdits) {
  Server.SetResponse(
      200, R"({"Id":"v1","Latitude":1,"GeometryType":0,"Geometry":{"GeometryType":0,"Latitude":1,"Longitude":2}})");
  const auto cachedRecord = GetRecord("v1");
  Run(Facade->EditPosition(FeatureLayer, "v1", PointAt(5, 6))).Wait();
  // The edit changes the cached object itself, so a caller that already holds it sees the new
  // position without another request.
  EXPECT_EQ(cachedRecord->Latitude, 5);
  EXPECT_EQ(std::static_pointer_cast<PointGeometry>(cachedRecord->Geometry)->Longitude, 6);
  // A line does not move the cached point.
  Run(Facade->EditPosition(FeatureLayer, "v1", std::make_shared<LineDto>())).Wait();
  EXPECT_EQ(cachedRecord->Latitude, 5);
  Run(Facade->UpdatePlacemarkAttributes(FeatureLayer, "v1", {{"Depth", "2 m"}}, {{"depth", "2"}}, {{"depth", "2"}}))
      .Wait();
  EXPECT_EQ(GetRecord("v1")->DynamicProperties, (AttributeValues{{"depth", "2"}}));
  EXPECT_EQ(Server.TakeRequests().size(), 4u);

  Server.SetResponse(403);
  EXPECT_NE(ExceptionMessageOf(Facade->UpdatePlacemarkAttributes(FeatureLayer, "v1", {}, {}, {})), "");
  // The server refuses every request at this point, so the record can only come from the cache,
  // and the refused empty attributes have not replaced its value.
  EXPECT_EQ(GetRecord("v1")->DynamicProperties.size(), 1u);
  EXPECT_NE(ExceptionMessageOf(Facade->EditPosition(FeatureLayer, "v1", PointAt(7, 8))), "");
  Server.SetResponse(200, R"({"Id":"v1","Latitude":5})");
  EXPECT_EQ(GetRecord("v1")->Latitude, 5);  // loaded from the server again

  Run(Facade->DeletePlacemark(FeatureLayer, "v1")).Wait();
  Server.TakeRequests();
  GetRecord("v1");
  EXPECT_EQ(Server.TakeRequests().size(), 1u);
}

TEST_F(PlacemarkApiFacadeTest, ReloadsRecordChangedDuringLoad) {
  std::atomic<int> storedDepth = 1, requestCount = 0;
  std::atomic<bool> isServerBlocked = true;
  Server.SetResponse([&](const httplib::Request& request) {
    if (request.method == "POST") return FakeResponse{204, ""};
    // The body is built before requestCount rises and the handler blocks. The first load therefore
    // gets depth 1, although the stored depth changes to 2 before the response is sent.
    const std::string body = Format(R"({{"Id":"v1","DynamicProperties":{{"depth":"{0}"}}}})", storedDepth.load());
    ++requestCount;
    while (isServerBlocked) std::this_thread::yield();
    return FakeResponse{200, body};
  });
  const auto loadTask = AsTask(Facade->GetPlacemark("acme", "north", "water", "v1"));
  RunCoroutine(loadTask, *RoutineHost);
  ASSERT_TRUE(Rig.RunUntil([&] { return requestCount > 0; }));
  storedDepth = 2;
  Run(Facade->UpdatePlacemarkAttributes(FeatureLayer, "v1", {}, {{"depth", "2"}}, {{"depth", "2"}})).Wait();
  isServerBlocked = false;
  ASSERT_TRUE(Rig.RunUntil([&] { return loadTask.IsCompleted(); }));
  // Both the load that was in progress and a later one must return depth 2, so the outdated
  // response has to be discarded and the record requested again.
  for (const PlacemarkFullPtr& record : {loadTask.Result(), GetRecord("v1")})
    EXPECT_EQ(record->DynamicProperties, (AttributeValues{{"depth", "2"}}));
}

// After a gateway timeout, the server may still carry out the change at any time within two minutes. During this
// time, the changed record is not cached.
TEST_F(PlacemarkApiFacadeTest, DoesNotCacheRecordsWithUnconfirmedChange) {
  Server.SetResponse(504);
  EXPECT_TRUE(MayHaveStoredRecord(Run(Facade->EditPosition(FeatureLayer, "v1", PointAt(5, 6))).Exception()));
  Server.SetResponse(200, R"({"Id":"v1","Latitude":1})");
  EXPECT_EQ(GetRecord("v1")->Latitude, 1);
  Run(Facade->UpdatePlacemarkAttributes(FeatureLayer, "v1", {}, {}, {})).Wait();
  Server.SetResponse(200, R"({"Id":"v1","Latitude":5})");
  // Latitude 5 shows a new load: the record is still not cached, although another change has
  // succeeded since.
  EXPECT_EQ(GetRecord("v1")->Latitude, 5);
  Rig.AdvanceWithoutFrames(121);
  // After 121 seconds, this load is cached again, so the next one sends no request.
  GetRecord("v1");
  Server.TakeRequests();
  GetRecord("v1");
  EXPECT_TRUE(Server.TakeRequests().empty());
}

TEST_F(PlacemarkApiFacadeTest, DistinguishesDeletedRecordsFromOutages) {
  // A 404 for the record proves its deletion only if the service itself answers for the team, with
  // 200 or with a 403 in JSON. A web page, or a 404 for the team too, points to an outage.
  const struct {
    const char* Description;
    int RecordStatus, TeamStatus;  // status of the responses for the record and for its team
    bool IsRecordDeleted;
    bool IsTeamResponseWebPage = false;
  } cases[]{{"a colleague has deleted it", 404, 200, true},
            {"the user may not read the team", 404, 403, true},
            {"the gateway forbids the request for the team", 404, 403, false, true},
            {"the gateway responds 404 to every request", 404, 404, false},
            {"the service is available again", 200, 200, false},
            {"the service has an error", 500, 200, false}};
  for (const auto& [description, recordStatus, teamStatus, isRecordDeleted, isTeamResponseWebPage] : cases) {
    SCOPED_TRACE(description);
    Server.SetResponse([=](const httplib::Request& request) {
      const bool isRecordRequest = request.path.find("/placemarks/") != std::string::npos;
      if (request.method == "GET" && !isRecordRequest)
        return isTeamResponseWebPage ? FakeResponse{teamStatus, "<html>", "text/html"} : FakeResponse{teamStatus, "{}"};
      // The deletion gets the status 404 in every case. It counts as done only if the record
      // proves to be deleted, and fails otherwise.
      return FakeResponse{request.method == "GET" ? recordStatus : 404, R"({"Id":"v1"})"};
    });
    EXPECT_EQ(IsRecordDeleted(Run(Facade->ReloadPlacemark(FeatureLayer, "v1")).Exception()), isRecordDeleted);
    EXPECT_EQ(Run(Facade->DeletePlacemark(FeatureLayer, "v1")).IsFaulted(), !isRecordDeleted);
  }
}

TEST_F(PlacemarkApiFacadeTest, CachesImagesByUrl) {
  Server.SetResponse(200, EncodePng(Image(3, 2, {1, 0, 0, 1})));
  const auto loadImage = [&](const std::string& imagePath) {
    return Facade->GetPlacemarkImage(Server.Url() + imagePath);
  };
  const auto image = ResultOf(loadImage("/a"));
  EXPECT_EQ(std::pair(image->Width(), image->Height()), std::pair(3, 2));
  EXPECT_EQ(ResultOf(loadImage("/a")), image);
  EXPECT_NE(ResultOf(loadImage("/b")), image);
  EXPECT_EQ(Server.TakeRequests().size(), 2u);
  Server.SetResponse(404);
  EXPECT_NE(ExceptionMessageOf(loadImage("/c")), "");
  Server.SetResponse(200, "no image");
  EXPECT_NE(ExceptionMessageOf(loadImage("/c")), "");
}

TEST_F(PlacemarkApiFacadeTest, RemovesLeastRecentlyUsedImages) {
  Server.SetResponse(200, EncodePng(Image(2048, 2048)));
  const auto isLoadedFromServer = [&](const std::string& imagePath) {
    ResultOf(Facade->GetPlacemarkImage(Server.Url() + imagePath));
    return !Server.TakeRequests().empty();
  };
  // Three images fit into the cache and a fourth does not. The second request for "/a" makes "/b"
  // the least recently used, so "/d" pushes out "/b", although "/a" was loaded first.
  for (const char* imagePath : {"/a", "/b", "/c"}) EXPECT_TRUE(isLoadedFromServer(imagePath));
  EXPECT_FALSE(isLoadedFromServer("/a"));
  EXPECT_TRUE(isLoadedFromServer("/d"));
  EXPECT_FALSE(isLoadedFromServer("/a"));
  EXPECT_TRUE(isLoadedFromServer("/b"));
}

}  // namespace
}  // namespace plom

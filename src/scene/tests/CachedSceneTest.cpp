// Tests that cached data is shown while the network or the server does not respond.
#include <set>

#include "GpsUtils.h"
#include "LoaderController.h"
#include "NotificationManager.h"
#include "PlacemarkApiFacade.h"
#include "SceneRig.h"

namespace plom {
namespace {

struct CachedSceneTest : SceneTest {
  explicit CachedSceneTest(double maxClockPauseSeconds = TestRig::MAX_CLOCK_PAUSE_SECONDS)
      : SceneTest({}, maxClockPauseSeconds) {}
  ~CachedSceneTest() override { SetHttpOffline(false); }
  GeoCoordinate LocationEastOfSite(float metresEast) const {
    const GeoCoordinate degreesFromSite = GpsUtils::ConvertMetersToGeodetic(0, metresEast, 0, Site.Latitude);
    return {Site.Latitude + degreesFromSite.Latitude, Site.Longitude + degreesFromSite.Longitude};
  }
  // Moves the user to this many metres east of the site and loads the scene there, as after a calibration. Returns true
  // if everything was loaded.
  bool LoadEastOfSite(float metresEast) {
    CameraObject->SetPosition({metresEast, 0, 0});
    SceneLoadRequest request = LoadRequestAtSite();
    request.StartLocation = LocationEastOfSite(metresEast);
    request.InitialUserPosition = CameraObject->Position();
    LocationManager->UpdateOriginLocation(request.StartLocation);
    return Run<bool>(Scene->LoadSceneAfterProcessesStop(request)).Result();
  }
  int TagCount() const { return static_cast<int>(Scene->GetTagsRootContainer().ChildCount()); }
  void ExpectCompleteStreet(float maxHeightError = 0.3f) const {
    EXPECT_GT(PlacemarkCount(), 200u);
    EXPECT_TRUE(Find("Sewer"));
    const PlacemarkRefPtr gasMain = Find("Gas main");  // has a height above the ellipsoid
    ASSERT_TRUE(gasMain);
    EXPECT_TRUE(gasMain->IsUnderground());
    EXPECT_NEAR(Scene->HeightAboveTerrain(gasMain->Placemark().ToWorld(gasMain->Extent.Centre())), -0.8f,
                maxHeightError);
  }
};

TEST_F(CachedSceneTest, CalibratingOfflineKeepsPlacemarks) {
  ASSERT_TRUE(Load());
  const int tagCount = TagCount();
  Placemarks->DeletePlacemark(*Find("Hydrant 4"));
  const auto correctedRecord = std::make_shared<PlacemarkBaseDataViewModel>(*Find("Manhole 5")->PlacemarkViewModel);
  correctedRecord->Title = "Corrected by the user";
  Placemarks->AddPlacemark(correctedRecord, Site);
  SetHttpOffline(true);
  for (const float metresEast : {0.0f, 50.0f}) {
    SCOPED_TRACE(metresEast);
    EXPECT_FALSE(LoadEastOfSite(metresEast));
    ExpectCompleteStreet();
    EXPECT_FALSE(Find("Hydrant 4"));
    EXPECT_TRUE(Find(correctedRecord->Title));
    EXPECT_GT(TagCount(), 0);
    EXPECT_LE(TagCount(), tagCount);
  }
  EXPECT_FALSE(Placemarks->MayLackPlacemarksNear(LocationManager->GetUserLocation()));
  Scene->GetLandscapeProvider().CustomElevationProvider = Guid::New();  // another source of terrain, not cached
  EXPECT_FALSE(LoadEastOfSite(50));
  ExpectCompleteStreet(0.5f);  // allows a larger error, because the sloping street is drawn flat without terrain
  Scene->GetLandscapeProvider().CustomElevationProvider.reset();
  EXPECT_FALSE(LoadEastOfSite(50));
  EXPECT_TRUE(Placemarks->MayLackPlacemarksNear(LocationManager->GetLocation({80, 0, 0})));

  auto& layersManager = SingletonOf<SceneLayersManager>();
  const std::vector<Guid> allLayers = layersManager.GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  layersManager.SetActiveLayersForGroup(LayersGroup::All, {});
  EXPECT_EQ(PlacemarkCount(), 0u);
  layersManager.SetActiveLayersForGroup(LayersGroup::All, allLayers);
  Wait(2);
  ExpectCompleteStreet();

  SetHttpOffline(false);
  EXPECT_TRUE(Rig.RunUntil([&] { return Placemarks->AreLayersComplete(); }));
  EXPECT_TRUE(Find("Hydrant 4"));  // was deleted only in the scene, not on the server

  SetHttpOffline(true);
  const auto companyOfOtherTeam = std::make_shared<CompanyViewModel>(*Company);
  companyOfOtherTeam->TeamSlug = "field";
  Company = companyOfOtherTeam;
  Session->SetProperty("ActiveCompany", CompanyPtr(companyOfOtherTeam));
  EXPECT_FALSE(Load());
  EXPECT_EQ(PlacemarkCount(), 0u);
  EXPECT_EQ(TagCount(), 0);
}

TEST_F(CachedSceneTest, ShowsCachedPlacemarksWhenUserReturns) {
  ASSERT_TRUE(Load());
  const auto tag = std::make_shared<TagViewModel>();
  tag->Id = Guid::New();
  tag->GeoLocation = {LocationEastOfSite(-70).Latitude, LocationEastOfSite(-70).Longitude, 0};
  Scene->CreateTag(tag, LocationEastOfSite(-70), Site);
  const auto countPointsInWest = [&] {
    return std::ranges::count_if(Placemarks->GetAllPlacemasks(), [&](const PlacemarkRefPtr& placemark) {
      const PlacemarkBaseDataViewModel& record = *placemark->PlacemarkViewModel;
      return record.IsPoint() &&
             GpsUtils::GetDistance(LocationEastOfSite(-80), {record.Latitude, record.Longitude}) < 25;
    });
  };
  const auto initialPointCount = countPointsInWest();
  ASSERT_GT(initialPointCount, 5);
  SetHttpOffline(true);
  EXPECT_FALSE(LoadEastOfSite(60));
  ASSERT_LT(countPointsInWest(), initialPointCount);
  CameraObject->SetPosition({-60, 0, 0});
  Wait(8);
  EXPECT_EQ(countPointsInWest(), initialPointCount);
  EXPECT_TRUE(Scene->GetTagById(tag->Id));
}

// The nearest placemarks are built first. The user walks on, and the network fails before the pipes are built.
TEST_F(CachedSceneTest, InterruptedLoadCreatesNoDuplicates) {
  for (const int framesBeforeFailure : {0, 1, 2, 4}) {
    SCOPED_TRACE(framesBeforeFailure);
    SetHttpOffline(false);
    LoadEastOfSite(-140);
    const int responseCount = Rig.LogCount("placemarks from server");
    CameraObject->SetPosition({-20, 0, 80});
    ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("placemarks from server") > responseCount; }));
    Rig.RunFrames(framesBeforeFailure);
    SetHttpOffline(true);
    CameraObject->SetPosition({40, 0, 80});
    Wait(10);
    std::set<std::string> pipeIds;
    for (const PlacemarkRefPtr& placemark : Placemarks->GetAllPlacemasks())
      if (placemark->PlacemarkViewModel->IsLine()) {
        EXPECT_TRUE(pipeIds.insert(placemark->PlacemarkViewModel->UniqueId()).second)
            << placemark->PlacemarkViewModel->Title;
      }
    EXPECT_GT(pipeIds.size(), 10u);
  }
}

// The user drives away while placemarks are being built, to a place without a network, where nothing is cached. Each
// further load would show messages.
TEST_F(CachedSceneTest, InterruptedLoadIsNotRepeatedOffline) {
  LoadEastOfSite(-140);
  const int responseCount = Rig.LogCount("placemarks from server");
  CameraObject->SetPosition({-20, 0, 80});
  ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("placemarks from server") > responseCount; }));
  SetHttpOffline(true);
  const int loadCount = Rig.LogCount("Scene preload start");
  CameraObject->SetPosition({1000, 0, 80});
  Wait(30);
  EXPECT_EQ(Rig.LogCount("Scene preload start"), loadCount + 1);
}

struct MissingResponseTest : CachedSceneTest {
  MissingResponseTest() : CachedSceneTest(0.5) {}
};

TEST_F(MissingResponseTest, UsesCacheAfterFiveSeconds) {
  auto& loaderOverlay = SceneObject::Create("Loader")->Add<LoaderController>();
  Scene->Loader = Placemarks->Loader = &loaderOverlay;
  ASSERT_TRUE(Load());
  Server.AddFault({.DelaySeconds = 300});
  const Task<bool> loadTask(Scene->LoadSceneAfterProcessesStop(LoadRequestAtSite()));
  RunCoroutine(loadTask, *RoutineHost);
  Wait(8);
  EXPECT_TRUE(loadTask.IsCompleted());
  EXPECT_FALSE(loaderOverlay.IsShown());
  ExpectCompleteStreet();
  Server.ClearFaults();
  EXPECT_TRUE(Rig.RunUntil([&] { return Placemarks->AreLayersComplete(); }));
}

// This street has no gas pipes, although there is a layer for them.
struct StreetWithoutGas : SiteFiles {
  StreetWithoutGas()
      : SiteFiles("site 51.5 -0.12 40",
                  "layer gas \"Gas\" FDD835 absolute\nlayer water \"Water\" 1E88E5 relative\n"
                  "team acme north \"North\" gas water\npipe water \"Water main\" 1 0 0 0.2 1 -200 4 200 4") {}
};
struct EmptyLayerTest : StreetWithoutGas, SceneTest {
  EmptyLayerTest() : SceneTest(StreetWithoutGas::SiteFile, 0.5) {}
};

TEST_F(EmptyLayerTest, HidesOverlayDespiteMissingResponse) {
  auto& loaderOverlay = SceneObject::Create("Loader")->Add<LoaderController>();
  Placemarks->Loader = &loaderOverlay;
  ASSERT_TRUE(Load());
  Server.AddFault({.DelaySeconds = 300});
  CameraObject->SetPosition({60, 0, 0});
  Wait(10);
  Scene->DisableScene();  // hides the scene, as the screen for videos and scans does
  Wait(2);
  Scene->EnableScene();
  Wait(8);
  EXPECT_TRUE(Find("Water main"));
  EXPECT_FALSE(loaderOverlay.IsShown());
  Server.ClearFaults();
}

TEST_F(CachedSceneTest, RetriesOnlyUnavailableSource) {
  Server.DisableDataSource("sewer");
  EXPECT_FALSE(Load());
  EXPECT_TRUE(Placemarks->MayLackPlacemarksNear(Site));
  Wait(30);
  const int searchCountBefore = RequestCount("/placemarks/inradius");
  for (int i = 1; i <= 4; ++i) {
    CameraObject->SetPosition({50.0f * static_cast<float>(i), 0, 0});
    Wait(10);
  }
  EXPECT_TRUE(Find("Water main"));
  // In each of the four loads, one search is allowed for the available sources, and one for the unavailable source. Two
  // more searches may be retries.
  EXPECT_LE(RequestCount("/placemarks/inradius") - searchCountBefore, 4 + 4 + 2);
}

TEST_F(CachedSceneTest, CachedRecordIsAvailableOffline) {
  auto& placemarkApi = SceneObject::Create("Cards")->Add<PlacemarkApiFacade>(Server.Url(), SessionProperties());
  ASSERT_TRUE(Load());
  const PlacemarkPtr record = Find("Hydrant 4")->PlacemarkViewModel;
  const auto canReadRecord = [&] {
    return !Run(placemarkApi.GetPlacemark("acme", "north", record->DataSourceSlug, record->Id)).IsFaulted();
  };
  ASSERT_TRUE(canReadRecord());
  SetHttpOffline(true);
  CameraObject->SetPosition({50, 0, 0});
  Wait(5);
  EXPECT_TRUE(canReadRecord());
  SetHttpOffline(false);
  ASSERT_TRUE(Rig.RunUntil([&] { return Placemarks->AreLayersComplete(); }));
  SetHttpOffline(true);
  EXPECT_FALSE(canReadRecord());  // removed from the cache, because a colleague may have changed the record
}

TEST_F(CachedSceneTest, ReloadsOldRecordsWithoutMessage) {
  const auto notificationArea = SceneObject::Create("Toasts");
  BuildNotificationArea(*notificationArea);
  const auto doesLoadShowMessage = [&] {
    const Task<bool> loadTask(Scene->LoadSceneAfterProcessesStop(LoadRequestAtSite()));
    RunCoroutine(loadTask, *RoutineHost);
    bool isMessageShown = false;
    EXPECT_TRUE(Rig.RunUntil([&] {
      isMessageShown |= notificationArea->FindChild("InfoNotification") != nullptr;
      return loadTask.IsCompleted();
    }));
    return isMessageShown;
  };
  EXPECT_TRUE(doesLoadShowMessage());
  const PlacemarkBaseDataViewModel record = *Find("Hydrant 4")->PlacemarkViewModel;
  const std::string deletionPath = Format("/companies/acme/teams/north/sources/{0}/layer/{1}/placemarks/{2}/deletions",
                                          record.DataSourceSlug, record.FeatureLayerConfigurationId, record.Id);
  EXPECT_EQ(Server.SendColleagueRequest("POST", deletionPath, "{}").Status, 204);
  Rig.AdvanceWithoutFrames(49 * 60);
  EXPECT_FALSE(doesLoadShowMessage());
  EXPECT_EQ(RequestCount("/placemarks/inradius"), 1);
  EXPECT_TRUE(Find("Hydrant 4"));

  Rig.AdvanceWithoutFrames(2 * 60);
  EXPECT_FALSE(doesLoadShowMessage());
  EXPECT_EQ(RequestCount("/placemarks/inradius"), 2);
  EXPECT_FALSE(Find("Hydrant 4"));
  SetHttpOffline(true);
  Rig.AdvanceWithoutFrames(24 * 3600);
  EXPECT_FALSE(Load());
  ExpectCompleteStreet();
}

// A receiver's height moves the ellipsoid. Pipes with an absolute height are built again only after a movement of more
// than 20 cm.
TEST_F(CachedSceneTest, RebuildsPlacemarksAfterHeightCorrection) {
  ASSERT_TRUE(Load());
  const int searchCount = RequestCount("/placemarks/inradius");
  const PlacemarkRefPtr gasMain = Find("Gas main"), waterMain = Find("Water main");
  EXPECT_TRUE(gasMain->IsUnderground());
  Scene->LiftEllipsoidalRoot(0.15f);
  Wait(25);
  EXPECT_EQ(Find("Gas main"), gasMain);
  SetHttpOffline(true);
  Scene->LiftEllipsoidalRoot(1);
  Wait(5);
  EXPECT_FALSE(Find("Gas main")->IsUnderground());
  EXPECT_EQ(Find("Water main"), waterMain);
  EXPECT_EQ(RequestCount("/placemarks/inradius"), searchCount);
}

// Tags are loaded within 100 m of the load's centre. The centre does not change until the user is 45 m away.
TEST_F(CachedSceneTest, TagsAndPlacemarksShareLoadCentre) {
  ASSERT_TRUE(Load());
  const int tagCount = TagCount();
  ASSERT_TRUE(LoadEastOfSite(43));
  EXPECT_EQ(TagCount(), tagCount);
  EXPECT_EQ(RequestCount("/placemarks/inradius"), 1);
}

}  // namespace
}  // namespace plom

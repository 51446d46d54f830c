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
  GeoCoordinate LocationAt(float east) const {
    const GeoCoordinate offset = GpsUtils::ConvertMetersToGeodetic(0, east, 0, Site.Latitude);
    return {Site.Latitude + offset.Latitude, Site.Longitude + offset.Longitude};
  }
  // Moves the user this far to the east and loads the scene there, as after a calibration. Returns true if everything
  // was loaded.
  bool LoadAt(float east) {
    CameraObject->SetPosition({east, 0, 0});
    SceneLoadRequest request = RequestAtSite();
    request.StartLocation = LocationAt(east);
    request.InitialUserPosition = CameraObject->Position();
    Location->UpdateOriginLocation(request.StartLocation);
    return Run<bool>(Scene->LoadSceneAfterProcessesStop(request)).Result();
  }
  int TagCount() const { return static_cast<int>(Scene->GetTagsRootContainer().ChildCount()); }
  void ExpectCompleteStreet(float maxHeightError = 0.3f) const {
    EXPECT_GT(PlacemarkCount(), 200u);
    EXPECT_TRUE(Find("Sewer"));
    const PlacemarkRefPtr gasMain = Find("Gas main");  // has a height above the ellipsoid
    ASSERT_TRUE(gasMain);
    EXPECT_TRUE(gasMain->IsUnderground());
    EXPECT_NEAR(Scene->HeightAboveTrueGround(gasMain->Placemark().ToWorld(gasMain->Extent.Centre())), -0.8f,
                maxHeightError);
  }
};

TEST_F(CachedSceneTest, CalibratingOfflineKeepsPlacemarks) {
  ASSERT_TRUE(Load());
  const int tags = TagCount();
  Placemarks->DeletePlacemark(*Find("Hydrant 4"));
  const auto valve = std::make_shared<PlacemarkBaseDataViewModel>(*Find("Manhole 5")->PlacemarkViewModel);
  valve->Title = "Corrected by the user";
  Placemarks->AddPlacemark(valve, Site);
  SetHttpOffline(true);
  for (const float east : {0.0f, 50.0f}) {
    SCOPED_TRACE(east);
    EXPECT_FALSE(LoadAt(east));
    ExpectCompleteStreet();
    EXPECT_FALSE(Find("Hydrant 4"));
    EXPECT_TRUE(Find(valve->Title));
    EXPECT_GT(TagCount(), 0);
    EXPECT_LE(TagCount(), tags);
  }
  EXPECT_FALSE(Placemarks->MayLackPlacemarksNear(Location->GetUserLocation()));
  Scene->GetLandscapeProvider().CustomElevationProvider = Guid::New();  // another source of terrain, not cached
  EXPECT_FALSE(LoadAt(50));
  ExpectCompleteStreet(0.5f);  // without terrain, the ground is flat, although the street slopes
  Scene->GetLandscapeProvider().CustomElevationProvider.reset();
  EXPECT_FALSE(LoadAt(50));
  EXPECT_TRUE(Placemarks->MayLackPlacemarksNear(Location->GetLocation({80, 0, 0})));

  auto& layers = SingletonOf<SceneLayersManager>();
  const std::vector<Guid> all = layers.GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  layers.SetActiveLayersForGroup(LayersGroup::All, {});
  EXPECT_EQ(PlacemarkCount(), 0u);
  layers.SetActiveLayersForGroup(LayersGroup::All, all);
  Wait(2);
  ExpectCompleteStreet();

  SetHttpOffline(false);
  EXPECT_TRUE(Rig.RunUntil([&] { return Placemarks->IsComplete(); }));
  EXPECT_TRUE(Find("Hydrant 4"));  // this test has deleted it here, but not on the server

  SetHttpOffline(true);
  const auto other = std::make_shared<CompanyViewModel>(*Company);
  other->TeamSlug = "field";
  Company = other;
  Session->SetProperty("ActiveCompany", CompanyPtr(other));
  EXPECT_FALSE(Load());
  EXPECT_EQ(PlacemarkCount(), 0u);
  EXPECT_EQ(TagCount(), 0);
}

TEST_F(CachedSceneTest, ShowsCachedPlacemarksOnWayBack) {
  ASSERT_TRUE(Load());
  const auto tag = std::make_shared<TagViewModel>();
  tag->Id = Guid::New();
  tag->GeoLocation = {LocationAt(-70).Latitude, LocationAt(-70).Longitude, 0};
  Scene->CreateTag(tag, LocationAt(-70), Site);
  const auto countNearby = [&] {
    return std::ranges::count_if(Placemarks->GetAllPlacemasks(), [&](const PlacemarkRefPtr& placemark) {
      const PlacemarkBaseDataViewModel& record = *placemark->PlacemarkViewModel;
      return record.IsPoint() && GpsUtils::GetDistance(LocationAt(-80), {record.Latitude, record.Longitude}) < 25;
    });
  };
  const auto nearbyCount = countNearby();
  ASSERT_GT(nearbyCount, 5);
  SetHttpOffline(true);
  EXPECT_FALSE(LoadAt(60));
  ASSERT_LT(countNearby(), nearbyCount);
  CameraObject->SetPosition({-60, 0, 0});
  Wait(8);
  EXPECT_EQ(countNearby(), nearbyCount);
  EXPECT_TRUE(Scene->GetTagById(tag->Id));
}

// The nearest placemarks are built first. The user walks on, and the network fails before the pipes are built.
TEST_F(CachedSceneTest, InterruptedLoadCreatesNoDuplicates) {
  for (const int frames : {0, 1, 2, 4}) {
    SCOPED_TRACE(frames);
    SetHttpOffline(false);
    LoadAt(-140);
    const int responses = Rig.LogCount("placemarks from server");
    CameraObject->SetPosition({-20, 0, 80});
    ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("placemarks from server") > responses; }));
    Rig.RunFrames(frames);
    SetHttpOffline(true);
    CameraObject->SetPosition({40, 0, 80});
    Wait(10);
    std::set<std::string> pipes;
    for (const PlacemarkRefPtr& placemark : Placemarks->GetAllPlacemasks())
      if (placemark->PlacemarkViewModel->IsLine()) {
        EXPECT_TRUE(pipes.insert(placemark->PlacemarkViewModel->UniqueId()).second)
            << placemark->PlacemarkViewModel->Title;
      }
    EXPECT_GT(pipes.size(), 10u);
  }
}

struct MissingResponseTest : CachedSceneTest {
  MissingResponseTest() : CachedSceneTest(0.5) {}
};

TEST_F(MissingResponseTest, UsesCacheAfterFiveSeconds) {
  auto& overlay = SceneObject::Create("Loader")->Add<LoaderController>();
  Scene->Loader = Placemarks->Loader = &overlay;
  ASSERT_TRUE(Load());
  Server.Fail({.DelaySeconds = 300});
  const Task<bool> loading(Scene->LoadSceneAfterProcessesStop(RequestAtSite()));
  RunCoroutine(loading, *Owner);
  Wait(8);
  EXPECT_TRUE(loading.IsCompleted());
  EXPECT_FALSE(overlay.IsShown());
  ExpectCompleteStreet();
  Server.ClearFaults();
  EXPECT_TRUE(Rig.RunUntil([&] { return Placemarks->IsComplete(); }));
}

// This street has no gas pipes, although there is a layer for them.
struct StreetWithoutGas : SiteFiles {
  StreetWithoutGas()
      : SiteFiles("site 51.5 -0.12 40",
                  "layer gas \"Gas\" FDD835 absolute\nlayer water \"Water\" 1E88E5 relative\n"
                  "team acme north \"North\" gas water\npipe water \"Water main\" 1 0 0 0.2 1 -200 4 200 4") {}
};
struct EmptyLayerTest : StreetWithoutGas, SceneTest {
  EmptyLayerTest() : SceneTest(StreetWithoutGas::Site, 0.5) {}
};

TEST_F(EmptyLayerTest, HidesOverlayDespiteMissingResponse) {
  auto& overlay = SceneObject::Create("Loader")->Add<LoaderController>();
  Placemarks->Loader = &overlay;
  ASSERT_TRUE(Load());
  Server.Fail({.DelaySeconds = 300});
  CameraObject->SetPosition({60, 0, 0});
  Wait(10);
  Scene->DisableScene();  // hides the scene, as the list of videos does
  Wait(2);
  Scene->EnableScene();
  Wait(8);
  EXPECT_TRUE(Find("Water main"));
  EXPECT_FALSE(overlay.IsShown());
  Server.ClearFaults();
}

TEST_F(CachedSceneTest, RetriesOnlyUnavailableSource) {
  Server.CloseSource("sewer");
  EXPECT_FALSE(Load());
  EXPECT_TRUE(Placemarks->MayLackPlacemarksNear(Site));
  Wait(30);
  const int searchesBefore = RequestCount("/placemarks/inradius");
  for (int i = 1; i <= 4; ++i) {
    CameraObject->SetPosition({50.0f * static_cast<float>(i), 0, 0});
    Wait(10);
  }
  EXPECT_TRUE(Find("Water main"));
  // Allows one request for each of the four loads, four for the unavailable source, and two retries.
  EXPECT_LE(RequestCount("/placemarks/inradius") - searchesBefore, 4 + 4 + 2);
}

TEST_F(CachedSceneTest, CachedCardOpensOffline) {
  auto& cards = SceneObject::Create("Cards")->Add<PlacemarkApiFacade>(Server.Url(), SessionProperties());
  ASSERT_TRUE(Load());
  const PlacemarkPtr record = Find("Hydrant 4")->PlacemarkViewModel;
  const auto canReadCard = [&] {
    return !Run(cards.GetPlacemark("acme", "north", record->DataSourceSlug, record->Id)).IsFaulted();
  };
  ASSERT_TRUE(canReadCard());
  SetHttpOffline(true);
  CameraObject->SetPosition({50, 0, 0});
  Wait(5);
  EXPECT_TRUE(canReadCard());
  SetHttpOffline(false);
  ASSERT_TRUE(Rig.RunUntil([&] { return Placemarks->IsComplete(); }));
  SetHttpOffline(true);
  EXPECT_FALSE(canReadCard());  // the card was removed from the cache, because a colleague may have changed it
}

TEST_F(CachedSceneTest, ReloadsOldRecordsSilently) {
  const auto toasts = SceneObject::Create("Toasts");
  BuildNotificationArea(*toasts);
  const auto showsSearchMessage = [&] {
    const Task<bool> loading(Scene->LoadSceneAfterProcessesStop(RequestAtSite()));
    RunCoroutine(loading, *Owner);
    bool isMessageShown = false;
    EXPECT_TRUE(Rig.RunUntil([&] {
      isMessageShown |= toasts->FindChild("InfoNotification") != nullptr;
      return loading.IsCompleted();
    }));
    return isMessageShown;
  };
  EXPECT_TRUE(showsSearchMessage());
  const PlacemarkBaseDataViewModel record = *Find("Hydrant 4")->PlacemarkViewModel;
  const std::string deletions = Format("/companies/acme/teams/north/sources/{0}/layer/{1}/placemarks/{2}/deletions",
                                       record.DataSourceSlug, record.FeatureLayerConfigurationId, record.Id);
  EXPECT_EQ(Server.Ask("POST", deletions, "{}").Status, 204);
  Rig.AdvanceWithoutFrames(49 * 60);
  EXPECT_FALSE(showsSearchMessage());
  EXPECT_EQ(RequestCount("/placemarks/inradius"), 1);
  EXPECT_TRUE(Find("Hydrant 4"));

  Rig.AdvanceWithoutFrames(2 * 60);
  EXPECT_FALSE(showsSearchMessage());
  EXPECT_EQ(RequestCount("/placemarks/inradius"), 2);
  EXPECT_FALSE(Find("Hydrant 4"));
  SetHttpOffline(true);
  Rig.AdvanceWithoutFrames(24 * 3600);
  EXPECT_FALSE(Load());
  ExpectCompleteStreet();
}

// A receiver's height moves the ellipsoid. Only a large change makes pipes with an absolute height be built again.
TEST_F(CachedSceneTest, RebuildsPlacemarksAfterHeightCorrection) {
  ASSERT_TRUE(Load());
  const int searches = RequestCount("/placemarks/inradius");
  const PlacemarkRefPtr gas = Find("Gas main"), water = Find("Water main");
  EXPECT_TRUE(gas->IsUnderground());
  Scene->LiftEllipsoidalRoot(0.15f);
  Wait(25);
  EXPECT_EQ(Find("Gas main"), gas);
  SetHttpOffline(true);
  Scene->LiftEllipsoidalRoot(1);
  Wait(5);
  EXPECT_FALSE(Find("Gas main")->IsUnderground());
  EXPECT_EQ(Find("Water main"), water);
  EXPECT_EQ(RequestCount("/placemarks/inradius"), searches);
}

// Tags are loaded within 100 m of the load's centre. The centre does not change until the user is 45 m away.
TEST_F(CachedSceneTest, LoadsEverythingRoundSameCentre) {
  ASSERT_TRUE(Load());
  const int tags = TagCount();
  ASSERT_TRUE(LoadAt(43));
  EXPECT_EQ(TagCount(), tags);
  EXPECT_EQ(RequestCount("/placemarks/inradius"), 1);
}

}  // namespace
}  // namespace plom

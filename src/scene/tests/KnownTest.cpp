// Where the network ends, what is known serves until something newer has come.
#include <set>

#include "GpsUtils.h"
#include "LoaderController.h"
#include "NotificationManager.h"
#include "PlacemarkApiFacade.h"
#include "SceneRig.h"

namespace plom {
namespace {

// Fixture for tests that lose the network, fully or in part. Its parameter is handed on to
// SceneTest, so that a derived fixture can choose its own limit, as BarsWithoutAnswersTest does
// with 0.5.
struct KnownTest : SceneTest {
  explicit KnownTest(double maxClockPauseSeconds = TestRig::MAX_CLOCK_PAUSE_SECONDS)
      : SceneTest({}, maxClockPauseSeconds) {}
  // A failed ASSERT leaves the test body at once, perhaps while offline. The destructor runs on
  // that path too, so the network is back before SceneTest is torn down.
  ~KnownTest() override { SetHttpOffline(false); }
  // The length of a degree of longitude depends on the latitude, so the metres are converted at
  // the site's latitude. A negative value leads to the west.
  GeoCoordinate PlaceAt(float east) const {
    const GeoCoordinate way = GpsUtils::ConvertMetersToGeodetic(0, east, 0, Site.Latitude);
    return {Site.Latitude + way.Latitude, Site.Longitude + way.Longitude};
  }
  // He has walked so far to the east and calibrates there.
  bool LoadAt(float east) {
    // The eye, the request and the origin must name the same spot, or the scene would be laid out
    // beside the user. So the eye moves first, since its position is copied into the request, and
    // the origin is updated before the load starts.
    Eye->SetPosition({east, 0, 0});
    SceneLoadRequest request = AtSite();
    request.StartLocation = PlaceAt(east);
    request.InitialUserPosition = Eye->Position();
    Location->UpdateOriginLocation(request.StartLocation);
    return Run<bool>(Scene->LoadSceneAfterProcessesStop(request)).Result();
  }
  int Tags() const { return static_cast<int>(Scene->GetTagsRootContainer().ChildCount()); }
  // The gas main has an absolute height, so it shows whether the ellipsoid and the ground fit
  // together. A failed ASSERT leaves only this helper, and the calling test goes on.
  void ExpectStreet(float metresOff = 0.3f) const {
    EXPECT_GT(Count(), 200u);
    EXPECT_TRUE(Find("Sewer"));
    const PlacemarkRefPtr main = Find("Gas main");  // by its height above the ellipsoid
    ASSERT_TRUE(main);
    EXPECT_TRUE(main->IsUnderground());
    EXPECT_NEAR(Scene->HeightAboveTrueGround(main->Placemark().ToWorld(main->Extent.Centre())), -0.8f, metresOff);
  }
};

TEST_F(KnownTest, WithoutANetworkHeCalibratesAgainAndAllStands) {
  ASSERT_TRUE(Load());
  const int tags = Tags();
  // Both changes are made in the scene alone. The valve is built from a copy, so the loaded record
  // keeps its title.
  Placemarks->DeletePlacemark(*Find("Hydrant 4"));
  const auto valve = std::make_shared<PlacemarkBaseDataViewModel>(*Find("Manhole 5")->PlacemarkViewModel);
  valve->Title = "As he has corrected it";
  Placemarks->AddPlacemark(valve, Site);
  SetHttpOffline(true);
  // The first load is where the records came from, the second 50 m beside it. Each one reports
  // false for lack of answers, yet it has to build the street and respect both edits.
  for (const float east : {0.0f, 50.0f}) {
    SCOPED_TRACE(east);
    EXPECT_FALSE(LoadAt(east));
    ExpectStreet();
    EXPECT_FALSE(Find("Hydrant 4"));
    EXPECT_TRUE(Find(valve->Title));
    EXPECT_GT(Tags(), 0);
    // Offline, no tag can be added, but those too far from the new centre may drop out.
    EXPECT_LE(Tags(), tags);
  }
  EXPECT_FALSE(Placemarks->MayLackPlacemarksNear(Location->GetUserLocation()));
  Scene->GetLandscapeProvider().CustomElevationProvider = Guid::New();  // which has sent nothing
  EXPECT_FALSE(LoadAt(50));
  ExpectStreet(0.5f);  // on level ground, though the street slopes
  Scene->GetLandscapeProvider().CustomElevationProvider.reset();
  EXPECT_FALSE(LoadAt(50));
  // This point is 30 m beyond the place of the last load at 50 m. Records may be missing there,
  // although none were at the user's own position.
  EXPECT_TRUE(Placemarks->MayLackPlacemarksNear(Location->GetLocation({80, 0, 0})));

  auto& layers = SingletonOf<SceneLayersManager>();
  const std::vector<Guid> all = layers.GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  // Switching the layers off empties the scene at once. Switching them on again has to bring the
  // records back without a single answer.
  layers.SetActiveLayersForGroup(LayersGroup::All, {});
  EXPECT_EQ(Count(), 0u);
  layers.SetActiveLayersForGroup(LayersGroup::All, all);
  Wait(2);
  ExpectStreet();

  SetHttpOffline(false);
  EXPECT_TRUE(Rig.RunUntil([&] { return Placemarks->IsComplete(); }));
  EXPECT_TRUE(Find("Hydrant 4"));  // as the organisation has never heard of its end

  SetHttpOffline(true);
  // The company is copied, so whoever holds the old one still sees the old team. The network is
  // already off, so anything that appeared now could only be a record of the other team.
  const auto other = std::make_shared<CompanyViewModel>(*Company);
  other->TeamSlug = "field";
  Company = other;
  Session->SetProperty("ActiveCompany", CompanyPtr(other));
  EXPECT_FALSE(Load());
  EXPECT_EQ(Count(), 0u);
  EXPECT_EQ(Tags(), 0);
}

// The second load, at 60 m, drops records near -80 m. Walking back has to restore them, and the
// tag, without the network.
TEST_F(KnownTest, WhoCalibratesInADeadSpotAndWalksBackFindsWhatHeKnows) {
  ASSERT_TRUE(Load());
  const auto tag = std::make_shared<TagViewModel>();
  tag->Id = Guid::New();
  tag->GeoLocation = {PlaceAt(-70).Latitude, PlaceAt(-70).Longitude, 0};
  Scene->CreateTag(tag, PlaceAt(-70), Site);
  // Counts the point records less than 25 m from the place 80 m to the west. Lines are left out,
  // because they have no single position to measure from.
  const auto near = [&] {
    return std::ranges::count_if(Placemarks->GetAllPlacemasks(), [&](const PlacemarkRefPtr& one) {
      const PlacemarkBaseDataViewModel& record = *one->PlacemarkViewModel;
      return record.IsPoint() && GpsUtils::GetDistance(PlaceAt(-80), {record.Latitude, record.Longitude}) < 25;
    });
  };
  const auto known = near();
  ASSERT_GT(known, 5);
  SetHttpOffline(true);
  EXPECT_FALSE(LoadAt(60));
  // The new centre is 140 m from the counted place. If nothing had vanished there, the equal count
  // at the end would prove nothing.
  ASSERT_LT(near(), known);
  Eye->SetPosition({-60, 0, 0});
  Wait(8);
  EXPECT_EQ(near(), known);
  EXPECT_TRUE(Scene->GetTagById(tag->Id));
}

// What lies near him is built first. He walks on into a dead spot before the mains have their turn.
TEST_F(KnownTest, NoPipeStandsTwiceWhereALoadHasEndedEarly) {
  // The number of frames between the answer and the loss of the network decides how much has been
  // built by then, so each pass interrupts the work at another point.
  for (const int frames : {0, 1, 2, 4}) {
    SCOPED_TRACE(frames);
    // The pass before has ended offline.
    SetHttpOffline(false);
    LoadAt(-140);
    // Counted before the walk, so that only an answer to the new position ends the wait below.
    const int answers = Rig.LogCount("placemarks from server");
    Eye->SetPosition({-20, 0, 80});
    ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("placemarks from server") > answers; }));
    Rig.RunFrames(frames);
    SetHttpOffline(true);
    Eye->SetPosition({40, 0, 80});
    Wait(10);
    std::set<std::string> pipes;
    for (const PlacemarkRefPtr& one : Placemarks->GetAllPlacemasks())
      if (one->PlacemarkViewModel->IsLine()) {
        // The insertion reports false if the id is already in the set, which means that a second
        // object shows the same pipe.
        EXPECT_TRUE(pipes.insert(one->PlacemarkViewModel->UniqueId()).second) << one->PlacemarkViewModel->Title;
      }
    // With no pipes at all, the check for duplicates would pass as well.
    EXPECT_GT(pipes.size(), 10u);
  }
}

struct BarsWithoutAnswersTest : KnownTest {
  BarsWithoutAnswersTest() : KnownTest(0.5) {}
};

// The answers are delayed by 300 s and the test waits only 8 s, so the load can complete only by
// giving up on them.
TEST_F(BarsWithoutAnswersTest, FiveSecondsOfSilenceAreEnough) {
  auto& overlay = SceneObject::Create("Loader")->Add<LoaderController>();
  Scene->Loader = Placemarks->Loader = &overlay;
  ASSERT_TRUE(Load());
  Server.Fail({.DelaySeconds = 300});
  // The load runs beside the test instead of being awaited, so that its state can be looked at
  // after a fixed time.
  const Task<bool> loading(Scene->LoadSceneAfterProcessesStop(AtSite()));
  RunCoroutine(loading, *Owner);
  Wait(8);
  EXPECT_TRUE(loading.IsCompleted());
  EXPECT_FALSE(overlay.IsShown());
  ExpectStreet();
  Server.ClearFaults();
  // No new load is requested here. The scene has to fetch the rest by itself once the server
  // answers.
  EXPECT_TRUE(Rig.RunUntil([&] { return Placemarks->IsComplete(); }));
}

// Nothing of its gas lies in this street.
struct StreetWithoutGas : SiteFiles {
  // The team has a gas layer, but the only pipe is in the water layer. Silence about gas therefore
  // cannot be told from a street without any.
  StreetWithoutGas()
      : SiteFiles("site 51.5 -0.12 40",
                  "layer gas \"Gas\" FDD835 absolute\nlayer water \"Water\" 1E88E5 relative\n"
                  "team acme north \"North\" gas water\npipe water \"Water main\" 1 0 0 0.2 1 -200 4 200 4") {}
};
// Base classes are constructed in the order of this list. StreetWithoutGas must come first,
// because SceneTest's constructor is given its Site.
struct SilentStreetTest : StreetWithoutGas, SceneTest {
  SilentStreetTest() : SceneTest(StreetWithoutGas::Site, 0.5) {}
};

TEST_F(SilentStreetTest, NobodyWaitsLongForWhatMayNotExist) {
  auto& overlay = SceneObject::Create("Loader")->Add<LoaderController>();
  Placemarks->Loader = &overlay;
  ASSERT_TRUE(Load());
  Server.Fail({.DelaySeconds = 300});
  Eye->SetPosition({60, 0, 0});
  Wait(10);
  // The scene is switched off and on while answers are still outstanding, which must not bring the
  // overlay back.
  Scene->DisableScene();  // he looks at his films
  Wait(2);
  Scene->EnableScene();
  Wait(8);
  EXPECT_TRUE(Find("Water main"));
  EXPECT_FALSE(overlay.IsShown());
  Server.ClearFaults();
}

TEST_F(KnownTest, OnlyTheSourceThatIsAwayIsAskedAgain) {
  Server.CloseSource("sewer");
  EXPECT_FALSE(Load());
  EXPECT_TRUE(Placemarks->MayLackPlacemarksNear(Site));
  Wait(30);
  // Counted after a pause of 30 s, so the first load and its early repetitions are left out. Each
  // step of 50 m then goes beyond the 45 m that a load serves.
  const int before = Requested("/placemarks/inradius");
  for (int i = 1; i <= 4; ++i) {
    Eye->SetPosition({50.0f * static_cast<float>(i), 0, 0});
    Wait(10);
  }
  EXPECT_TRUE(Find("Water main"));
  EXPECT_LE(Requested("/placemarks/inradius") - before, 4 + 4 + 2);  // each load, the source, and that twice again
}

TEST_F(KnownTest, ACardThatHeHasReadOpensAgainInADeadSpot) {
  auto& cards = SceneObject::Create("Cards")->Add<PlacemarkApiFacade>(Server.Url(), SessionProperties());
  ASSERT_TRUE(Load());
  const PlacemarkPtr record = Find("Hydrant 4")->PlacemarkViewModel;
  // Waits for the request to end and tells whether it succeeded. Offline, it can succeed only with
  // a card that was kept.
  const auto isRead = [&] {
    return !Run(cards.GetPlacemark("acme", "north", record->DataSourceSlug, record->Id)).IsFaulted();
  };
  ASSERT_TRUE(isRead());
  SetHttpOffline(true);
  Eye->SetPosition({50, 0, 0});
  Wait(5);
  EXPECT_TRUE(isRead());
  SetHttpOffline(false);
  // Once the records are complete again, the kept card no longer counts, so the next reading
  // without a network has to fail.
  ASSERT_TRUE(Rig.RunUntil([&] { return Placemarks->IsComplete(); }));
  SetHttpOffline(true);
  EXPECT_FALSE(isRead());  // a colleague may have changed it
}

TEST_F(KnownTest, WhatWasReadLongAgoIsReadAnewWithoutAWord) {
  const auto toasts = SceneObject::Create("Toasts");
  BuildNotificationArea(*toasts);
  // Loads the scene and looks for the notification in each frame, since it may be gone by the end
  // of the load. Once seen, it stays noted.
  const auto tellsOfItsSearch = [&] {
    const Task<bool> loading(Scene->LoadSceneAfterProcessesStop(AtSite()));
    RunCoroutine(loading, *Owner);
    bool isTold = false;
    EXPECT_TRUE(Rig.RunUntil([&] {
      isTold |= toasts->FindChild("InfoNotification") != nullptr;
      return loading.IsCompleted();
    }));
    return isTold;
  };
  EXPECT_TRUE(tellsOfItsSearch());
  const PlacemarkBaseDataViewModel record = *Find("Hydrant 4")->PlacemarkViewModel;
  const std::string deletions = Format("/companies/acme/teams/north/sources/{0}/layer/{1}/placemarks/{2}/deletions",
                                       record.DataSourceSlug, record.FeatureLayerConfigurationId, record.Id);
  // The deletion goes straight to the server, so the scene can learn of it only by asking again.
  EXPECT_EQ(Server.Ask("POST", deletions, "{}").Status, 204);
  // After 49 minutes the known records still serve: no second request is made and the deleted
  // hydrant stands. Two minutes later they are read again, so the limit lies between these times.
  Rig.AdvanceWithoutFrames(49 * 60);
  EXPECT_FALSE(tellsOfItsSearch());
  EXPECT_EQ(Requested("/placemarks/inradius"), 1);
  EXPECT_TRUE(Find("Hydrant 4"));

  Rig.AdvanceWithoutFrames(2 * 60);
  EXPECT_FALSE(tellsOfItsSearch());
  EXPECT_EQ(Requested("/placemarks/inradius"), 2);
  EXPECT_FALSE(Find("Hydrant 4"));
  SetHttpOffline(true);
  // Without a network, even records that are a day old are better than an empty street.
  Rig.AdvanceWithoutFrames(24 * 3600);
  EXPECT_FALSE(Load());
  ExpectStreet();
}

// A receiver sets right what the organisation's terrain has wrong, and the ellipsoid with it.
TEST_F(KnownTest, WhatWasJudgedByAHeightIsJudgedAnewOnceThatHasChanged) {
  ASSERT_TRUE(Load());
  const int searches = Requested("/placemarks/inradius");
  const PlacemarkRefPtr gas = Find("Gas main"), water = Find("Water main");
  EXPECT_TRUE(gas->IsUnderground());
  // The main's centre is about 0.8 m deep, so after this lift it is still about 0.65 m below the
  // ground. Its object must stay the same one.
  Scene->LiftEllipsoidalRoot(0.15f);
  Wait(25);
  EXPECT_EQ(Find("Gas main"), gas);
  SetHttpOffline(true);
  // This metre brings the main at least 0.2 m above the ground, so it has to be judged again. The
  // water main is recorded by its depth and keeps its object. All of this works from known
  // records, without another search.
  Scene->LiftEllipsoidalRoot(1);
  Wait(5);
  EXPECT_FALSE(Find("Gas main")->IsUnderground());
  EXPECT_EQ(Find("Water main"), water);
  EXPECT_EQ(Requested("/placemarks/inradius"), searches);
}

// Tags reach 100 m from the middle of a load, and it serves for 45.
TEST_F(KnownTest, AllIsLoadedRoundOneCentre) {
  ASSERT_TRUE(Load());
  const int tags = Tags();
  // 43 m is within the 45 m, so the old centre stays. Tags gathered round the new position would
  // differ in number, and a new search would raise the count of requests.
  ASSERT_TRUE(LoadAt(43));
  EXPECT_EQ(Tags(), tags);
  EXPECT_EQ(Requested("/placemarks/inradius"), 1);
}

}  // namespace
}  // namespace plom

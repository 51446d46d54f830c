// What the user does while the scene loads, and what the network does to it.
#include "SceneRig.h"
#include "VertexRenderer.h"

namespace plom {
namespace {

// Drives a scene frame by frame against a demo server and changes something while records are
// being fetched or built: the user's position, the active layers, the company, the render mode or
// the server's answers. A load is either run to its end with Load() or started as a coroutine, so
// that the test can act between its frames; moving the eye makes the scene reload by itself. The
// tests then compare what stands, how often the server was searched and what was logged. The later
// fixtures bring their own site files, whose regular rows make the expected counts computable.
class MeanwhileTest : public SceneTest {
 protected:
  std::vector<Guid> Active() const {
    return SingletonOf<SceneLayersManager>().GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  }
  static void Show(const std::vector<Guid>& layers) {
    SingletonOf<SceneLayersManager>().SetActiveLayersForGroup(LayersGroup::All, layers);
  }
  bool RunUntilLogged(std::string_view text) {
    // Earlier lines are dropped first, so the message of a previous load cannot satisfy the wait.
    Rig.ClearLog();
    return Rig.RunUntil([&] { return Rig.LogCount(text) > 0; });
  }
};

TEST_F(MeanwhileTest, HidingTheSceneDuringItsFirstLoadCostsNothing) {
  // The task advances as the rig runs frames, so the calls below fall into the middle of the load.
  const Task<bool> loading(Scene->LoadSceneAfterProcessesStop(AtSite()));
  RunCoroutine(loading, *Owner);
  Scene->DisableScene();
  Rig.RunFrames(2);
  Scene->EnableScene();
  ASSERT_TRUE(Rig.RunUntil([&] { return loading.IsCompleted(); }));
  EXPECT_TRUE(loading.Result());
  Rig.Wait(2);
  EXPECT_GT(Count(), 250u);
}

TEST_F(MeanwhileTest, WhatStandsAsItsRecordSaysIsKeptWhenTheUserWalksOn) {
  ASSERT_TRUE(Load());
  // Holding these pointers lets the test look at the old placemarks after the reload: one that was
  // replaced has lost its container.
  const auto standing = SingletonOf<PlacemarksManager>().GetAllPlacemasks();
  Eye->SetPosition({50, 0, 0});
  ASSERT_TRUE(RunUntilLogged("Scene preload end"));
  const auto kept = std::ranges::count_if(standing, [](const auto& one) { return bool(one->PlacemarkContainer); });
  EXPECT_GT(kept, static_cast<std::ptrdiff_t>(standing.size() / 2));
  std::set<std::string> places;  // and nothing stands twice
  // The whole record is the key, so placemarks may share a title as long as anything else in their
  // records differs.
  for (const PlacemarkRefPtr& one : SingletonOf<PlacemarksManager>().GetAllPlacemasks())
    EXPECT_TRUE(places.insert(ToJson(*one->PlacemarkViewModel)).second) << one->PlacemarkViewModel->Title;
}

TEST_F(MeanwhileTest, TheNearestStandsFirstWhateverItsKind) {
  const Task<bool> loading(Scene->LoadSceneAfterProcessesStop(AtSite()));
  RunCoroutine(loading, *Owner);
  std::size_t lines = 0;
  ASSERT_TRUE(Rig.RunUntil([&] {
    const auto standing = SingletonOf<PlacemarksManager>().GetAllPlacemasks();
    // Overwritten at each poll, so after the wait it tells how many lines stood when the count
    // first passed 20.
    lines = static_cast<std::size_t>(
        std::ranges::count_if(standing, [](const auto& one) { return one->PlacemarkViewModel->IsLine(); }));
    return standing.size() > 20;
  }));
  EXPECT_GT(lines, 2u);  // the mains at the user's feet
  Rig.RunUntil([&] { return loading.IsCompleted(); });
}

TEST_F(MeanwhileTest, LayersChosenDuringTheFirstLoadCount) {
  const std::vector<Guid> all = Active();
  // The first layer holds the water main. The search goes out for it alone, and the choice is then
  // reversed before the load ends, so the load must drop what it asked for and fetch what it did
  // not.
  Show({all[0]});
  const Task<bool> loading(Scene->LoadSceneAfterProcessesStop(AtSite()));
  RunCoroutine(loading, *Owner);
  ASSERT_TRUE(Rig.RunUntil([&] { return Requested("/placemarks/inradius") > 0; }));
  Show({all.begin() + 1, all.end()});
  ASSERT_TRUE(Rig.RunUntil([&] { return loading.IsCompleted(); }));
  Wait(2);
  EXPECT_FALSE(Find("Water main"));
  EXPECT_TRUE(Find("Sewer"));
}

TEST_F(MeanwhileTest, ALayerSwitchedOnDuringAReloadStandsRoundTheNewPlace) {
  ASSERT_TRUE(Load());
  const std::vector<Guid> all = Active();
  Show({all[0]});
  Eye->SetPosition({100, 0, 0});
  ASSERT_TRUE(RunUntilLogged("Scene preload start"));
  // By now the reload has begun without the sewer's layer, so the sewer has to be added for the
  // new position and not for the one the last finished load used.
  Show(all);
  ASSERT_TRUE(Rig.RunUntil([&] { return Find("Sewer") != nullptr; }));
  Rig.Wait(3);
  const PlacemarkRefPtr sewer = Find("Sewer");
  ASSERT_TRUE(sewer);
  float west = 0;
  // Starting from 0, the minimum moves only for vertices west of the origin; a sewer without any
  // would leave 0 and fail the check below.
  for (const Vector3& vertex : sewer->Placemark().Get<VertexRenderer>()->Vertices()) west = std::min(west, vertex.x);
  // The pipe is cut about 119 m west of the user, which gives -19 for a user at 100. Built round
  // the old place it would reach to about -119.
  EXPECT_NEAR(west, 100 - 119, 1);
}

TEST_F(MeanwhileTest, ALayerWhoseSearchFailedIsAskedForAgain) {
  const std::vector<Guid> all = Active();
  Show({all[0]});
  ASSERT_TRUE(Load());
  EXPECT_FALSE(Find("Sewer"));
  // Two failures use up the fault, so a later repeat succeeds without any further action by the
  // user.
  Server.Fail({.Path = "/placemarks/inradius", .Status = 500, .Times = 2});
  Show(all);
  Rig.Wait(15);
  EXPECT_FALSE(Find("Sewer"));
  EXPECT_TRUE(Rig.RunUntil([&] { return Find("Sewer") != nullptr; }));
}

TEST_F(MeanwhileTest, AnotherCompanyIsNotAskedForTheLayersOfTheFirst) {
  const std::vector<Guid> all = Active();
  Show({all[0]});
  ASSERT_TRUE(Load());
  // One failure leaves a repeat pending for the layers just switched on. The company changes
  // before it is due.
  Server.Fail({.Path = "/placemarks/inradius", .Status = 500, .Times = 1});
  const int before = Requested("/placemarks/inradius");
  Show(all);
  ASSERT_TRUE(Rig.RunUntil([&] { return Requested("/placemarks/inradius") > before; }));
  Rig.Wait(0.4);

  const auto other = std::make_shared<CompanyViewModel>(*Company);
  // A new Id makes the copy another company, and a single layer sets its choice apart from the
  // first one's.
  other->Id = Guid::New();
  other->Layers.resize(1);
  Session->SetProperty("ActiveCompany", CompanyPtr(other));
  Session->SetProperty("ActiveCompanyId", other->Id);
  ASSERT_TRUE(Load());
  // Taken after the load, so the new company's own search is included and any further one would be
  // the old company's repeat.
  const int searches = Requested("/placemarks/inradius");
  Rig.Wait(15);
  EXPECT_EQ(Requested("/placemarks/inradius"), searches);
}

// A company's records may come from several sources.
TEST_F(MeanwhileTest, WhatASourceThatIsAwayHasOnRecordIsNotTakenForGone) {
  Server.CloseSource("sewer");
  // The load reports failure because one source did not answer, yet what the other sources sent is
  // shown.
  EXPECT_FALSE(Load());
  EXPECT_FALSE(Find("Sewer"));
  EXPECT_TRUE(Find("Water main"));
  Server.ClearFaults();
  EXPECT_TRUE(Rig.RunUntil([&] { return Find("Sewer") != nullptr; }));

  // This time the sewer already stands when its source goes away, so the reload has to keep it
  // although no answer confirms it.
  Server.CloseSource("sewer");
  Eye->SetPosition({50, 0, 0});
  ASSERT_TRUE(RunUntilLogged("Scene preload end"));
  EXPECT_TRUE(Find("Sewer"));
  const auto all = Placemarks->GetAllPlacemasks();
  const auto isFar = [](const PlacemarkRefPtr& one) {
    // With the user at 50, points west of -75 count as far.
    return one->PlacemarkViewModel->IsPoint() && one->Placemark().Position().x < 50 - 125;
  };
  EXPECT_EQ(std::ranges::count_if(all, isFar), 0);  // what lies out of reach has gone all the same
  Wait(60);
  std::optional<std::vector<Guid>> asked;
  // Each match overwrites the last, so the check is on the most recent search: a repeat that names
  // just the layer still lacking.
  for (const DemoServer::Request& request : Server.Requests())
    if (request.Target.find("/placemarks/inradius") != std::string::npos)
      asked = FromJson<PlacemarkSearchInRadiusRequest>(request.Body).Layers;
  EXPECT_EQ(asked->size(), 1u);  // the others are known
  Server.ClearFaults();
  // Long enough for the next repeat to find the source back; the two minutes after it must then
  // pass without a search.
  Wait(65);
  const int searches = Requested("/placemarks/inradius");
  Wait(120);
  EXPECT_EQ(Requested("/placemarks/inradius"), searches);  // all is known again
}

TEST_F(MeanwhileTest, WhatIsSwitchedOffWhileOthersAreMissingStaysOff) {
  const std::vector<Guid> all = Active();
  Server.CloseSource("sewer");
  EXPECT_FALSE(Load());
  const int searches = Requested("/placemarks/inradius");
  // Passing the count taken after the load proves that a repeat is under way when the layers are
  // switched off.
  ASSERT_TRUE(Rig.RunUntil([&] { return Requested("/placemarks/inradius") > searches; }));  // layer by layer
  Show({all.front()});
  Wait(10);
  const auto standing = Placemarks->GetAllPlacemasks();
  // An empty scene would let the loop below pass without checking anything.
  EXPECT_FALSE(standing.empty());
  for (const PlacemarkRefPtr& one : standing) EXPECT_EQ(one->PlacemarkViewModel->SceneLayer, all.front());
}

struct SilentNetworkTest : SceneTest {
  SilentNetworkTest() : SceneTest({}, 1) {}
};

TEST_F(SilentNetworkTest, NobodyWaitsForTagsAndModelsToUseTheScene) {
  // Both answers are held back for five minutes, so a load that waited for them could not end in
  // the usual time.
  Server.Fail({.Path = "/tags/inradius", .DelaySeconds = 300});
  Server.Fail({.Path = "/resource/Mesh", .DelaySeconds = 300});
  ASSERT_TRUE(Load());
  EXPECT_FALSE(Scene->IsClearScene());
  Eye->SetPosition({50, 0, 0});
  ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("Scene preload end") == 1; }));
  Server.ClearFaults();
  constexpr double HOUR = 3600;  // of the virtual clock, which no longer waits for these answers
  EXPECT_TRUE(Rig.RunUntil([&] { return Scene->GetTagsRootContainer().ChildCount() > 0; }, HOUR));
  EXPECT_TRUE(
      Rig.RunUntil([&] { return FindDeepChild(Scene->GetEllipsoidalBimContainer(), "house") != nullptr; }, HOUR));
}

TEST_F(MeanwhileTest, EarlierLiftsDoNotCountWithoutTerrain) {
  ASSERT_TRUE(Load());
  // If this lift were carried over, the hydrant would stand half a metre off, far beyond the
  // tolerance of 1 cm.
  Scene->LiftSceneRoot(0.5f);
  Scene->GetLandscapeProvider().CustomElevationProvider = Guid::New();  // who has sent nothing before
  Server.Fail({.Path = "/tiledata/", .Status = 500});
  EXPECT_FALSE(Load());
  Rig.RunFrames(2);
  ASSERT_TRUE(Find("Hydrant 4"));
  EXPECT_NEAR(Find("Hydrant 4")->Placemark().Position().y, -USER_HEIGHT, 0.01f);
}

// A flat site by the sea, whose ground is exactly as high as the ellipsoid, and where longitudes begin anew.
struct IslandFiles : SiteFiles {
  IslandFiles()
      : SiteFiles("site 51.5 179.9995 0",
                  "layer water \"Water\" 1E88E5 absolute\nteam acme north \"North\" water\n"
                  "pipe water \"Water main\" 1 0 0 0.3 1.2 -90 0 90 0\n"
                  "object water \"Valve\" 9 20 0 Cylinder 0.3 0.3 0 -80 10") {}
};
// Bases are constructed in the order listed, so the files exist before SceneTest is given their
// site.
struct IslandTest : IslandFiles, SceneTest {
  IslandTest() : SceneTest(IslandFiles::Site) {}
};

TEST_F(IslandTest, TheSceneGoesOnAcrossTheAntimeridian) {
  ASSERT_TRUE(Load());
  // One pipe and nine valves.
  EXPECT_EQ(Count(), 10u);
  Vector3 west(0), east(0);
  for (const Vector3& vertex : Find("Water main")->Placemark().Get<VertexRenderer>()->Vertices()) {
    west = glm::min(west, vertex);
    east = glm::max(east, vertex);
  }
  EXPECT_NEAR(west.x, -90, 0.1f);
  EXPECT_NEAR(east.x, 90, 0.1f);
  // At this latitude 0.0005 degrees of longitude are about 35 m, so 30 and 40 lie on either side
  // of the antimeridian.
  for (const float place : {-200.0f, 30.0f, 40.0f, 200.0f})
    EXPECT_TRUE(Scene->GetLandscape().FindSurfacePoint({place, 0, 0})) << place;
  // The origin is at the user's eye, so the ground lies USER_HEIGHT below it and has the height 0.
  EXPECT_NEAR(Scene->GetEllipsoidalHeightOfThePoint({0, -USER_HEIGHT, 0}, 9), 0, 1e-3);

  const int searches = Requested("/placemarks/inradius");
  Rig.Wait(30);
  EXPECT_EQ(Requested("/placemarks/inradius"), searches);  // 0 is a height
}

// A valve every 40 cm along a flat street: 600 are in reach, and take 60 frames.
struct RowFiles : SiteFiles {
  explicit RowFiles(const std::string& row)
      : SiteFiles("site 51.5 -0.1 46",
                  "layer water \"Water\" 1E88E5 relative\nteam acme north \"North\" water\n" + row) {}
};
struct RowTest : RowFiles, SceneTest {
  // 1500 valves at 0.4 m run from -300 to 299.6, so the row goes on well beyond reach on both
  // sides of the places the tests use.
  explicit RowTest(const std::string& row = "object water \"Valve\" 1500 0.4 0 Cylinder 0.3 0.3 0 -300 3")
      : RowFiles(row), SceneTest(RowFiles::Site) {}
  using Placed = std::vector<PlacemarkRefPtr>;
  Placed Near(float metres) const {
    Placed near = Placemarks->GetAllPlacemasks();
    std::erase_if(near, [&](const PlacemarkRefPtr& one) {
      return std::abs(one->Placemark().Position().x - Eye->Position().x) > metres;
    });
    return near;
  }
  // Frames of a slow phone until that holds.
  template <class Condition>
  int FramesUntil(Condition condition) {
    // The condition is tested before each frame, so one that already holds costs none. The cap
    // ends a wait that would never be met and leaves the failure to the caller's next check.
    int frames = 0;
    for (; frames < 1000 && !condition(); ++frames) Rig.RunFrames(1, 0.2);
    return frames;
  }
};

TEST_F(RowTest, WhoWalksOnDuringALoadFindsWhatIsNearHim) {
  const Task<bool> loading(Scene->LoadSceneAfterProcessesStop(AtSite()));
  RunCoroutine(loading, *Owner);
  FramesUntil([&] { return Count() > 100; });
  Eye->SetPosition({100, 0, 0});
  // Fifteen valves lie within 3 m: seven on each side and one at the user's feet.
  FramesUntil([&] { return Near(3).size() > 10; });
  EXPECT_LT(Count(), 200u);  // the other 500 about the old place were never begun
  EXPECT_TRUE(loading.IsCompleted());
  FramesUntil([&] { return Rig.LogCount("Scene preload end") > 0; });
  // A reach of 120 m is 300 steps each way; without the two valves exactly at the limit, 2 * 299 +
  // 1 = 599 remain.
  EXPECT_EQ(Count(), 599u);
  EXPECT_EQ(Near(120).size(), Count());  // what is out of reach has gone
}

TEST_F(RowTest, ALoadThatEndedEarlyIsFinishedWhereverTheUserIs) {
  const Task<bool> loading(Scene->LoadSceneAfterProcessesStop(AtSite()));
  RunCoroutine(loading, *Owner);
  FramesUntil([&] { return Count() > 100; });
  Eye->SetPosition({50, 0, 0});  // by a wrong fix
  FramesUntil([&] { return loading.IsCompleted(); });
  Eye->SetPosition({0, 0, 0});
  EXPECT_LT(Count(), 200u);
  FramesUntil([&] { return Placemarks->IsComplete(); });
  EXPECT_EQ(Count(), 599u);
  // The rest is built from the answer already received, without a second search.
  EXPECT_EQ(Requested("/placemarks/inradius"), 1);
}

TEST_F(RowTest, WhatAnEndedLoadHasNotReplacedStaysUntilTheNextOne) {
  ASSERT_TRUE(Load());
  const Placed before = Placemarks->GetAllPlacemasks();
  // Placemarks that match their records would be kept by a reload. This change makes each of them
  // due for replacement.
  for (const PlacemarkRefPtr& one : before) one->PointsWithoutTerrain = 5;  // as if it had come since
  const auto isOld = [&](const PlacemarkRefPtr& one) { return std::ranges::find(before, one) != before.end(); };
  std::size_t fewest = SIZE_MAX;
  // Ten slow frames build about 100 of 600 valves, so the move to 100 ends the load at 50 before
  // it has replaced everything.
  for (const float east : {50, 100}) {
    Eye->SetPosition({east, 0, 0});
    const int loads = Rig.LogCount("Scene preload start");
    FramesUntil([&] { return Rig.LogCount("Scene preload start") > loads; });
    for (int i = 0; i < 10; ++i) {
      Rig.RunFrames(1, 0.2);
      fewest = std::min(fewest, Near(15).size());
    }
  }
  // 75 valves fit within 15 m, 37 on each side and one in the middle. A load that cleared the old
  // ones before building the new would drop far below that.
  EXPECT_GT(fewest, 70u);
  FramesUntil([&] { return Rig.LogCount("Scene preload end") == 2; });
  const Placed now = Placemarks->GetAllPlacemasks();
  EXPECT_EQ(now.size(), 599u);
  EXPECT_EQ(std::ranges::count_if(now, isOld), 0);
}

// A shaft every 10 cm.
struct BuriedRowTest : RowTest {
  // 3000 shafts at 0.1 m cover -150 to 150, of which about 2400 are within 120 m of the origin.
  BuriedRowTest() : RowTest("manhole water \"Manhole\" 3000 0.1 0 ManholeSymmetric 0.6 1.8 -150 3") {}
  static std::size_t CountIn(RenderMode mode, const Placed& placed) {
    return static_cast<std::size_t>(std::ranges::count_if(placed, [&](const PlacemarkRefPtr& one) {
      return one->Placemark().GetInChildren<MeshRenderer>(true)->SharedMaterial()->Shader() == ShaderOf(mode);
    }));
  }
};

TEST_F(BuriedRowTest, AmongThousandsAPitIsOpenAndClosedFirstWhereTheUserIs) {
  using enum RenderMode;
  ASSERT_TRUE(Load());
  ASSERT_GT(Count(), 2000u);
  Eye->SetPosition({45, 0, 0});
  const Placed near = Near(20);
  // No frame runs between the mode change and the first two checks: the shafts near the user
  // change at once, while the rest are left for later frames.
  for (const RenderMode mode : {PitViewClippingMode, PortalMode, TransparentMode}) {  // each before the last is done
    SCOPED_TRACE(ToText(mode));
    Scene->SetRenderMode(mode, true);
    EXPECT_EQ(CountIn(mode, near), near.size());
    EXPECT_LT(CountIn(mode, Placemarks->GetAllPlacemasks()), Count());
    const auto record = std::make_shared<PlacemarkBaseDataViewModel>(*near.front()->PlacemarkViewModel);
    // A new Id keeps the added shaft from being taken for the one it was copied from.
    record->Id = ToText(mode);
    const Placed built{Placemarks->AddPlacemark(record, SceneTest::Site)};
    EXPECT_EQ(CountIn(mode, built), 1u);
    Rig.RunFrames();
    // The frame must not undo the near shafts or the one added in mid-change.
    EXPECT_EQ(CountIn(mode, near) + CountIn(mode, built), near.size() + 1);
  }
  Rig.RunFrames(5);
  EXPECT_EQ(CountIn(TransparentMode, Placemarks->GetAllPlacemasks()), Count());
}

}  // namespace
}  // namespace plom

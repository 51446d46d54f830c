// Tests what happens if the user changes something during a load, or if the network fails.
#include "SceneRig.h"
#include "VertexRenderer.h"

namespace plom {
namespace {

class SceneLoadingTest : public SceneTest {
 protected:
  std::vector<Guid> ActiveLayers() const {
    return SingletonOf<SceneLayersManager>().GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  }
  static void SetActiveLayers(const std::vector<Guid>& layers) {
    SingletonOf<SceneLayersManager>().SetActiveLayersForGroup(LayersGroup::All, layers);
  }
  bool RunUntilLogged(std::string_view text) {
    Rig.ClearLog();
    return Rig.RunUntil([&] { return Rig.LogCount(text) > 0; });
  }
};

TEST_F(SceneLoadingTest, HidingSceneKeepsFirstLoadRunning) {
  const Task<bool> loading(Scene->LoadSceneAfterProcessesStop(RequestAtSite()));
  RunCoroutine(loading, *Owner);
  Scene->DisableScene();
  Rig.RunFrames(2);
  Scene->EnableScene();
  ASSERT_TRUE(Rig.RunUntil([&] { return loading.IsCompleted(); }));
  EXPECT_TRUE(loading.Result());
  Rig.Wait(2);
  EXPECT_GT(PlacemarkCount(), 250u);
}

TEST_F(SceneLoadingTest, KeepsUnchangedPlacemarksOnReload) {
  ASSERT_TRUE(Load());
  const auto existingPlacemarks = SingletonOf<PlacemarksManager>().GetAllPlacemasks();
  CameraObject->SetPosition({50, 0, 0});
  ASSERT_TRUE(RunUntilLogged("Scene preload end"));
  const auto kept = std::ranges::count_if(existingPlacemarks,
                                          [](const auto& placemark) { return bool(placemark->PlacemarkContainer); });
  EXPECT_GT(kept, static_cast<std::ptrdiff_t>(existingPlacemarks.size() / 2));
  std::set<std::string> jsonTexts;  // to find duplicates, which must not exist
  for (const PlacemarkRefPtr& placemark : SingletonOf<PlacemarksManager>().GetAllPlacemasks())
    EXPECT_TRUE(jsonTexts.insert(ToJson(*placemark->PlacemarkViewModel)).second)
        << placemark->PlacemarkViewModel->Title;
}

TEST_F(SceneLoadingTest, BuildsNearestPlacemarksFirst) {
  const Task<bool> loading(Scene->LoadSceneAfterProcessesStop(RequestAtSite()));
  RunCoroutine(loading, *Owner);
  std::size_t lines = 0;
  ASSERT_TRUE(Rig.RunUntil([&] {
    const auto existing = SingletonOf<PlacemarksManager>().GetAllPlacemasks();
    lines = static_cast<std::size_t>(
        std::ranges::count_if(existing, [](const auto& placemark) { return placemark->PlacemarkViewModel->IsLine(); }));
    return existing.size() > 20;
  }));
  EXPECT_GT(lines, 2u);  // the main pipes at the user's feet
  Rig.RunUntil([&] { return loading.IsCompleted(); });
}

TEST_F(SceneLoadingTest, AppliesLayersChosenDuringFirstLoad) {
  const std::vector<Guid> allLayers = ActiveLayers();
  SetActiveLayers({allLayers[0]});
  const Task<bool> loading(Scene->LoadSceneAfterProcessesStop(RequestAtSite()));
  RunCoroutine(loading, *Owner);
  ASSERT_TRUE(Rig.RunUntil([&] { return RequestCount("/placemarks/inradius") > 0; }));
  SetActiveLayers({allLayers.begin() + 1, allLayers.end()});
  ASSERT_TRUE(Rig.RunUntil([&] { return loading.IsCompleted(); }));
  Wait(2);
  EXPECT_FALSE(Find("Water main"));
  EXPECT_TRUE(Find("Sewer"));
}

TEST_F(SceneLoadingTest, LayerAddedDuringReloadUsesNewCentre) {
  ASSERT_TRUE(Load());
  const std::vector<Guid> all = ActiveLayers();
  SetActiveLayers({all[0]});
  CameraObject->SetPosition({100, 0, 0});
  ASSERT_TRUE(RunUntilLogged("Scene preload start"));
  SetActiveLayers(all);
  ASSERT_TRUE(Rig.RunUntil([&] { return Find("Sewer") != nullptr; }));
  Rig.Wait(3);
  const PlacemarkRefPtr sewer = Find("Sewer");
  ASSERT_TRUE(sewer);
  float west = 0;
  for (const Vector3& vertex : sewer->Placemark().Get<VertexRenderer>()->Vertices()) west = std::min(west, vertex.x);
  EXPECT_NEAR(west, 100 - 119, 1);
}

TEST_F(SceneLoadingTest, RetriesLayerAfterFailedSearch) {
  const std::vector<Guid> allLayers = ActiveLayers();
  SetActiveLayers({allLayers[0]});
  ASSERT_TRUE(Load());
  EXPECT_FALSE(Find("Sewer"));
  Server.Fail({.Path = "/placemarks/inradius", .Status = 500, .Times = 2});
  SetActiveLayers(allLayers);
  Rig.Wait(15);
  EXPECT_FALSE(Find("Sewer"));
  EXPECT_TRUE(Rig.RunUntil([&] { return Find("Sewer") != nullptr; }));
}

TEST_F(SceneLoadingTest, ChangingCompanyStopsRetries) {
  const std::vector<Guid> allLayers = ActiveLayers();
  SetActiveLayers({allLayers[0]});
  ASSERT_TRUE(Load());
  Server.Fail({.Path = "/placemarks/inradius", .Status = 500, .Times = 1});
  const int before = RequestCount("/placemarks/inradius");
  SetActiveLayers(allLayers);
  ASSERT_TRUE(Rig.RunUntil([&] { return RequestCount("/placemarks/inradius") > before; }));
  Rig.Wait(0.4);

  const auto other = std::make_shared<CompanyViewModel>(*Company);
  other->Id = Guid::New();
  other->Layers.resize(1);
  Session->SetProperty("ActiveCompany", CompanyPtr(other));
  Session->SetProperty("ActiveCompanyId", other->Id);
  ASSERT_TRUE(Load());
  const int searches = RequestCount("/placemarks/inradius");
  Rig.Wait(15);
  EXPECT_EQ(RequestCount("/placemarks/inradius"), searches);
}

// The records of a company may come from several sources.
TEST_F(SceneLoadingTest, KeepsPlacemarksOfUnavailableSource) {
  Server.CloseSource("sewer");
  EXPECT_FALSE(Load());
  EXPECT_FALSE(Find("Sewer"));
  EXPECT_TRUE(Find("Water main"));
  Server.ClearFaults();
  EXPECT_TRUE(Rig.RunUntil([&] { return Find("Sewer") != nullptr; }));

  Server.CloseSource("sewer");
  CameraObject->SetPosition({50, 0, 0});
  ASSERT_TRUE(RunUntilLogged("Scene preload end"));
  EXPECT_TRUE(Find("Sewer"));
  const auto allPlacemarks = Placemarks->GetAllPlacemasks();
  const auto isFar = [](const PlacemarkRefPtr& placemark) {
    return placemark->PlacemarkViewModel->IsPoint() && placemark->Placemark().Position().x < 50 - 125;
  };
  // Distant objects are removed even if a source is unavailable.
  EXPECT_EQ(std::ranges::count_if(allPlacemarks, isFar), 0);
  Wait(60);
  std::optional<std::vector<Guid>> lastRequestedLayers;
  for (const DemoServer::Request& request : Server.Requests())
    if (request.Target.find("/placemarks/inradius") != std::string::npos)
      lastRequestedLayers = FromJson<PlacemarkSearchInRadiusRequest>(request.Body).Layers;
  EXPECT_EQ(lastRequestedLayers->size(), 1u);  // the other layers are up to date
  Server.ClearFaults();
  Wait(65);
  const int searches = RequestCount("/placemarks/inradius");
  Wait(120);
  EXPECT_EQ(RequestCount("/placemarks/inradius"), searches);  // all layers are up to date again
}

TEST_F(SceneLoadingTest, RetryLoadsOnlyActiveLayers) {
  const std::vector<Guid> allLayers = ActiveLayers();
  Server.CloseSource("sewer");
  EXPECT_FALSE(Load());
  const int searches = RequestCount("/placemarks/inradius");
  // Waits for the first retry.
  ASSERT_TRUE(Rig.RunUntil([&] { return RequestCount("/placemarks/inradius") > searches; }));
  SetActiveLayers({allLayers.front()});
  Wait(10);
  const auto existing = Placemarks->GetAllPlacemasks();
  EXPECT_FALSE(existing.empty());
  for (const PlacemarkRefPtr& placemark : existing)
    EXPECT_EQ(placemark->PlacemarkViewModel->SceneLayer, allLayers.front());
}

struct SlowNetworkTest : SceneTest {
  SlowNetworkTest() : SceneTest({}, 1) {}
};

TEST_F(SlowNetworkTest, LoadDoesNotWaitForTagsAndModels) {
  Server.Fail({.Path = "/tags/inradius", .DelaySeconds = 300});
  Server.Fail({.Path = "/resource/Mesh", .DelaySeconds = 300});
  ASSERT_TRUE(Load());
  EXPECT_FALSE(Scene->IsClearScene());
  CameraObject->SetPosition({50, 0, 0});
  ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("Scene preload end") == 1; }));
  Server.ClearFaults();
  // A time limit of virtual seconds. The virtual clock runs on while the application waits for these late responses.
  constexpr double HOUR = 3600;
  EXPECT_TRUE(Rig.RunUntil([&] { return Scene->GetTagsRootContainer().ChildCount() > 0; }, HOUR));
  EXPECT_TRUE(
      Rig.RunUntil([&] { return FindDeepChild(Scene->GetEllipsoidalBimContainer(), "house") != nullptr; }, HOUR));
}

TEST_F(SceneLoadingTest, NewLoadUndoesEarlierSceneLift) {
  ASSERT_TRUE(Load());
  Scene->LiftSceneRoot(0.5f);
  Scene->GetLandscapeProvider().CustomElevationProvider = Guid::New();  // another source of terrain, not cached
  Server.Fail({.Path = "/tiledata/", .Status = 500});
  EXPECT_FALSE(Load());
  Rig.RunFrames(2);
  ASSERT_TRUE(Find("Hydrant 4"));
  EXPECT_NEAR(Find("Hydrant 4")->Placemark().Position().y, -USER_HEIGHT, 0.01f);
}

// A flat site at the antimeridian. Its ground is exactly at the height of the ellipsoid.
struct IslandFiles : SiteFiles {
  IslandFiles()
      : SiteFiles("site 51.5 179.9995 0",
                  "layer water \"Water\" 1E88E5 absolute\nteam acme north \"North\" water\n"
                  "pipe water \"Water main\" 1 0 0 0.3 1.2 -90 0 90 0\n"
                  "object water \"Valve\" 9 20 0 Cylinder 0.3 0.3 0 -80 10") {}
};
struct IslandTest : IslandFiles, SceneTest {
  IslandTest() : SceneTest(IslandFiles::Site) {}
};

TEST_F(IslandTest, SceneContinuesAcrossAntimeridian) {
  ASSERT_TRUE(Load());
  EXPECT_EQ(PlacemarkCount(), 10u);
  Vector3 west(0), east(0);
  for (const Vector3& vertex : Find("Water main")->Placemark().Get<VertexRenderer>()->Vertices()) {
    west = glm::min(west, vertex);
    east = glm::max(east, vertex);
  }
  EXPECT_NEAR(west.x, -90, 0.1f);
  EXPECT_NEAR(east.x, 90, 0.1f);
  for (const float place : {-200.0f, 30.0f, 40.0f, 200.0f})
    EXPECT_TRUE(Scene->GetLandscape().FindSurfacePoint({place, 0, 0})) << place;
  EXPECT_NEAR(Scene->GetEllipsoidalHeightOfThePoint({0, -USER_HEIGHT, 0}, 9), 0, 1e-3);

  const int searches = RequestCount("/placemarks/inradius");
  Rig.Wait(30);
  EXPECT_EQ(RequestCount("/placemarks/inradius"), searches);  // a height of 0 is valid and is not requested again
}

// A flat street with a valve every 40 cm. A load includes 600 of them and builds them in 60 frames.
struct ValveRowFiles : SiteFiles {
  explicit ValveRowFiles(const std::string& row)
      : SiteFiles("site 51.5 -0.1 46",
                  "layer water \"Water\" 1E88E5 relative\nteam acme north \"North\" water\n" + row) {}
};
struct ValveRowTest : ValveRowFiles, SceneTest {
  explicit ValveRowTest(const std::string& row = "object water \"Valve\" 1500 0.4 0 Cylinder 0.3 0.3 0 -300 3")
      : ValveRowFiles(row), SceneTest(ValveRowFiles::Site) {}
  using PlacemarkRefs = std::vector<PlacemarkRefPtr>;
  PlacemarkRefs Near(float metres) const {
    PlacemarkRefs near = Placemarks->GetAllPlacemasks();
    std::erase_if(near, [&](const PlacemarkRefPtr& placemark) {
      return std::abs(placemark->Placemark().Position().x - CameraObject->Position().x) > metres;
    });
    return near;
  }
  // Runs frames of 0.2 s, as on a slow phone, until the condition is true. Returns their number.
  template <class Condition>
  int FramesUntil(Condition condition) {
    int frames = 0;
    for (; frames < 1000 && !condition(); ++frames) Rig.RunFrames(1, 0.2);
    return frames;
  }
};

TEST_F(ValveRowTest, WalkingOnDuringLoadStartsNewLoad) {
  const Task<bool> loading(Scene->LoadSceneAfterProcessesStop(RequestAtSite()));
  RunCoroutine(loading, *Owner);
  FramesUntil([&] { return PlacemarkCount() > 100; });
  CameraObject->SetPosition({100, 0, 0});
  FramesUntil([&] { return Near(3).size() > 10; });
  EXPECT_LT(PlacemarkCount(), 200u);  // the other 500 round the old position were never built
  EXPECT_TRUE(loading.IsCompleted());
  FramesUntil([&] { return Rig.LogCount("Scene preload end") > 0; });
  EXPECT_EQ(PlacemarkCount(), 599u);
  EXPECT_EQ(Near(120).size(), PlacemarkCount());  // all placemarks outside the loaded area were removed
}

TEST_F(ValveRowTest, CompletesLoadThatEndedEarly) {
  const Task<bool> loading(Scene->LoadSceneAfterProcessesStop(RequestAtSite()));
  RunCoroutine(loading, *Owner);
  FramesUntil([&] { return PlacemarkCount() > 100; });
  CameraObject->SetPosition({50, 0, 0});  // so far away that the load ends early
  FramesUntil([&] { return loading.IsCompleted(); });
  CameraObject->SetPosition({0, 0, 0});
  EXPECT_LT(PlacemarkCount(), 200u);
  FramesUntil([&] { return Placemarks->IsComplete(); });
  EXPECT_EQ(PlacemarkCount(), 599u);
  EXPECT_EQ(RequestCount("/placemarks/inradius"), 1);
}

TEST_F(ValveRowTest, KeepsOldPlacemarksUntilReplaced) {
  ASSERT_TRUE(Load());
  const PlacemarkRefs before = Placemarks->GetAllPlacemasks();
  // Marks all placemarks as built without terrain, so that they are built again.
  for (const PlacemarkRefPtr& placemark : before) placemark->PointCountWithoutTerrain = 5;
  const auto isOld = [&](const PlacemarkRefPtr& placemark) {
    return std::ranges::find(before, placemark) != before.end();
  };
  std::size_t minNearbyCount = SIZE_MAX;
  for (const float east : {50, 100}) {
    CameraObject->SetPosition({east, 0, 0});
    const int loads = Rig.LogCount("Scene preload start");
    FramesUntil([&] { return Rig.LogCount("Scene preload start") > loads; });
    for (int i = 0; i < 10; ++i) {
      Rig.RunFrames(1, 0.2);
      minNearbyCount = std::min(minNearbyCount, Near(15).size());
    }
  }
  EXPECT_GT(minNearbyCount, 70u);
  FramesUntil([&] { return Rig.LogCount("Scene preload end") == 2; });
  const PlacemarkRefs now = Placemarks->GetAllPlacemasks();
  EXPECT_EQ(now.size(), 599u);
  EXPECT_EQ(std::ranges::count_if(now, isOld), 0);
}

// A street with a manhole every 10 cm.
struct ManholeRowTest : ValveRowTest {
  ManholeRowTest() : ValveRowTest("manhole water \"Manhole\" 3000 0.1 0 ManholeSymmetric 0.6 1.8 -150 3") {}
  static std::size_t CountIn(RenderMode mode, const PlacemarkRefs& placemarks) {
    return static_cast<std::size_t>(std::ranges::count_if(placemarks, [&](const PlacemarkRefPtr& placemark) {
      return placemark->Placemark().GetInChildren<MeshRenderer>(true)->SharedMaterial()->Shader() == ShaderOf(mode);
    }));
  }
};

TEST_F(ManholeRowTest, PitChangesNearestPlacemarksFirst) {
  using enum RenderMode;
  ASSERT_TRUE(Load());
  ASSERT_GT(PlacemarkCount(), 2000u);
  CameraObject->SetPosition({45, 0, 0});
  const PlacemarkRefs near = Near(20);
  // Sets each mode while some placemarks are still drawn in the previous one.
  for (const RenderMode mode : {PitViewClippingMode, PortalMode, TransparentMode}) {
    SCOPED_TRACE(ToText(mode));
    Scene->SetRenderMode(mode, true);
    EXPECT_EQ(CountIn(mode, near), near.size());
    EXPECT_LT(CountIn(mode, Placemarks->GetAllPlacemasks()), PlacemarkCount());
    const auto record = std::make_shared<PlacemarkBaseDataViewModel>(*near.front()->PlacemarkViewModel);
    record->Id = ToText(mode);
    const PlacemarkRefs built{Placemarks->AddPlacemark(record, SceneTest::Site)};
    EXPECT_EQ(CountIn(mode, built), 1u);
    Rig.RunFrames();
    EXPECT_EQ(CountIn(mode, near) + CountIn(mode, built), near.size() + 1);
  }
  Rig.RunFrames(5);
  EXPECT_EQ(CountIn(TransparentMode, Placemarks->GetAllPlacemasks()), PlacemarkCount());
}

}  // namespace
}  // namespace plom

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
  // Clears the log first, so that only messages written after the call count. Returns false if the
  // text does not appear before the timeout.
  bool RunUntilLogged(std::string_view text) {
    Rig.ClearLog();
    return Rig.RunUntil([&] { return Rig.LogCount(text) > 0; });
  }
};

// The scene is hidden for two frames while the first load is running. That load must go on and
// succeed, and its placemarks must still be there two seconds later.
TEST_F(SceneLoadingTest, HidingSceneKeepsFirstLoadRunning) {
  const Task<bool> loadTask(Scene->LoadSceneAfterProcessesStop(LoadRequestAtSite()));
  RunCoroutine(loadTask, *RoutineHost);
  Scene->DisableScene();
  Rig.RunFrames(2);
  Scene->EnableScene();
  ASSERT_TRUE(Rig.RunUntil([&] { return loadTask.IsCompleted(); }));
  EXPECT_TRUE(loadTask.Result());
  Rig.Wait(2);
  EXPECT_GT(PlacemarkCount(), 250u);
}

// Moving the camera by 50 m starts a reload. The old references show which placemarks survived,
// because the container of a removed placemark is gone.
TEST_F(SceneLoadingTest, KeepsUnchangedPlacemarksOnReload) {
  ASSERT_TRUE(Load());
  const auto placemarksBeforeReload = SingletonOf<PlacemarksManager>().GetAllPlacemasks();
  CameraObject->SetPosition({50, 0, 0});
  ASSERT_TRUE(RunUntilLogged("Scene preload end"));
  const auto keptPlacemarkCount = std::ranges::count_if(
      placemarksBeforeReload, [](const auto& placemark) { return bool(placemark->PlacemarkContainer); });
  EXPECT_GT(keptPlacemarkCount, static_cast<std::ptrdiff_t>(placemarksBeforeReload.size() / 2));
  // Compares the whole record and not just its ID, because the parts of one split record can have
  // the same ID.
  std::set<std::string> jsonTexts;  // to find duplicates, which must not exist
  for (const PlacemarkRefPtr& placemark : SingletonOf<PlacemarksManager>().GetAllPlacemasks())
    EXPECT_TRUE(jsonTexts.insert(ToJson(*placemark->PlacemarkViewModel)).second)
        << placemark->PlacemarkViewModel->Title;
}

TEST_F(SceneLoadingTest, BuildsNearestPlacemarksFirst) {
  const Task<bool> loadTask(Scene->LoadSceneAfterProcessesStop(LoadRequestAtSite()));
  RunCoroutine(loadTask, *RoutineHost);
  // Holds the number of lines at the last poll, that is, when more than 20 placemarks exist but
  // the load can still be running.
  std::size_t lineCount = 0;
  ASSERT_TRUE(Rig.RunUntil([&] {
    const auto builtPlacemarks = SingletonOf<PlacemarksManager>().GetAllPlacemasks();
    lineCount = static_cast<std::size_t>(std::ranges::count_if(
        builtPlacemarks, [](const auto& placemark) { return placemark->PlacemarkViewModel->IsLine(); }));
    return builtPlacemarks.size() > 20;
  }));
  EXPECT_GT(lineCount, 2u);  // main pipes run past the user, so they are among the nearest
  // Lets the load finish, so that the test does not end in the middle of it.
  Rig.RunUntil([&] { return loadTask.IsCompleted(); });
}

TEST_F(SceneLoadingTest, AppliesLayersChosenDuringFirstLoad) {
  const std::vector<Guid> allLayers = ActiveLayers();
  SetActiveLayers({allLayers[0]});
  const Task<bool> loadTask(Scene->LoadSceneAfterProcessesStop(LoadRequestAtSite()));
  RunCoroutine(loadTask, *RoutineHost);
  // Waits until the search for the first layer has been sent, so that the change below comes too
  // late for that request. Its result must not stay in the scene, and the other layers must still
  // be loaded.
  ASSERT_TRUE(Rig.RunUntil([&] { return RequestCount("/placemarks/inradius") > 0; }));
  SetActiveLayers({allLayers.begin() + 1, allLayers.end()});
  ASSERT_TRUE(Rig.RunUntil([&] { return loadTask.IsCompleted(); }));
  Wait(2);
  EXPECT_FALSE(Find("Water main"));
  EXPECT_TRUE(Find("Sewer"));
}

TEST_F(SceneLoadingTest, LayerAddedDuringReloadUsesNewCentre) {
  ASSERT_TRUE(Load());
  const std::vector<Guid> allLayers = ActiveLayers();
  SetActiveLayers({allLayers[0]});
  CameraObject->SetPosition({100, 0, 0});
  // The layer is added after the reload has started at the new position, but before it is
  // complete.
  ASSERT_TRUE(RunUntilLogged("Scene preload start"));
  SetActiveLayers(allLayers);
  ASSERT_TRUE(Rig.RunUntil([&] { return Find("Sewer") != nullptr; }));
  // The sewer can be replaced while the load goes on, so it is looked up again after the wait.
  Rig.Wait(3);
  const PlacemarkRefPtr sewer = Find("Sewer");
  ASSERT_TRUE(sewer);
  float westEnd = 0;
  for (const Vector3& vertex : sewer->Placemark().Get<VertexRenderer>()->Vertices())
    westEnd = std::min(westEnd, vertex.x);
  // Lines are cut 119 m from the centre of the load. With the new centre at 100 m, the west end is
  // at -19 m; with the old centre it would be at -119 m.
  EXPECT_NEAR(westEnd, 100 - 119, 1);
}

TEST_F(SceneLoadingTest, RetriesLayerAfterFailedSearch) {
  const std::vector<Guid> allLayers = ActiveLayers();
  SetActiveLayers({allLayers[0]});
  ASSERT_TRUE(Load());
  EXPECT_FALSE(Find("Sewer"));
  // Two requests fail, so the layer needs at least a third one. It must still be absent after 15 s
  // and appear later without any action of the user.
  Server.AddFault({.Path = "/placemarks/inradius", .Status = 500, .Times = 2});
  SetActiveLayers(allLayers);
  Rig.Wait(15);
  EXPECT_FALSE(Find("Sewer"));
  EXPECT_TRUE(Rig.RunUntil([&] { return Find("Sewer") != nullptr; }));
}

TEST_F(SceneLoadingTest, ChangingCompanyStopsRetries) {
  const std::vector<Guid> allLayers = ActiveLayers();
  SetActiveLayers({allLayers[0]});
  ASSERT_TRUE(Load());
  Server.AddFault({.Path = "/placemarks/inradius", .Status = 500, .Times = 1});
  const int searchCountBefore = RequestCount("/placemarks/inradius");
  SetActiveLayers(allLayers);
  ASSERT_TRUE(Rig.RunUntil([&] { return RequestCount("/placemarks/inradius") > searchCountBefore; }));
  // Gives the failed response time to arrive, so that the company changes while a retry is due.
  Rig.Wait(0.4);

  // Works on a copy, so that the shared company keeps its layers. The new ID makes it a different
  // company, and both session properties must be changed together to match.
  const auto companyWithOneLayer = std::make_shared<CompanyViewModel>(*Company);
  companyWithOneLayer->Id = Guid::New();
  companyWithOneLayer->Layers.resize(1);
  Session->SetProperty("ActiveCompany", CompanyPtr(companyWithOneLayer));
  Session->SetProperty("ActiveCompanyId", companyWithOneLayer->Id);
  ASSERT_TRUE(Load());
  const int searchCount = RequestCount("/placemarks/inradius");
  // A retry left over from the previous company would raise the number of searches during this
  // time.
  Rig.Wait(15);
  EXPECT_EQ(RequestCount("/placemarks/inradius"), searchCount);
}

// While a data source is unavailable, its placemarks near the user stay in the scene.
TEST_F(SceneLoadingTest, KeepsPlacemarksOfUnavailableSource) {
  Server.DisableDataSource("sewer");
  // The load reports a failure although the layers of the other sources are shown.
  EXPECT_FALSE(Load());
  EXPECT_FALSE(Find("Sewer"));
  EXPECT_TRUE(Find("Water main"));
  Server.ClearFaults();
  EXPECT_TRUE(Rig.RunUntil([&] { return Find("Sewer") != nullptr; }));

  Server.DisableDataSource("sewer");
  CameraObject->SetPosition({50, 0, 0});
  ASSERT_TRUE(RunUntilLogged("Scene preload end"));
  EXPECT_TRUE(Find("Sewer"));
  const auto allPlacemarks = Placemarks->GetAllPlacemasks();
  // The camera is at 50 m, so this finds points more than 125 m west of it, that is, west of -75
  // m. The limit leaves a margin beyond the loaded area.
  const auto isDistantPoint = [](const PlacemarkRefPtr& placemark) {
    return placemark->PlacemarkViewModel->IsPoint() && placemark->Placemark().Position().x < 50 - 125;
  };
  // Distant objects are removed even if a source is unavailable.
  EXPECT_EQ(std::ranges::count_if(allPlacemarks, isDistantPoint), 0);
  // Leaves time for retries. The loop below keeps the last search, which must ask for the
  // unavailable layer alone.
  Wait(60);
  std::optional<std::vector<Guid>> lastRequestedLayers;
  for (const DemoServer::Request& request : Server.Requests())
    if (request.Target.find("/placemarks/inradius") != std::string::npos)
      lastRequestedLayers = FromJson<PlacemarkSearchInRadiusRequest>(request.Body).Layers;
  EXPECT_EQ(lastRequestedLayers->size(), 1u);  // the other layers are up to date
  Server.ClearFaults();
  // A retry must succeed within these 65 s, as no search may follow in the next 120 s.
  Wait(65);
  const int searchCount = RequestCount("/placemarks/inradius");
  Wait(120);
  EXPECT_EQ(RequestCount("/placemarks/inradius"), searchCount);  // all layers are up to date again
}

TEST_F(SceneLoadingTest, RetryLoadsOnlyActiveLayers) {
  const std::vector<Guid> allLayers = ActiveLayers();
  Server.DisableDataSource("sewer");
  EXPECT_FALSE(Load());
  const int searchCount = RequestCount("/placemarks/inradius");
  // Waits for the first retry.
  ASSERT_TRUE(Rig.RunUntil([&] { return RequestCount("/placemarks/inradius") > searchCount; }));
  // The retry has already been sent with the old choice of layers. What it returns for layers that
  // are now hidden must not be shown.
  SetActiveLayers({allLayers.front()});
  Wait(10);
  const auto shownPlacemarks = Placemarks->GetAllPlacemasks();
  // Without this check, the loop below would also pass for an empty scene.
  EXPECT_FALSE(shownPlacemarks.empty());
  for (const PlacemarkRefPtr& placemark : shownPlacemarks)
    EXPECT_EQ(placemark->PlacemarkViewModel->SceneLayer, allLayers.front());
}

struct SlowNetworkTest : SceneTest {
  SlowNetworkTest() : SceneTest({}, 1) {}
};

// The load and the reload must both end while tags and models are held back for 300 s. Once the
// delays are removed, both must still arrive.
TEST_F(SlowNetworkTest, LoadDoesNotWaitForTagsAndModels) {
  Server.AddFault({.Path = "/tags/inradius", .DelaySeconds = 300});
  Server.AddFault({.Path = "/resource/Mesh", .DelaySeconds = 300});
  ASSERT_TRUE(Load());
  EXPECT_FALSE(Scene->IsClearScene());
  CameraObject->SetPosition({50, 0, 0});
  // The log is not cleared here. A count of 1 belongs to the reload, as the first load does not
  // write this message.
  ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("Scene preload end") == 1; }));
  Server.ClearFaults();
  // This timeout is long, because the virtual clock runs on while the application waits for the delayed responses.
  constexpr double TIMEOUT_SECONDS = 3600;
  EXPECT_TRUE(Rig.RunUntil([&] { return Scene->GetTagsRootContainer().ChildCount() > 0; }, TIMEOUT_SECONDS));
  EXPECT_TRUE(Rig.RunUntil([&] { return FindDeepChild(Scene->GetEllipsoidalBimContainer(), "house") != nullptr; },
                           TIMEOUT_SECONDS));
}

TEST_F(SceneLoadingTest, NewLoadResetsHeightCorrection) {
  ASSERT_TRUE(Load());
  Scene->LiftSceneRoot(0.5f);
  Scene->GetLandscapeProvider().CustomElevationProvider = Guid::New();  // another source of terrain, not cached
  // Has no limit on the number of failures, so the second load gets no terrain. The hydrant must
  // then stand at the default ground height, USER_HEIGHT below the origin. A lift of 0.5 m left
  // over from the first load would far exceed the tolerance.
  Server.AddFault({.Path = "/tiledata/", .Status = 500});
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
// The files must be the first base class. Bases are constructed in this order, and SceneTest needs
// the finished SiteFile.
struct IslandTest : IslandFiles, SceneTest {
  IslandTest() : SceneTest(IslandFiles::SiteFile) {}
};

TEST_F(IslandTest, SceneContinuesAcrossAntimeridian) {
  ASSERT_TRUE(Load());
  // One pipe and nine valves, which stand every 20 m from -80 m to 80 m and so are all within the
  // loaded area.
  EXPECT_EQ(PlacemarkCount(), 10u);
  Vector3 westEnd(0), eastEnd(0);
  for (const Vector3& vertex : Find("Water main")->Placemark().Get<VertexRenderer>()->Vertices()) {
    westEnd = glm::min(westEnd, vertex);
    eastEnd = glm::max(eastEnd, vertex);
  }
  EXPECT_NEAR(westEnd.x, -90, 0.1f);
  EXPECT_NEAR(eastEnd.x, 90, 0.1f);
  // The antimeridian is 0.0005 degrees east of the site, which is about 35 m at this latitude. So
  // 30 m and 40 m are just on either side of it.
  for (const float metresEast : {-200.0f, 30.0f, 40.0f, 200.0f})
    EXPECT_TRUE(Scene->GetLandscape().FindSurfacePoint({metresEast, 0, 0})) << metresEast;
  EXPECT_NEAR(Scene->GetEllipsoidalHeightOfThePoint({0, -USER_HEIGHT, 0}, 9), 0, 1e-3);

  const int searchCount = RequestCount("/placemarks/inradius");
  Rig.Wait(30);
  EXPECT_EQ(RequestCount("/placemarks/inradius"), searchCount);  // no reload, as the ground's height of 0 is valid
}

// A flat street with a valve every 40 cm. A load includes 600 of them and builds them in 60 frames.
struct ValveRowFiles : SiteFiles {
  explicit ValveRowFiles(const std::string& objectsDescription)
      : SiteFiles("site 51.5 -0.1 46",
                  "layer water \"Water\" 1E88E5 relative\nteam acme north \"North\" water\n" + objectsDescription) {}
};
// As the files are the first base class, SiteFile exists before SceneTest uses it. Derived tests
// can pass another description of the objects.
struct ValveRowTest : ValveRowFiles, SceneTest {
  explicit ValveRowTest(
      const std::string& objectsDescription = "object water \"Valve\" 1500 0.4 0 Cylinder 0.3 0.3 0 -300 3")
      : ValveRowFiles(objectsDescription), SceneTest(ValveRowFiles::SiteFile) {}
  using PlacemarkRefs = std::vector<PlacemarkRefPtr>;
  // Measures the distance from the camera along x only, so the offset of the row to the side does
  // not count. Returns a filtered copy of the list.
  PlacemarkRefs PlacemarksNear(float metres) const {
    PlacemarkRefs nearPlacemarks = Placemarks->GetAllPlacemasks();
    std::erase_if(nearPlacemarks, [&](const PlacemarkRefPtr& placemark) {
      return std::abs(placemark->Placemark().Position().x - CameraObject->Position().x) > metres;
    });
    return nearPlacemarks;
  }
  // Runs frames of 0.2 s, as on a slow phone, until the condition is true. Returns their number.
  template <class Condition>
  int RunSlowFramesUntil(Condition condition) {
    // Gives up after 1000 frames, or 200 s, without failing the test. Callers must therefore check
    // the state they waited for. The result is 0 if the condition is true at once.
    int frameCount = 0;
    for (; frameCount < 1000 && !condition(); ++frameCount) Rig.RunFrames(1, 0.2);
    return frameCount;
  }
};

TEST_F(ValveRowTest, WalkingOnDuringLoadStartsNewLoad) {
  const Task<bool> loadTask(Scene->LoadSceneAfterProcessesStop(LoadRequestAtSite()));
  RunCoroutine(loadTask, *RoutineHost);
  RunSlowFramesUntil([&] { return PlacemarkCount() > 100; });
  CameraObject->SetPosition({100, 0, 0});
  // Up to 15 valves stand within 3 m of the camera: one at its position and seven on each side.
  RunSlowFramesUntil([&] { return PlacemarksNear(3).size() > 10; });
  // Seen from the old position, more than 480 valves are nearer than these. The old load would
  // have built those first, so a count below 200 shows that the new load built the valves here.
  EXPECT_LT(PlacemarkCount(), 200u);  // the other placemarks round the old position were never built
  EXPECT_TRUE(loadTask.IsCompleted());
  RunSlowFramesUntil([&] { return Rig.LogCount("Scene preload end") > 0; });
  // One valve at the centre and 299 on each side, the outermost at 299 * 0.4 = 119.6 m. The number
  // is the same at 100 m, as this is a whole number of steps.
  EXPECT_EQ(PlacemarkCount(), 599u);
  EXPECT_EQ(PlacemarksNear(120).size(), PlacemarkCount());  // all placemarks outside the loaded area were removed
}

TEST_F(ValveRowTest, CompletesLoadThatEndedEarly) {
  const Task<bool> loadTask(Scene->LoadSceneAfterProcessesStop(LoadRequestAtSite()));
  RunCoroutine(loadTask, *RoutineHost);
  RunSlowFramesUntil([&] { return PlacemarkCount() > 100; });
  CameraObject->SetPosition({50, 0, 0});  // more than 45 m away, so the load ends early
  RunSlowFramesUntil([&] { return loadTask.IsCompleted(); });
  CameraObject->SetPosition({0, 0, 0});
  EXPECT_LT(PlacemarkCount(), 200u);
  RunSlowFramesUntil([&] { return Placemarks->AreLayersComplete(); });
  EXPECT_EQ(PlacemarkCount(), 599u);
  // Going back must complete the layers from the result of the first search, without another
  // request.
  EXPECT_EQ(RequestCount("/placemarks/inradius"), 1);
}

TEST_F(ValveRowTest, KeepsOldPlacemarksUntilReplaced) {
  ASSERT_TRUE(Load());
  const PlacemarkRefs placemarksBeforeWalk = Placemarks->GetAllPlacemasks();
  // Marks all placemarks as built without terrain, so that they are built again.
  for (const PlacemarkRefPtr& placemark : placemarksBeforeWalk) placemark->PointCountWithoutTerrain = 5;
  const auto isFromBeforeWalk = [&](const PlacemarkRefPtr& placemark) {
    return std::ranges::find(placemarksBeforeWalk, placemark) != placemarksBeforeWalk.end();
  };
  // Starts at the largest value, so that the first frame sets it. It then keeps the lowest number
  // seen in any checked frame of both walks.
  std::size_t minNearbyCount = SIZE_MAX;
  for (const float metresEast : {50, 100}) {
    CameraObject->SetPosition({metresEast, 0, 0});
    // Compares with the count before the wait, because the second walk finds the message of the
    // first one in the log.
    const int loadCount = Rig.LogCount("Scene preload start");
    RunSlowFramesUntil([&] { return Rig.LogCount("Scene preload start") > loadCount; });
    for (int i = 0; i < 10; ++i) {
      Rig.RunFrames(1, 0.2);
      minNearbyCount = std::min(minNearbyCount, PlacemarksNear(15).size());
    }
  }
  // A full row has 75 valves within 15 m: one at the camera and 37 on each side. At most four may
  // be absent in a frame, so old valves must stay until their replacements exist.
  EXPECT_GT(minNearbyCount, 70u);
  RunSlowFramesUntil([&] { return Rig.LogCount("Scene preload end") == 2; });
  const PlacemarkRefs placemarksAfterWalk = Placemarks->GetAllPlacemasks();
  EXPECT_EQ(placemarksAfterWalk.size(), 599u);
  // None of the old references may remain, as they were all marked to be built again.
  EXPECT_EQ(std::ranges::count_if(placemarksAfterWalk, isFromBeforeWalk), 0);
}

// A street with a manhole every 10 cm.
struct ManholeRowTest : ValveRowTest {
  ManholeRowTest() : ValveRowTest("manhole water \"Manhole\" 3000 0.1 0 ManholeSymmetric 0.6 1.8 -150 3") {}
  // Looks at the shader of one mesh renderer per placemark, so each placemark passed in must have
  // one among its children. Modes can be told apart only if their shaders differ.
  static std::size_t CountDrawnInMode(RenderMode mode, const PlacemarkRefs& placemarks) {
    return static_cast<std::size_t>(std::ranges::count_if(placemarks, [&](const PlacemarkRefPtr& placemark) {
      return placemark->Placemark().GetInChildren<MeshRenderer>(true)->SharedMaterial()->Shader() == ShaderOf(mode);
    }));
  }
};

TEST_F(ManholeRowTest, RenderModeReachesNearestPlacemarksFirst) {
  using enum RenderMode;
  ASSERT_TRUE(Load());
  ASSERT_GT(PlacemarkCount(), 2000u);
  CameraObject->SetPosition({45, 0, 0});
  // Taken once, before records are added below. The added placemarks are therefore not in this
  // list and are counted separately.
  const PlacemarkRefs nearPlacemarks = PlacemarksNear(20);
  // Sets each mode while some placemarks are still drawn in the previous one.
  for (const RenderMode mode : {PitViewClippingMode, PortalMode, TransparentMode}) {
    SCOPED_TRACE(ToText(mode));
    Scene->SetRenderMode(mode, true);
    // No frame has run since the mode was set, so the nearest placemarks must be switched within
    // the call itself. The next check shows that others are still waiting.
    EXPECT_EQ(CountDrawnInMode(mode, nearPlacemarks), nearPlacemarks.size());
    EXPECT_LT(CountDrawnInMode(mode, Placemarks->GetAllPlacemasks()), PlacemarkCount());
    // Copies a record near the camera and gives it its own ID. A placemark added during the change
    // must have the new mode at once.
    const auto record = std::make_shared<PlacemarkBaseDataViewModel>(*nearPlacemarks.front()->PlacemarkViewModel);
    record->Id = ToText(mode);
    const PlacemarkRefs addedPlacemarks{Placemarks->AddPlacemark(record, SceneTest::Site)};
    EXPECT_EQ(CountDrawnInMode(mode, addedPlacemarks), 1u);
    // Work left over from the previous mode must not switch these placemarks back in the next
    // frame.
    Rig.RunFrames();
    EXPECT_EQ(CountDrawnInMode(mode, nearPlacemarks) + CountDrawnInMode(mode, addedPlacemarks),
              nearPlacemarks.size() + 1);
  }
  // The last mode must reach the remaining placemarks within a few frames, including those added
  // in the earlier modes.
  Rig.RunFrames(5);
  EXPECT_EQ(CountDrawnInMode(TransparentMode, Placemarks->GetAllPlacemasks()), PlacemarkCount());
}

}  // namespace
}  // namespace plom

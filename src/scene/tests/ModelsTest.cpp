// Tests building models in the scene: their position, taps on them, and failed requests.
#include "BimModelsLoader.h"
#include "GpsUtils.h"
#include "IBimLoadProgressManager.h"
#include "MeshBatch.h"
#include "PlacemarkMobileClicker.h"
#include "Renderer.h"
#include "SceneRig.h"
#include "TestNotificationManager.h"

namespace plom {
namespace {

// Loads the models round a site from a demo server whose answers can be failed, cut, garbled or
// delayed, and checks what reaches the scene. Most tests start a load, run frames until its
// callback has set a flag, and then look for the house. A load ends by calling back even if it
// failed, so the flag says nothing of success; the containers, the notifications, the log and the
// request counts do. Repeats planned after a failure run later as the virtual clock advances.
// Tests that go through several faults clear the models in between, so that the next round has to
// download again.
class ModelsTest : public SceneTest {
 protected:
  // Returns the model of the house near the site, or null if it is not in the scene.
  SceneObject* FindHouse() const { return FindDeepChild(Scene->GetEllipsoidalBimContainer(), "house"); }
  int ModelContainerCount() const { return GetChildrenCount(Scene->GetEllipsoidalBimContainer()); }
  std::vector<Guid> ActiveLayers() const {
    return SingletonOf<SceneLayersManager>().GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  }
  // Starts to load the models round the site. The returned value becomes true when the load has ended.
  std::shared_ptr<bool> StartLoadingModels() const {
    // The callback shares ownership of the flag, as it fires after this function has returned; a
    // reference to a local would dangle by then.
    const auto isLoadDone = std::make_shared<bool>(false);
    ModelsLoader->LoadModelsAsync(Company->Slug, Company->TeamSlug, Site, ActiveLayers(),
                                  [isLoadDone] { *isLoadDone = true; });
    return isLoadDone;
  }
  void WaitUntilDone(const std::shared_ptr<bool>& isLoadDone) {
    EXPECT_TRUE(Rig.RunUntil([&] { return *isLoadDone; }));
    Rig.RunFrames();
  }

  const Ref<BimModelsLoader> ModelsLoader = &SingletonOf<BimModelsLoader>();
  // A reference to the component's own list, so it grows as notices arrive. Being a member, it is
  // set up before the body of a test can start a load.
  const std::vector<std::string>& Notifications = SceneObject::Create("Notices")->Add<TestNotificationManager>().Texts;
};

TEST_F(ModelsTest, ModelHasCorrectPositionAndIsSelectable) {
  Scene->SetLandscapeMode(true);
  ASSERT_TRUE(Load());
  ASSERT_TRUE(Rig.RunUntil([&] { return FindHouse() != nullptr; }));
  SceneObject* house = FindHouse();
  const SceneObject& houseContainer = *house->Parent();
  EXPECT_NEAR(houseContainer.LocalPosition().x, 12, 0.01f);
  EXPECT_NEAR(houseContainer.LocalPosition().z, -14, 0.01f);
  // The expected height comes from the terrain below the container, so the check does not depend
  // on the site's own height.
  const Vector3 groundPoint = Scene->GetLandscape().GetSurfacePoint(houseContainer.Position());
  EXPECT_NEAR(houseContainer.Position().y, groundPoint.y, 0.05f);  // the terrain's grid has errors of some centimetres

  EXPECT_TRUE(houseContainer.Get<MeshBatch>());  // parts with the same material are drawn in one call

  // Stands for a tap on the house itself, without aiming a touch through the camera.
  house->Get<PlacemarkMobileClicker>()->OnInputClicked();
  const auto selectedModel = SingletonOf<IPlacemarkSelector>().GetCurrentBimModel();
  ASSERT_TRUE(selectedModel);
  EXPECT_EQ(selectedModel->PlacemarkViewModel->Id, "house");
  EXPECT_EQ(selectedModel->PlacemarkViewModel->ExternalId, houseContainer.Name());
  SingletonOf<IPlacemarkSelector>().DeselectPlacemark();

  Scene->ChangeSurfaceShadingType(SurfaceShadingType::Wireframe);
  EXPECT_EQ(house->Get<MeshRenderer>()->SharedMaterial()->Shader(), "Wireframe");

  const std::vector<Guid> allLayers = ActiveLayers();
  auto& layersManager = SingletonOf<SceneLayersManager>();
  // The house belongs to the first layer, so leaving that one out must hide it at once, before
  // another frame runs.
  layersManager.SetActiveLayersForGroup(LayersGroup::All, {allLayers.begin() + 1, allLayers.end()});
  EXPECT_FALSE(house->IsActive());
  Scene->DisableScene();
  // Switched on while the scene is disabled: the change has to be remembered and to show once the
  // scene is enabled.
  layersManager.SetActiveLayersForGroup(LayersGroup::All, allLayers);
  Scene->EnableScene();
  EXPECT_TRUE(house->IsActive());
}

TEST_F(ModelsTest, RequestsModelsWithinBoundingBox) {
  ASSERT_TRUE(Load());
  const auto isLoadDone = std::make_shared<bool>(false);
  // 0.001 degrees of latitude are about 111 m, so the box reaches that far north and south of the
  // site.
  ModelsLoader->LoadModelsAsync(Company->Slug, Company->TeamSlug, {Site.Latitude - 0.001, Site.Longitude - 0.001},
                                {Site.Latitude + 0.001, Site.Longitude + 0.001}, ActiveLayers(),
                                [isLoadDone] { *isLoadDone = true; });
  WaitUntilDone(isLoadDone);
  EXPECT_GT(RequestCount(Format("/nodes/inbbox?api-version=14.3&minLatitude={0}", Site.Latitude - 0.001)), 0);
}

TEST_F(ModelsTest, FailedLoadEndsAndCanBeRepeated) {
  // The cases follow the order of a load: sources, then nodes, then the mesh. A mesh can fail by
  // status, by content that cannot be read, or by an answer that breaks off, which is logged as
  // exhausted attempts.
  const struct {
    DemoServer::Fault Fault;
    const char* ExpectedLog;
  } cases[] = {{{.Path = "/sources?", .Status = 500}, "Unable to load bim sources for company acme, team north."},
               {{.Path = "/sources/models/nodes", .Status = 500}, "Data source models."},
               {{.Path = "/resource/Mesh", .Status = 500}, "Unable to load nodes for company acme, team north. Node "},
               {{.Path = "/resource/Mesh", .IsResponseGarbled = true},
                "Unable to load nodes for company acme, team north. Node "},
               {{.Path = "/resource/Mesh", .IsResponseCut = true}, "Retry attempts exceed."}};
  for (const auto& [fault, expectedLog] : cases) {
    SCOPED_TRACE(expectedLog);
    Rig.ClearLog();
    // The list keeps the notices of earlier cases, so only the difference counts: one more for
    // each failed load.
    const std::size_t notificationCount = Notifications.size();
    Server.AddFault(fault);
    WaitUntilDone(StartLoadingModels());
    EXPECT_EQ(Notifications.size(), notificationCount + 1);
    EXPECT_GE(Rig.LogCount(expectedLog), 1);
    // A failed load must not leave an empty container behind.
    EXPECT_EQ(ModelContainerCount(), 0);
    Server.ClearFaults();
    WaitUntilDone(StartLoadingModels());
    EXPECT_NE(FindHouse(), nullptr);
    // Without this the next case would find the house standing, and neither its count of 0 nor its
    // failing download would come about.
    ModelsLoader->ClearAllModels();
    Rig.RunFrames();
    EXPECT_EQ(ModelContainerCount(), 0);
  }
}

TEST_F(ModelsTest, RetriesFailedRequests) {
  const DemoServer::Fault faults[] = {{.IsResponseCut = true}, {.Status = 503}, {.Status = 429}, {.Status = 400}};
  for (const char* requestPath : {"/sources?", "/sources/models/nodes", "/resource/Mesh"})
    for (DemoServer::Fault fault : faults) {
      // The fault that cuts the answer sets no status, so the trace shows the default one for it.
      SCOPED_TRACE(Format("{0} {1}", requestPath, fault.Status));
      fault.Path = requestPath;
      Server.AddFault(fault);
      WaitUntilDone(StartLoadingModels());
      Server.ClearFaults();
      EXPECT_EQ(FindHouse(), nullptr);
      // No load is started here; the house has to come from the repeat that the loader planned
      // itself.
      EXPECT_TRUE(Rig.RunUntil([&] { return FindHouse() != nullptr; }, 30));
      const int nodeSearchCount = RequestCount("/sources/models/nodes");
      Wait(30);
      // Half a minute without a search shows that the repeats stop once the house stands.
      EXPECT_EQ(RequestCount("/sources/models/nodes"), nodeSearchCount);
      ModelsLoader->ClearAllModels();
      Rig.RunFrames();
    }
}

TEST_F(ModelsTest, ReportsInvalidModelOnlyOnce) {
  Server.AddFault({.Path = "/resource/Mesh", .IsResponseGarbled = true});
  WaitUntilDone(StartLoadingModels());
  EXPECT_THAT(Notifications, testing::ElementsAre("Models/bim_progress_details_warning"));
  // The five rounds wait 25 seconds in all, yet at most three downloads are allowed, so a new load
  // does not fetch a model again that has just failed.
  for (int reload = 0; reload < 5; ++reload) {  // new loads, as while the user walks
    WaitUntilDone(StartLoadingModels());
    Wait(5);
  }
  EXPECT_LE(RequestCount("/resource/Mesh"), 3);
  // An hour in steps of one second. Between 6 and 11 downloads in total mean that the loader keeps
  // trying, but ever more rarely.
  Rig.RunFrames(3600, 1);
  EXPECT_GT(RequestCount("/resource/Mesh"), 5);
  EXPECT_LT(RequestCount("/resource/Mesh"), 12);
  EXPECT_THAT(Notifications, testing::ElementsAre("Models/bim_progress_details_warning"));
  Server.ClearFaults();
  // The pauses have grown by now, so the next attempt may be a long way off and gets an hour.
  EXPECT_TRUE(Rig.RunUntil([&] { return FindHouse() != nullptr; }, 3600));
}

TEST_F(ModelsTest, RetriesMissingModelWithGrowingDelays) {
  Server.AddFault({.Path = "/resource/Mesh", .IsResponseCut = true});
  WaitUntilDone(StartLoadingModels());
  const int nodeSearchCount = RequestCount("/sources/models/nodes");
  // Ten minutes allow three to six more searches; a steady repeat every 30 seconds would make 20.
  Rig.RunFrames(600, 1);
  EXPECT_GE(RequestCount("/sources/models/nodes"), nodeSearchCount + 3);
  EXPECT_LE(RequestCount("/sources/models/nodes"), nodeSearchCount + 6);
}

TEST_F(ModelsTest, LoadsModelsDespiteFailingProgressDisplay) {
  struct FailingProgressDisplay : Component, IBimLoadProgressManager {
    void ShowProgressDetails() override {}
    void HideProgressDetails() override {}
    void SetupNewProgress(const BimDataProgressTrackerPtr& load) override {
      // A source's tracker is available once the source has been added, so the second listener is
      // attached from within the first. It captures a bare pointer, because an owning one stored
      // in the load's own event would keep the load alive.
      load->OnSourceTrackerAdded.AddListener(this, [this, progress = load.get()](const BimSourceViewModel& source) {
        progress->GetSourceTracker(source.Slug)->OnRenderProgressChanged.AddListener(this, [] {
          throw std::runtime_error("nothing to draw on");
        });
      });
    }
  };
  SceneObject::Create("Display")->Add<FailingProgressDisplay>();
  WaitUntilDone(StartLoadingModels());
  // The exception is caught and logged, and the model is still built.
  EXPECT_EQ(Rig.LogCount("nothing to draw on"), 1);
  EXPECT_NE(FindHouse(), nullptr);
}

TEST_F(ModelsTest, RequestsEachNodeOnlyOnce) {
  Server.AddFault({.Path = "/resource/", .DelaySeconds = 0.2});
  // The delay keeps the first load's download open while the second starts, so both want the same
  // node at the same time. The third load then finds it already built.
  const auto isFirstLoadDone = StartLoadingModels(), isSecondLoadDone = StartLoadingModels();
  WaitUntilDone(isFirstLoadDone);
  WaitUntilDone(isSecondLoadDone);
  WaitUntilDone(StartLoadingModels());
  EXPECT_EQ(RequestCount("/resource/Mesh"), 1);
  EXPECT_EQ(ModelContainerCount(), 1);

  const int nodeSearchCount = RequestCount("/sources/models/nodes");
  const std::vector<Guid> allLayers = ActiveLayers();
  auto& layersManager = SingletonOf<SceneLayersManager>();
  layersManager.SetActiveLayersForGroup(LayersGroup::All, {allLayers.begin() + 1, allLayers.end()});
  layersManager.SetActiveLayersForGroup(LayersGroup::All, allLayers);
  EXPECT_TRUE(Rig.RunUntil([&] { return RequestCount("/sources/models/nodes") > nodeSearchCount; }));
  // Gives surplus searches time to show up before the count is compared.
  Rig.Wait(1);
  // Sends only one request, however many loads there were before.
  EXPECT_EQ(RequestCount("/sources/models/nodes"), nodeSearchCount + 1);
}

TEST_F(ModelsTest, RemovesDistantBuildingUntilUserReturns) {
  WaitUntilDone(StartLoadingModels());
  const auto isHouseShownAt = [&](float metresEast) {
    CameraObject->SetPosition({metresEast, 1.5f, 0});
    WaitUntilDone(StartLoadingModels());
    return FindHouse() != nullptr;
  };
  EXPECT_TRUE(isHouseShownAt(290));
  // Each load is round the site, so it may load the removed building again.
  EXPECT_FALSE(isHouseShownAt(400) && RequestCount("/resource/Mesh") == 1);
  EXPECT_TRUE(isHouseShownAt(0));
  // Having been removed, the house had to be downloaded a second time.
  EXPECT_GE(RequestCount("/resource/Mesh"), 2);
}

// The first download is damaged, so a retry is planned. Another load succeeds before this retry, and the network is
// lost. When the user comes back later, the building fails again.
TEST_F(ModelsTest, WarnsAgainIfRestoredBuildingFails) {
  const DemoServer::Fault damagedDownload{.Path = "/resource/Mesh", .IsResponseGarbled = true};
  Server.AddFault(damagedDownload);
  WaitUntilDone(StartLoadingModels());
  Server.ClearFaults();
  WaitUntilDone(StartLoadingModels());
  EXPECT_NE(FindHouse(), nullptr);
  // The network goes and comes back with two seconds for each, in which the repeat left over from
  // the first failure must not raise another notice.
  for (const bool hasNetwork : {false, true}) {
    Phone.System->HasNetwork = hasNetwork;
    Wait(2);
  }
  EXPECT_EQ(Notifications.size(), 1u);

  CameraObject->SetPosition({400, 1.5f, 0});  // so far away that the next load removes the building
  Server.AddFault(damagedDownload);
  WaitUntilDone(StartLoadingModels());
  EXPECT_EQ(FindHouse(), nullptr);
  // A failure that goes on is reported once, but this house had been loaded in between, so its new
  // failure counts as a fresh one.
  EXPECT_EQ(Notifications.size(), 2u);
}

TEST_F(ModelsTest, LoadWaitsForNodesOfEarlierLoad) {
  Server.AddFault({.Path = "/resource/", .DelaySeconds = 0.3});
  const auto isFirstLoadDone = StartLoadingModels();
  // Makes sure that the first load's download is held at the server before the second load begins.
  EXPECT_TRUE(Rig.RunUntil([&] { return Server.DelayedRequestCount() > 0; }));
  // The second load must not end while the node it shares with the first is still on its way, or
  // the house would be absent here.
  WaitUntilDone(StartLoadingModels());
  EXPECT_NE(FindHouse(), nullptr);
  EXPECT_TRUE(*isFirstLoadDone);
}

TEST_F(ModelsTest, CleaningSceneStopsRunningLoads) {
  for (const char* requestPath : {"/sources?", "/sources/models/nodes", "/resource/Mesh"}) {
    SCOPED_TRACE(requestPath);
    Server.AddFault({.Path = requestPath, .DelaySeconds = 0.3});
    // The sum covers requests that are held back as well as those counted as received, so a new
    // one is noticed in either state.
    const int requestCountBefore = RequestCount(requestPath) + Server.DelayedRequestCount();
    const auto isLoadDone = StartLoadingModels();
    EXPECT_TRUE(
        Rig.RunUntil([&] { return RequestCount(requestPath) + Server.DelayedRequestCount() > requestCountBefore; }));
    Scene->CleanScene();
    // The callback still has to come after the scene was cleaned, or whoever waits for the load
    // would wait for ever.
    WaitUntilDone(isLoadDone);
    Server.ClearFaults();
    // Much longer than the delay of 0.3 seconds, so a late answer would have arrived and must not
    // have built anything.
    Rig.Wait(2);
    EXPECT_EQ(ModelContainerCount(), 0);
    const int sourceRequestCount = RequestCount("/sources?");
    WaitUntilDone(StartLoadingModels());
    EXPECT_GT(RequestCount("/sources?"), sourceRequestCount);  // reloaded, as another company may have other sources
    EXPECT_EQ(ModelContainerCount(), 1);
    // The next round needs an empty scene: with the house still standing, its mesh would not be
    // requested again.
    Scene->CleanScene();
  }
}

}  // namespace
}  // namespace plom

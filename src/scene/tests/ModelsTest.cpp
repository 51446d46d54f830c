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

class ModelsTest : public SceneTest {
 protected:
  // Returns the pavilion near the site, or null.
  SceneObject* House() const { return FindDeepChild(Scene->GetEllipsoidalBimContainer(), "house"); }
  int ContainerCount() const { return GetChildrenCount(Scene->GetEllipsoidalBimContainer()); }
  std::vector<Guid> ActiveLayers() const {
    return SingletonOf<SceneLayersManager>().GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  }
  // Starts a load. The returned value becomes true when it has ended.
  std::shared_ptr<bool> LoadModels() const {
    const auto isDone = std::make_shared<bool>(false);
    Models->LoadModelsAsync(Company->Slug, Company->TeamSlug, Site, ActiveLayers(), [isDone] { *isDone = true; });
    return isDone;
  }
  void WaitUntilDone(const std::shared_ptr<bool>& isDone) {
    EXPECT_TRUE(Rig.RunUntil([&] { return *isDone; }));
    Rig.RunFrames();
  }

  const Ref<BimModelsLoader> Models = &SingletonOf<BimModelsLoader>();
  const std::vector<std::string>& Notices = SceneObject::Create("Notices")->Add<TestNotificationManager>().Texts;
};

TEST_F(ModelsTest, ModelHasCorrectPositionAndIsSelectable) {
  Scene->SetLandscapeMode(true);
  ASSERT_TRUE(Load());
  ASSERT_TRUE(Rig.RunUntil([&] { return House() != nullptr; }));
  SceneObject* house = House();
  const SceneObject& container = *house->Parent();
  EXPECT_NEAR(container.LocalPosition().x, 12, 0.01f);
  EXPECT_NEAR(container.LocalPosition().z, -14, 0.01f);
  const Vector3 ground = Scene->GetLandscape().GetSurfacePoint(container.Position());
  EXPECT_NEAR(container.Position().y, ground.y, 0.05f);  // the terrain's grid has errors of some centimetres

  EXPECT_TRUE(container.Get<MeshBatch>());  // parts with the same material are drawn in one call

  house->Get<PlacemarkMobileClicker>()->OnInputClicked();
  const auto selected = SingletonOf<IPlacemarkSelector>().GetCurrentBimModel();
  ASSERT_TRUE(selected);
  EXPECT_EQ(selected->PlacemarkViewModel->Id, "house");
  EXPECT_EQ(selected->PlacemarkViewModel->ExternalId, container.Name());
  SingletonOf<IPlacemarkSelector>().DeselectPlacemark();

  Scene->ChangeSurfaceShadingType(SurfaceShadingType::Wireframe);
  EXPECT_EQ(house->Get<MeshRenderer>()->SharedMaterial()->Shader(), "Wireframe");

  const std::vector<Guid> layers = ActiveLayers();
  auto& layersManager = SingletonOf<SceneLayersManager>();
  layersManager.SetActiveLayersForGroup(LayersGroup::All, {layers.begin() + 1, layers.end()});
  EXPECT_FALSE(house->IsActive());
  Scene->DisableScene();
  layersManager.SetActiveLayersForGroup(LayersGroup::All, layers);
  Scene->EnableScene();
  EXPECT_TRUE(house->IsActive());
}

TEST_F(ModelsTest, RequestsModelsWithinBoundingBox) {
  ASSERT_TRUE(Load());
  const auto isDone = std::make_shared<bool>(false);
  Models->LoadModelsAsync(Company->Slug, Company->TeamSlug, {Site.Latitude - 0.001, Site.Longitude - 0.001},
                          {Site.Latitude + 0.001, Site.Longitude + 0.001}, ActiveLayers(),
                          [isDone] { *isDone = true; });
  WaitUntilDone(isDone);
  EXPECT_GT(RequestCount(Format("/nodes/inbbox?api-version=14.3&minLatitude={0}", Site.Latitude - 0.001)), 0);
}

TEST_F(ModelsTest, FailedLoadEndsAndCanBeRepeated) {
  const struct {
    DemoServer::Fault Fault;
    const char* Logged;
  } cases[] = {
      {{.Path = "/sources?", .Status = 500}, "Unable to load bim sources for company acme, team north."},
      {{.Path = "/sources/models/nodes", .Status = 500}, "Data source models."},
      {{.Path = "/resource/Mesh", .Status = 500}, "Unable to load nodes for company acme, team north. Node "},
      {{.Path = "/resource/Mesh", .IsGarbled = true}, "Unable to load nodes for company acme, team north. Node "},
      {{.Path = "/resource/Mesh", .IsCut = true}, "Retry attempts exceed."}};
  for (const auto& [fault, logged] : cases) {
    SCOPED_TRACE(logged);
    Rig.ClearLog();
    const std::size_t notices = Notices.size();
    Server.Fail(fault);
    WaitUntilDone(LoadModels());
    EXPECT_EQ(Notices.size(), notices + 1);
    EXPECT_GE(Rig.LogCount(logged), 1);
    EXPECT_EQ(ContainerCount(), 0);
    Server.ClearFaults();
    WaitUntilDone(LoadModels());
    EXPECT_NE(House(), nullptr);
    Models->ClearAllModels();
    Rig.RunFrames();
    EXPECT_EQ(ContainerCount(), 0);
  }
}

TEST_F(ModelsTest, RetriesFailedRequests) {
  const DemoServer::Fault faults[] = {{.IsCut = true}, {.Status = 503}, {.Status = 429}, {.Status = 400}};
  for (const char* path : {"/sources?", "/sources/models/nodes", "/resource/Mesh"})
    for (DemoServer::Fault fault : faults) {
      SCOPED_TRACE(Format("{0} {1}", path, fault.Status));
      fault.Path = path;
      Server.Fail(fault);
      WaitUntilDone(LoadModels());
      Server.ClearFaults();
      EXPECT_EQ(House(), nullptr);
      EXPECT_TRUE(Rig.RunUntil([&] { return House() != nullptr; }, 30));
      const int queries = RequestCount("/sources/models/nodes");
      Wait(30);
      EXPECT_EQ(RequestCount("/sources/models/nodes"), queries);
      Models->ClearAllModels();
      Rig.RunFrames();
    }
}

TEST_F(ModelsTest, ReportsInvalidModelOnlyOnce) {
  Server.Fail({.Path = "/resource/Mesh", .IsGarbled = true});
  WaitUntilDone(LoadModels());
  EXPECT_THAT(Notices, testing::ElementsAre("Models/bim_progress_details_warning"));
  for (int reload = 0; reload < 5; ++reload) {  // new loads, as while the user walks
    WaitUntilDone(LoadModels());
    Wait(5);
  }
  EXPECT_LE(RequestCount("/resource/Mesh"), 3);
  Rig.RunFrames(3600, 1);
  EXPECT_GT(RequestCount("/resource/Mesh"), 5);
  EXPECT_LT(RequestCount("/resource/Mesh"), 12);
  EXPECT_THAT(Notices, testing::ElementsAre("Models/bim_progress_details_warning"));
  Server.ClearFaults();
  EXPECT_TRUE(Rig.RunUntil([&] { return House() != nullptr; }, 3600));
}

TEST_F(ModelsTest, RetriesMissingModelWithGrowingDelays) {
  Server.Fail({.Path = "/resource/Mesh", .IsCut = true});
  WaitUntilDone(LoadModels());
  const int before = RequestCount("/sources/models/nodes");
  Rig.RunFrames(600, 1);
  EXPECT_GE(RequestCount("/sources/models/nodes"), before + 3);
  EXPECT_LE(RequestCount("/sources/models/nodes"), before + 6);
}

TEST_F(ModelsTest, LoadsModelsDespiteFailingProgressDisplay) {
  struct Display : Component, IBimLoadProgressManager {
    void ShowProgressDetails() override {}
    void HideProgressDetails() override {}
    void SetupNewProgress(const BimDataProgressTrackerPtr& load) override {
      load->OnSourceTrackerAdded.AddListener(this, [this, progress = load.get()](const BimSourceViewModel& source) {
        progress->GetSourceTracker(source.Slug)->OnRenderProgressChanged.AddListener(this, [] {
          throw std::runtime_error("nothing to draw on");
        });
      });
    }
  };
  SceneObject::Create("Display")->Add<Display>();
  WaitUntilDone(LoadModels());
  EXPECT_EQ(Rig.LogCount("nothing to draw on"), 1);
  EXPECT_NE(House(), nullptr);
}

TEST_F(ModelsTest, RequestsEachNodeOnlyOnce) {
  Server.Fail({.Path = "/resource/", .DelaySeconds = 0.2});
  const auto first = LoadModels(), second = LoadModels();
  WaitUntilDone(first);
  WaitUntilDone(second);
  WaitUntilDone(LoadModels());
  EXPECT_EQ(RequestCount("/resource/Mesh"), 1);
  EXPECT_EQ(ContainerCount(), 1);

  const int queries = RequestCount("/sources/models/nodes");
  const std::vector<Guid> layers = ActiveLayers();
  auto& layersManager = SingletonOf<SceneLayersManager>();
  layersManager.SetActiveLayersForGroup(LayersGroup::All, {layers.begin() + 1, layers.end()});
  layersManager.SetActiveLayersForGroup(LayersGroup::All, layers);
  EXPECT_TRUE(Rig.RunUntil([&] { return RequestCount("/sources/models/nodes") > queries; }));
  Rig.Wait(1);
  EXPECT_EQ(RequestCount("/sources/models/nodes"), queries + 1);  // one request, however many loads there were before
}

TEST_F(ModelsTest, RemovesDistantBuildingUntilUserReturns) {
  WaitUntilDone(LoadModels());
  const auto walkTo = [&](float east) {
    CameraObject->SetPosition({east, 1.5f, 0});
    WaitUntilDone(LoadModels());
    return House() != nullptr;
  };
  EXPECT_TRUE(walkTo(290));
  EXPECT_FALSE(walkTo(400) && RequestCount("/resource/Mesh") == 1);
  EXPECT_TRUE(walkTo(0));
  EXPECT_GE(RequestCount("/resource/Mesh"), 2);
}

TEST_F(ModelsTest, LoadWaitsForNodesOfEarlierLoad) {
  Server.Fail({.Path = "/resource/", .DelaySeconds = 0.3});
  const auto first = LoadModels();
  EXPECT_TRUE(Rig.RunUntil([&] { return Server.DelayedRequests() > 0; }));
  WaitUntilDone(LoadModels());
  EXPECT_NE(House(), nullptr);
  EXPECT_TRUE(*first);
}

TEST_F(ModelsTest, CleaningSceneStopsRunningLoads) {
  for (const char* path : {"/sources?", "/sources/models/nodes", "/resource/Mesh"}) {
    SCOPED_TRACE(path);
    Server.Fail({.Path = path, .DelaySeconds = 0.3});
    const int before = RequestCount(path) + Server.DelayedRequests();
    const auto isDone = LoadModels();
    EXPECT_TRUE(Rig.RunUntil([&] { return RequestCount(path) + Server.DelayedRequests() > before; }));
    Scene->CleanScene();
    WaitUntilDone(isDone);
    Server.ClearFaults();
    Rig.Wait(2);
    EXPECT_EQ(ContainerCount(), 0);
    const int requests = RequestCount("/sources?");
    WaitUntilDone(LoadModels());
    EXPECT_GT(RequestCount("/sources?"), requests);  // another company may have other sources
    EXPECT_EQ(ContainerCount(), 1);
    Scene->CleanScene();
  }
}

}  // namespace
}  // namespace plom

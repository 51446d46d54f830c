// Buildings' models in the scene: where they stand, what a tap does, and what happens when they do not come.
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
  // The pavilion, which stands near the site; or none.
  SceneObject* House() const { return FindDeepChild(Scene->GetEllipsoidalBimContainer(), "house"); }
  int Containers() const { return GetChildrenCount(Scene->GetEllipsoidalBimContainer()); }
  std::vector<Guid> ActiveLayers() const {
    return SingletonOf<SceneLayersManager>().GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  }
  // Tells whether the load has come to an end.
  std::shared_ptr<bool> LoadModels() const {
    const auto isDone = std::make_shared<bool>(false);
    Models->LoadModelsAsync(Company->Slug, Company->TeamSlug, Site, ActiveLayers(), [isDone] { *isDone = true; });
    return isDone;
  }
  void Finish(const std::shared_ptr<bool>& isDone) {
    EXPECT_TRUE(Rig.RunUntil([&] { return *isDone; }));
    Rig.RunFrames();
  }

  const Ref<BimModelsLoader> Models = &SingletonOf<BimModelsLoader>();
  const std::vector<std::string>& Told = SceneObject::Create("Notices")->Add<TestNotificationManager>().Texts;
};

TEST_F(ModelsTest, AModelStandsAtItsPlaceAndAnswersToATap) {
  Scene->SetLandscapeMode(true);
  ASSERT_TRUE(Load());
  ASSERT_TRUE(Rig.RunUntil([&] { return House() != nullptr; }));
  SceneObject* house = House();
  const SceneObject& container = *house->Parent();
  EXPECT_NEAR(container.LocalPosition().x, 12, 0.01f);
  EXPECT_NEAR(container.LocalPosition().z, -14, 0.01f);
  const Vector3 ground = Scene->GetLandscape().GetSurfacePoint(container.Position());
  EXPECT_NEAR(container.Position().y, ground.y, 0.05f);  // as exact as the terrain's grid

  EXPECT_TRUE(container.Get<MeshBatch>());  // parts that look alike go in one call

  house->Get<PlacemarkMobileClicker>()->OnInputClicked();
  const auto selected = SingletonOf<IPlacemarkSelector>().GetCurrentBimModel();
  ASSERT_TRUE(selected);
  EXPECT_EQ(selected->PlacemarkViewModel->Id, "house");
  EXPECT_EQ(selected->PlacemarkViewModel->ExternalId, container.Name());
  SingletonOf<IPlacemarkSelector>().DeselectPlacemark();

  Scene->ChangeSurfaceShadingType(SurfaceShadingType::Wireframe);
  EXPECT_EQ(house->Get<MeshRenderer>()->SharedMaterial()->Shader(), "Wireframe");

  const std::vector<Guid> layers = ActiveLayers();
  auto& choice = SingletonOf<SceneLayersManager>();
  choice.SetActiveLayersForGroup(LayersGroup::All, {layers.begin() + 1, layers.end()});
  EXPECT_FALSE(house->IsActive());
  Scene->DisableScene();
  choice.SetActiveLayersForGroup(LayersGroup::All, layers);
  Scene->EnableScene();
  EXPECT_TRUE(house->IsActive());
}

TEST_F(ModelsTest, ABoxIsAskedForByItsCorners) {
  ASSERT_TRUE(Load());
  const auto isDone = std::make_shared<bool>(false);
  Models->LoadModelsAsync(Company->Slug, Company->TeamSlug, {Site.Latitude - 0.001, Site.Longitude - 0.001},
                          {Site.Latitude + 0.001, Site.Longitude + 0.001}, ActiveLayers(),
                          [isDone] { *isDone = true; });
  Finish(isDone);
  EXPECT_GT(Requested(Format("/nodes/inbbox?api-version=14.3&minLatitude={0}", Site.Latitude - 0.001)), 0);
}

TEST_F(ModelsTest, WhateverFailsEndsTheLoadAndIsTriedAgain) {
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
    const std::size_t told = Told.size();
    Server.Fail(fault);
    Finish(LoadModels());
    EXPECT_EQ(Told.size(), told + 1);
    EXPECT_GE(Rig.Logged(logged), 1);
    EXPECT_EQ(Containers(), 0);
    Server.ClearFaults();
    Finish(LoadModels());
    EXPECT_NE(House(), nullptr);
    Models->ClearAllModels();
    Rig.RunFrames();
    EXPECT_EQ(Containers(), 0);
  }
}

TEST_F(ModelsTest, WhatAnAnswerLeavesOutComesWithALaterOne) {
  const DemoServer::Fault faults[] = {{.IsCut = true}, {.Status = 503}, {.Status = 429}, {.Status = 400}};
  for (const char* path : {"/sources?", "/sources/models/nodes", "/resource/Mesh"})
    for (DemoServer::Fault fault : faults) {
      SCOPED_TRACE(Format("{0} {1}", path, fault.Status));
      fault.Path = path;
      Server.Fail(fault);
      Finish(LoadModels());
      Server.ClearFaults();
      EXPECT_EQ(House(), nullptr);
      EXPECT_TRUE(Rig.RunUntil([&] { return House() != nullptr; }, 30));
      const int queries = Requested("/sources/models/nodes");
      Wait(30);
      EXPECT_EQ(Requested("/sources/models/nodes"), queries);
      Models->ClearAllModels();
      Rig.RunFrames();
    }
}

TEST_F(ModelsTest, AModelThatCannotBeReadIsToldOnceAndFetchedEverMoreSeldom) {
  Server.Fail({.Path = "/resource/Mesh", .IsGarbled = true});
  Finish(LoadModels());
  EXPECT_THAT(Told, testing::ElementsAre("Models/bim_progress_details_warning"));
  for (int reload = 0; reload < 5; ++reload) {  // the user walks on
    Finish(LoadModels());
    Wait(5);
  }
  EXPECT_LE(Requested("/resource/Mesh"), 3);
  Rig.RunFrames(3600, 1);
  EXPECT_GT(Requested("/resource/Mesh"), 5);
  EXPECT_LT(Requested("/resource/Mesh"), 12);
  EXPECT_THAT(Told, testing::ElementsAre("Models/bim_progress_details_warning"));
  Server.ClearFaults();
  EXPECT_TRUE(Rig.RunUntil([&] { return House() != nullptr; }, 3600));
}

TEST_F(ModelsTest, AModelThatNeverComesIsAskedForEverMoreSeldom) {
  Server.Fail({.Path = "/resource/Mesh", .IsCut = true});
  Finish(LoadModels());
  const int before = Requested("/sources/models/nodes");
  Rig.RunFrames(600, 1);
  EXPECT_GE(Requested("/sources/models/nodes"), before + 3);
  EXPECT_LE(Requested("/sources/models/nodes"), before + 6);
}

TEST_F(ModelsTest, ADisplayThatFailsCostsNoModel) {
  struct Display : Component, IBimLoadProgressManager {
    void ShowProgressDetails() override {}
    void HideProgressDetails() override {}
    void SetupNewProgress(const BimDataProgressTrackerPtr& load) override {
      load->OnSourceTrackerAdded.AddListener(this, [this, whole = load.get()](const BimSourceViewModel& source) {
        whole->GetSourceTracker(source.Slug)->OnRenderProgressChanged.AddListener(this, [] {
          throw std::runtime_error("nothing to draw on");
        });
      });
    }
  };
  SceneObject::Create("Display")->Add<Display>();
  Finish(LoadModels());
  EXPECT_EQ(Rig.Logged("nothing to draw on"), 1);
  EXPECT_NE(House(), nullptr);
}

TEST_F(ModelsTest, ANodeIsFetchedOnceHoweverManyLoadsAskForIt) {
  Server.Fail({.Path = "/resource/", .DelaySeconds = 0.2});
  const auto first = LoadModels(), second = LoadModels();
  Finish(first);
  Finish(second);
  Finish(LoadModels());
  EXPECT_EQ(Requested("/resource/Mesh"), 1);
  EXPECT_EQ(Containers(), 1);

  const int queries = Requested("/sources/models/nodes");
  const std::vector<Guid> layers = ActiveLayers();
  auto& choice = SingletonOf<SceneLayersManager>();
  choice.SetActiveLayersForGroup(LayersGroup::All, {layers.begin() + 1, layers.end()});
  choice.SetActiveLayersForGroup(LayersGroup::All, layers);
  EXPECT_TRUE(Rig.RunUntil([&] { return Requested("/sources/models/nodes") > queries; }));
  Rig.Wait(1);
  EXPECT_EQ(Requested("/sources/models/nodes"), queries + 1);  // however many loads there were before
}

TEST_F(ModelsTest, ABuildingThatTheUserHasLeftFarBehindGoesAndComesBack) {
  Finish(LoadModels());
  const auto walkTo = [&](float east) {
    Eye->SetPosition({east, 1.5f, 0});
    Finish(LoadModels());
    return House() != nullptr;
  };
  EXPECT_TRUE(walkTo(290));
  EXPECT_FALSE(walkTo(400) && Requested("/resource/Mesh") == 1);
  EXPECT_TRUE(walkTo(0));
  EXPECT_GE(Requested("/resource/Mesh"), 2);
}

TEST_F(ModelsTest, ALoadLastsUntilTheNodesOfAnEarlierOneStand) {
  Server.Fail({.Path = "/resource/", .DelaySeconds = 0.3});
  const auto first = LoadModels();
  EXPECT_TRUE(Rig.RunUntil([&] { return Server.DelayedRequests() > 0; }));
  Finish(LoadModels());
  EXPECT_NE(House(), nullptr);
  EXPECT_TRUE(*first);
}

TEST_F(ModelsTest, WhatWasOnItsWayDoesNotComeAfterTheSceneWasCleared) {
  for (const char* path : {"/sources?", "/sources/models/nodes", "/resource/Mesh"}) {
    SCOPED_TRACE(path);
    Server.Fail({.Path = path, .DelaySeconds = 0.3});
    const int before = Requested(path) + Server.DelayedRequests();
    const auto isDone = LoadModels();
    EXPECT_TRUE(Rig.RunUntil([&] { return Requested(path) + Server.DelayedRequests() > before; }));
    Scene->CleanScene();
    Finish(isDone);
    Server.ClearFaults();
    Rig.Wait(2);
    EXPECT_EQ(Containers(), 0);
    const int asked = Requested("/sources?");
    Finish(LoadModels());
    EXPECT_GT(Requested("/sources?"), asked);  // another company may have others
    EXPECT_EQ(Containers(), 1);
    Scene->CleanScene();
  }
}

}  // namespace
}  // namespace plom

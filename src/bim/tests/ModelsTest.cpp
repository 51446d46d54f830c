// Tests the requests for models, their progress and their materials.
#include "BimApiClient.h"
#include "BimDataProgressTracker.h"
#include "BimModelsMaterialsManager.h"
#include "OrganisationTest.h"
#include "ShaderLibrary.h"

namespace plom {
namespace {

class ModelsClientTest : public OrganisationTest {
 protected:
  template <class T>
  const Async<T>& WaitUntilDone(const Async<T>& operation) {
    EXPECT_TRUE(Rig.RunUntil([&] { return operation.IsDone(); }));
    return operation;
  }
  std::string LastRequestTarget() const { return Server.Requests().back().Target; }

  const BimApiClient Client{Server.Url(), SessionProperties()};
};

TEST_F(ModelsClientTest, RequestsSourcesNodesAndElements) {
  EXPECT_FALSE(WaitUntilDone(Client.GetBimSourcesListAsync("acme", "north")).Result().empty());
  EXPECT_EQ(LastRequestTarget(), "/api/bim/acme/teams/north/sources?api-version=14.3");

  const Guid sceneLayer = Company->Layers.front().Id, otherLayer = Company->Layers.back().Id;
  const auto nodes =
      WaitUntilDone(Client.GetSceneLayerNodesAsync("acme", "north", "models", Site, 120, {sceneLayer, otherLayer}))
          .Result();
  EXPECT_EQ(LastRequestTarget(), Format("/api/bim/acme/teams/north/sources/models/nodes?api-version=14.3&latitude={0}"
                                        "&longitude={1}&radiusInMeters=120&sceneLayers={2}&sceneLayers={3}",
                                        Site.Latitude, Site.Longitude, sceneLayer, otherLayer));
  ASSERT_EQ(nodes.size(), 1u);
  const std::string nodeId = nodes[0].CompositeId;
  EXPECT_EQ(nodes[0].Type, BimNodeType::GlbModel);
  EXPECT_EQ(nodes[0].LayerGroup, sceneLayer);
  EXPECT_EQ(BimNodeViewModel::ParseCompositeId(nodeId).Third, "pavilion");

  const auto knownElement = Run(Client.GetElementData("acme", "north", nodeId, "house")).Result();
  EXPECT_EQ(knownElement.Attributes.at(0), (std::pair<std::string, std::string>("Name", "Pavilion")));
  const auto unknownElement = Run(Client.GetElementData("acme", "north", nodeId, "a/b c")).Result();
  EXPECT_EQ(LastRequestTarget(),
            "/api/bim/acme/teams/north/nodes/" + PercentEncode(nodeId) + "/elements/a%2Fb%20c?api-version=14.3");
  EXPECT_EQ(unknownElement.Id, "a/b c");
  EXPECT_TRUE(unknownElement.Attributes.empty());
  Server.AddFault({.Path = "/elements/", .Status = 500, .Times = 1});
  EXPECT_TRUE(Run(Client.GetElementData("acme", "north", nodeId, "404")).IsFaulted());

  EXPECT_EQ(ExceptionMessageOf([&] {
              WaitUntilDone(Client.GetSceneLayerNodesAsync("acme", "north", "models", Site, 1, {})).Result();
            }),
            "At least one 'sceneLayers' required");
}

TEST_F(ModelsClientTest, SplitsRequestsForManyLayers) {
  std::vector<Guid> layers{Company->Layers.front().Id};
  while (layers.size() < 400) layers.insert(layers.begin(), Guid::New());
  const auto nodes =
      WaitUntilDone(Client.GetSceneLayerNodesAsync("acme", "north", "models", Site, 120, layers)).Result();
  EXPECT_EQ(nodes.size(), 1u);
  std::size_t requestedLayerCount = 0;
  for (const DemoServer::Request& request : Server.Requests()) {
    EXPECT_LT(request.Target.size(), 2048u);
    const std::string& requestTarget = request.Target;
    for (auto matchPosition = requestTarget.find("sceneLayers="); matchPosition != std::string::npos;
         matchPosition = requestTarget.find("sceneLayers=", matchPosition + 1))
      ++requestedLayerCount;
  }
  EXPECT_EQ(requestedLayerCount, 400u);
}

TEST_F(ModelsClientTest, DownloadsMeshWithProgressAndOneRetry) {
  const Guid sceneLayer = Company->Layers.front().Id;
  const std::string nodeId =
      WaitUntilDone(Client.GetSceneLayerNodesAsync("acme", "north", "models", Site, 120, {sceneLayer}))
          .Result()
          .at(0)
          .CompositeId;
  std::vector<float> reportedRatios;
  const auto downloadMesh = [&](std::stop_token stop = {}) {
    reportedRatios.clear();
    return Client.GetNodeResourceAsync(
        "acme", "north", nodeId, BimNodeResourceType::Mesh,
        [&](const std::string&, float ratio) {
          EXPECT_TRUE(IsMainThread());
          reportedRatios.push_back(ratio);
        },
        stop);
  };
  EXPECT_TRUE(WaitUntilDone(downloadMesh()).Result()->starts_with("glTF"));
  EXPECT_EQ(reportedRatios.back(), 1);
  EXPECT_TRUE(std::ranges::is_sorted(reportedRatios));

  Server.AddFault({.Path = "/resource/", .IsResponseCut = true, .Times = 1});
  EXPECT_TRUE(WaitUntilDone(downloadMesh()).Result()->starts_with("glTF"));
  EXPECT_EQ(Rig.LogCount("(1 left)"), 1);
  Server.AddFault({.Path = "/resource/", .IsResponseCut = true, .Times = 2});
  EXPECT_EQ(ExceptionMessageOf([&] { WaitUntilDone(downloadMesh()).Result(); }),
            "Connection timed out. Retry attempts exceed.");

  const int requestCountBefore = RequestCount("/resource/");
  Server.AddFault({.Path = "/resource/", .Status = 503, .Times = 1});  // the error must not be returned as a mesh
  EXPECT_THROW(WaitUntilDone(downloadMesh()).Result(), RequestFailure);
  EXPECT_EQ(RequestCount("/resource/"), requestCountBefore + 1);
  Server.AddFault({.Path = "/resource/", .DelaySeconds = 0.3, .Times = 1});
  std::stop_source stopSource;
  const auto cancelledDownload = downloadMesh(stopSource.get_token());
  stopSource.request_stop();
  EXPECT_THROW(WaitUntilDone(cancelledDownload).Result(), OperationCancelled);
}

TEST(ModelRecords, ReadsNodeMetadataAndIds) {
  const struct {
    const char* Json;
    bool HasTexture, HasRegions;
    int CullType;
  } cases[] = {
      {R"({"NodeType":1,"CategoryName":"Doors","CullMode":2})", false, false, 2},
      {R"({"NodeType":0,"MaterialDefinitions":{"CullFace":"back"}})", false, false, 2},
      {R"({"NodeType":0,"MaterialDefinitions":{"VertexRegions":true,"CullFace":"Back"}})", false, false, 0},
      {R"({"NodeType":0,"MaterialDefinitions":{"VertexRegions":true},"TextureDefinitions":{"Image":{"Size":32}}})",
       false, true, 0},
      {R"({"NodeType":0,"TextureDefinitions":{"Image":{"Size":33}}})", true, false, 0},
  };
  for (const auto& [json, hasTexture, hasRegions, cullType] : cases) {
    const auto metadata = FromJson<BimNodeMetadataViewModel>(json);
    EXPECT_EQ(metadata.HasTexture(), hasTexture) << json;
    EXPECT_EQ(metadata.HasRegions(), hasRegions) << json;
    EXPECT_EQ(metadata.GetCullType(), cullType) << json;
  }
  EXPECT_THROW(FromJson<BimNodeMetadataViewModel>(R"({"NodeType":2,"CullMode":3})").GetCullType(), std::out_of_range);

  const std::string sourceId = Guid::New().Text();
  EXPECT_EQ(BimNodeViewModel::ParseCompositeId(sourceId + "|a|b|c|d").Fourth, "c");
  EXPECT_EQ(ExceptionMessageOf([&] { BimNodeViewModel::ParseCompositeId(sourceId + "||b|c"); }),
            "Can't parse node composite id " + sourceId + "||b|c");
  EXPECT_EQ(ExceptionMessageOf([] { BimNodeViewModel::ParseCompositeId(""); }), "compositeId");
}

TEST(ModelProgress, CompletesWhenAllNodesHaveEnded) {
  const auto createNodes = [](const std::vector<std::string>& ids) {
    std::vector<BimNodeViewModel> createdNodes(ids.size());
    for (std::size_t i = 0; i < ids.size(); ++i) createdNodes[i].CompositeId = ids[i];
    return createdNodes;
  };
  const auto messageHub = std::make_shared<MessageHub>();
  BimDataProgressTracker loadTracker(messageHub);
  std::vector<float> reportedRatios;
  std::string receivedEvents;
  const auto progressSubscription =
      loadTracker.OnProgressChanged.Subscribe([&](float ratio) { reportedRatios.push_back(ratio); });
  const auto completedSubscription = loadTracker.OnCompleted.Subscribe([&] { receivedEvents += "completed "; });

  const auto firstTracker = loadTracker.CreateSourceTracker({.Slug = "a"}, createNodes({"1", "2"}));
  const auto issueSubscription = firstTracker->OnIssueOccured.Subscribe([&] { receivedEvents += "issue "; });
  messageHub->Publish(BimNodeChunksCountCalculatedMessage{"1", 4});
  firstTracker->TrackNodeLoadProgress("1", 0.5f);
  messageHub->Publish(BimNodeChunkRenderedMessage{"1"});
  messageHub->Publish(BimNodeChunkRenderedMessage{"of another source"});
  EXPECT_FLOAT_EQ(firstTracker->LoadProgress(), 0.25f);
  EXPECT_FLOAT_EQ(firstTracker->RenderProgress(), 0.125f);
  messageHub->Publish(BimNodeEndedMessage{"1", true});
  firstTracker->ForceComplete("2");
  EXPECT_TRUE(firstTracker->IsLoadCompleted() && firstTracker->IsRenderCompleted());
  EXPECT_EQ(receivedEvents, "issue ");  // the load is not complete, as other sources may still respond

  const auto secondTracker = loadTracker.CreateSourceTracker({.Slug = "b"}, createNodes({"3"}));
  const auto thirdTracker = loadTracker.CreateSourceTracker({.Slug = "c"}, createNodes({"4"}));
  loadTracker.CompleteSetup();
  EXPECT_FLOAT_EQ(reportedRatios.back(), 1 / 3.0f);
  secondTracker->CancelLoad();
  EXPECT_FLOAT_EQ(reportedRatios.back(), 0.5f);
  EXPECT_EQ(loadTracker.GetSourceTracker("b"), nullptr);
  thirdTracker->ForceComplete("4");
  EXPECT_EQ(reportedRatios.back(), 1);
  loadTracker.CancelLoad();
  EXPECT_EQ(receivedEvents, "issue completed ");

  BimDataProgressTracker emptyLoadTracker(messageHub);
  emptyLoadTracker.CompleteSetup();
  EXPECT_TRUE(emptyLoadTracker.IsCompleted());
}

TEST(ModelMaterials, AreSharedAndFollowTheShadingMode) {
  BimModelsMaterialsManager materialsManager(Material("Standard"), DefaultShadingModes());
  BimNodeViewModel node, fullModelNode;
  fullModelNode.ShowFullModel = true;
  fullModelNode.Metadata = FromJson<BimNodeMetadataViewModel>(R"({"NodeType":1,"CullMode":1})");
  const MaterialPtr plainMaterial = materialsManager.GetMaterialForModel(node, {});
  EXPECT_EQ(plainMaterial, materialsManager.GetMaterialForModel(node, {}));
  const MaterialPtr redMaterial = materialsManager.GetMaterialForModel(fullModelNode, {{1, 0, 0, 1}});
  EXPECT_EQ(redMaterial->MainColour(), (Colour{1, 0, 0, 1}));
  EXPECT_TRUE(redMaterial->IsKeywordEnabled("IGNORE_GLOBAL_OCCLUSION"));
  EXPECT_FALSE(plainMaterial->IsKeywordEnabled("IGNORE_GLOBAL_OCCLUSION"));
  EXPECT_EQ(redMaterial->CurrentRenderState().CulledSide, 1);

  for (const auto& [shadingType, shadingName] : EnumEntries<SurfaceShadingType>()) {
    materialsManager.ChangeShadingMode(shadingType);
    const MaterialPtr greenMaterial = materialsManager.GetMaterialForModel(node, {{0, 1, 0, 1}});
    EXPECT_EQ(plainMaterial->Shader(), greenMaterial->Shader());
    if (shadingType == SurfaceShadingType::Grid) {
      EXPECT_NE(plainMaterial->GetTexture("_PatternTexture"), nullptr);
      EXPECT_EQ(plainMaterial->GetTexture("_PatternTexture"), greenMaterial->GetTexture("_PatternTexture"));
    }
    EXPECT_NE(greenMaterial->CurrentRenderState().Shader->FragmentSource, DescribeShader("Standard").FragmentSource)
        << shadingName;  // a missing shader would be replaced by "Standard"
  }
  EXPECT_EQ(redMaterial->MainColour(), (Colour{1, 0, 0, 1}));
  EXPECT_EQ(redMaterial.use_count(), 1);

  EXPECT_THROW(BimModelsMaterialsManager(Material("Standard"), {{SurfaceShadingType::Plain, "Standard"}}),
               std::invalid_argument);
}

}  // namespace
}  // namespace plom

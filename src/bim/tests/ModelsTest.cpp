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
  const Async<T>& Finish(const Async<T>& operation) {
    EXPECT_TRUE(Rig.RunUntil([&] { return operation.IsDone(); }));
    return operation;
  }
  std::string LastRequest() const { return Server.Requests().back().Target; }

  const BimApiClient Client{Server.Url(), SessionProperties()};
  const std::string Pavilion = "pavilion";
};

TEST_F(ModelsClientTest, RequestsSourcesNodesAndElements) {
  EXPECT_FALSE(Finish(Client.GetBimSourcesListAsync("acme", "north")).Result().empty());
  EXPECT_EQ(LastRequest(), "/api/bim/acme/teams/north/sources?api-version=14.3");

  const Guid layer = Company->Layers.front().Id, other = Company->Layers.back().Id;
  const auto nodes =
      Finish(Client.GetSceneLayerNodesAsync("acme", "north", "models", Site, 120, {layer, other})).Result();
  EXPECT_EQ(LastRequest(), Format("/api/bim/acme/teams/north/sources/models/nodes?api-version=14.3&latitude={0}"
                                  "&longitude={1}&radiusInMeters=120&sceneLayers={2}&sceneLayers={3}",
                                  Site.Latitude, Site.Longitude, layer, other));
  ASSERT_EQ(nodes.size(), 1u);
  const std::string id = nodes[0].CompositeId;
  EXPECT_EQ(nodes[0].Type, BimNodeType::GlbModel);
  EXPECT_EQ(nodes[0].LayerGroup, layer);
  EXPECT_EQ(BimNodeViewModel::ParseCompositeId(id).Third, "pavilion");

  const auto house = Run(Client.GetElementData("acme", "north", id, "house")).Result();
  EXPECT_EQ(house.Attributes.at(0), (std::pair<std::string, std::string>("Name", "Pavilion")));
  const auto unknown = Run(Client.GetElementData("acme", "north", id, "a/b c")).Result();
  EXPECT_EQ(LastRequest(),
            "/api/bim/acme/teams/north/nodes/" + PercentEncode(id) + "/elements/a%2Fb%20c?api-version=14.3");
  EXPECT_EQ(unknown.Id, "a/b c");
  EXPECT_TRUE(unknown.Attributes.empty());
  Server.Fail({.Path = "/elements/", .Status = 500, .Times = 1});
  EXPECT_TRUE(Run(Client.GetElementData("acme", "north", id, "404")).IsFaulted());

  EXPECT_EQ(FailureOf([&] { Finish(Client.GetSceneLayerNodesAsync("acme", "north", "models", Site, 1, {})).Result(); }),
            "At least one 'sceneLayers' required");
}

TEST_F(ModelsClientTest, SplitsRequestsForManyLayers) {
  std::vector<Guid> layers{Company->Layers.front().Id};
  while (layers.size() < 400) layers.insert(layers.begin(), Guid::New());
  const auto nodes = Finish(Client.GetSceneLayerNodesAsync("acme", "north", "models", Site, 120, layers)).Result();
  EXPECT_EQ(nodes.size(), 1u);
  std::size_t requestedLayers = 0;
  for (const DemoServer::Request& request : Server.Requests()) {
    EXPECT_LT(request.Target.size(), 2048u);
    const std::string& target = request.Target;
    for (auto position = target.find("sceneLayers="); position != std::string::npos;
         position = target.find("sceneLayers=", position + 1))
      ++requestedLayers;
  }
  EXPECT_EQ(requestedLayers, 400u);
}

TEST_F(ModelsClientTest, DownloadsMeshWithProgressAndOneRetry) {
  const Guid layer = Company->Layers.front().Id;
  const std::string id =
      Finish(Client.GetSceneLayerNodesAsync("acme", "north", "models", Site, 120, {layer})).Result().at(0).CompositeId;
  std::vector<float> reportedRatios;
  const auto fetch = [&](std::stop_token stop = {}) {
    reportedRatios.clear();
    return Client.GetNodeResourceAsync(
        "acme", "north", id, BimNodeResourceType::Mesh,
        [&](const std::string&, float ratio) {
          EXPECT_TRUE(IsMainThread());
          reportedRatios.push_back(ratio);
        },
        stop);
  };
  EXPECT_TRUE(Finish(fetch()).Result()->starts_with("glTF"));
  EXPECT_EQ(reportedRatios.back(), 1);
  EXPECT_TRUE(std::ranges::is_sorted(reportedRatios));

  Server.Fail({.Path = "/resource/", .IsCut = true, .Times = 1});
  EXPECT_TRUE(Finish(fetch()).Result()->starts_with("glTF"));
  EXPECT_EQ(Rig.LogCount("(1 left)"), 1);
  Server.Fail({.Path = "/resource/", .IsCut = true, .Times = 2});
  EXPECT_EQ(FailureOf([&] { Finish(fetch()).Result(); }), "Connection timed out. Retry attempts exceed.");

  const int requestsBefore = Requested("/resource/");
  Server.Fail({.Path = "/resource/", .Status = 503, .Times = 1});  // its body must not be read as a mesh
  EXPECT_THROW(Finish(fetch()).Result(), RequestFailure);
  EXPECT_EQ(Requested("/resource/"), requestsBefore + 1);
  Server.Fail({.Path = "/resource/", .DelaySeconds = 0.3, .Times = 1});
  std::stop_source stop;
  const auto cancelled = fetch(stop.get_token());
  stop.request_stop();
  EXPECT_THROW(Finish(cancelled).Result(), OperationCancelled);
}

TEST(ModelRecords, ReadsNodeMetadataAndIds) {
  const struct {
    const char* Json;
    bool HasTexture, HasRegions;
    int Cull;
  } cases[] = {
      {R"({"NodeType":1,"CategoryName":"Doors","CullMode":2})", false, false, 2},
      {R"({"NodeType":0,"MaterialDefinitions":{"CullFace":"back"}})", false, false, 2},
      {R"({"NodeType":0,"MaterialDefinitions":{"VertexRegions":true,"CullFace":"Back"}})", false, false, 0},
      {R"({"NodeType":0,"MaterialDefinitions":{"VertexRegions":true},"TextureDefinitions":{"Image":{"Size":32}}})",
       false, true, 0},
      {R"({"NodeType":0,"TextureDefinitions":{"Image":{"Size":33}}})", true, false, 0},
  };
  for (const auto& [json, hasTexture, hasRegions, cull] : cases) {
    const auto metadata = FromJson<BimNodeMetadataViewModel>(json);
    EXPECT_EQ(metadata.HasTexture(), hasTexture) << json;
    EXPECT_EQ(metadata.HasRegions(), hasRegions) << json;
    EXPECT_EQ(metadata.GetCullType(), cull) << json;
  }
  EXPECT_THROW(FromJson<BimNodeMetadataViewModel>(R"({"NodeType":2,"CullMode":3})").GetCullType(), std::out_of_range);

  const std::string source = Guid::New().Text();
  EXPECT_EQ(BimNodeViewModel::ParseCompositeId(source + "|a|b|c|d").Fourth, "c");
  EXPECT_EQ(FailureOf([&] { BimNodeViewModel::ParseCompositeId(source + "||b|c"); }),
            "Can't parse node composite id " + source + "||b|c");
  EXPECT_EQ(FailureOf([] { BimNodeViewModel::ParseCompositeId(""); }), "compositeId");
}

TEST(ModelProgress, CompletesAfterAllSourcesAndNodes) {
  const auto nodes = [](const std::vector<std::string>& ids) {
    std::vector<BimNodeViewModel> made(ids.size());
    for (std::size_t i = 0; i < ids.size(); ++i) made[i].CompositeId = ids[i];
    return made;
  };
  const auto hub = std::make_shared<MessageHub>();
  BimDataProgressTracker total(hub);
  std::vector<float> reportedRatios;
  std::string events;
  const auto progressSubscription =
      total.OnProgressChanged.Subscribe([&](float ratio) { reportedRatios.push_back(ratio); });
  const auto completedSubscription = total.OnCompleted.Subscribe([&] { events += "completed "; });

  const auto first = total.CreateSourceTracker({.Slug = "a"}, nodes({"1", "2"}));
  const auto issueSubscription = first->OnIssueOccured.Subscribe([&] { events += "issue "; });
  hub->Publish(BimNodeChunksCountCalculatedMessage{"1", 4});
  first->TrackNodeLoadProgress("1", 0.5f);
  hub->Publish(BimNodeChunkRenderedMessage{"1"});
  hub->Publish(BimNodeChunkRenderedMessage{"of another source"});
  EXPECT_FLOAT_EQ(first->LoadProgress(), 0.25f);
  EXPECT_FLOAT_EQ(first->RenderProgress(), 0.125f);
  hub->Publish(BimNodeEndedMessage{"1", true});
  first->ForceComplete("2");
  EXPECT_TRUE(first->IsLoadCompleted() && first->IsRenderCompleted());
  EXPECT_EQ(events, "issue ");  // not complete, as other sources may still respond

  const auto second = total.CreateSourceTracker({.Slug = "b"}, nodes({"3"}));
  const auto third = total.CreateSourceTracker({.Slug = "c"}, nodes({"4"}));
  total.CompleteSetup();
  EXPECT_FLOAT_EQ(reportedRatios.back(), 1 / 3.0f);
  second->CancelLoad();
  EXPECT_FLOAT_EQ(reportedRatios.back(), 0.5f);
  EXPECT_EQ(total.GetSourceTracker("b"), nullptr);
  third->ForceComplete("4");
  EXPECT_EQ(reportedRatios.back(), 1);
  total.CancelLoad();
  EXPECT_EQ(events, "issue completed ");

  BimDataProgressTracker empty(hub);
  empty.CompleteSetup();
  EXPECT_TRUE(empty.IsCompleted());
}

TEST(ModelMaterials, AreSharedAndFollowTheShadingMode) {
  BimModelsMaterialsManager materials(Material("Standard"), DefaultShadingModes());
  BimNodeViewModel node, full;
  full.ShowFullModel = true;
  full.Metadata = FromJson<BimNodeMetadataViewModel>(R"({"NodeType":1,"CullMode":1})");
  const MaterialPtr plainMaterial = materials.GetMaterialForModel(node, {});
  EXPECT_EQ(plainMaterial, materials.GetMaterialForModel(node, {}));
  const MaterialPtr redMaterial = materials.GetMaterialForModel(full, {{1, 0, 0, 1}});
  EXPECT_EQ(redMaterial->MainColour(), (Colour{1, 0, 0, 1}));
  EXPECT_TRUE(redMaterial->IsKeywordEnabled("IGNORE_GLOBAL_OCCLUSION"));
  EXPECT_FALSE(plainMaterial->IsKeywordEnabled("IGNORE_GLOBAL_OCCLUSION"));
  EXPECT_EQ(redMaterial->CurrentRenderState().Cull, 1);

  for (const auto& [type, name] : EnumEntries<SurfaceShadingType>()) {
    materials.ChangeShadingMode(type);
    const MaterialPtr laterMaterial = materials.GetMaterialForModel(node, {{0, 1, 0, 1}});
    EXPECT_EQ(plainMaterial->Shader(), laterMaterial->Shader());
    if (type == SurfaceShadingType::Grid) {
      EXPECT_NE(plainMaterial->GetTexture("_PatternTexture"), nullptr);
      EXPECT_EQ(plainMaterial->GetTexture("_PatternTexture"), laterMaterial->GetTexture("_PatternTexture"));
    }
    EXPECT_NE(laterMaterial->CurrentRenderState().Shader->Fragment, DescribeShader("Standard").Fragment)
        << name;  // a missing shader would be replaced by "Standard"
  }
  EXPECT_EQ(redMaterial->MainColour(), (Colour{1, 0, 0, 1}));
  EXPECT_EQ(redMaterial.use_count(), 1);

  EXPECT_THROW(BimModelsMaterialsManager(Material("Standard"), {{SurfaceShadingType::Plain, "Standard"}}),
               std::invalid_argument);
}

}  // namespace
}  // namespace plom

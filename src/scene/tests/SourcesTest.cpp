// Tests a team whose records come from many data sources. Some of the sources are not available.
#include "SceneRig.h"

namespace plom {
namespace {

// There are 70 layers with one pipe each, but layer l9 has two. The source "works" has the pipes of ten layers, and one
// of the two pipes in l9. The source "canal" has the pipes of three layers. Each other layer has its own source. In
// every seventh layer, the pipe is far from the site.
constexpr int LAYER_COUNT = 70, CANAL_LAYER_COUNT = 3;
constexpr int PIPE_COUNT = 61, WORKS_PIPE_COUNT = 9, CANAL_PIPE_COUNT = 2;  // numbers of pipes near the site

struct ManySourcesFiles : SiteFiles {
  ManySourcesFiles() : SiteFiles("site 51.5 -0.12 40", CreateRecordsText()) {}

  static std::string CreateRecordsText() {
    std::string layerLines, teamLine = "team acme north North", pipeLines;
    for (int i = 0; i < LAYER_COUNT; ++i) {
      const std::string layerName = Format("l{0}", i);
      layerLines += Format("layer {0} {0} 1E88E5 relative\n", layerName);
      teamLine += " " + layerName;
      const int metresEast = i % 7 == 0 ? 5000 : i % 50, metresNorth = i / 50;
      const std::string pipeLine =
          Format("pipe {0} {0} 1 0 0 0.2 1 {1} {2} {1} {3}\n", layerName, metresEast, metresNorth, metresNorth + 3);
      if (i / 10 == 2 || i == 9) pipeLines += "odd source works\n";
      if (i / CANAL_LAYER_COUNT == 14) pipeLines += "odd source canal\n";
      pipeLines += pipeLine;
      if (i == 9) pipeLines += pipeLine;
    }
    return layerLines + teamLine + "\n" + pipeLines;
  }
};

class SourcesTest : public ManySourcesFiles, public SceneTest {
 protected:
  static constexpr double RETRY_TIMEOUT = 70;  // seconds; longer than the pause between two retries

  SourcesTest() : SceneTest(ManySourcesFiles::SiteFile) {}

  int SearchCount() const { return RequestCount("/placemarks/inradius"); }
  bool WaitForPipes(int count) {
    return Rig.RunUntil([&] { return static_cast<int>(PlacemarkCount()) == count; }, RETRY_TIMEOUT);
  }
  std::size_t LastSearchLayerCount() const {
    std::size_t layerCount = 0;
    for (const DemoServer::Request& request : Server.Requests())
      if (request.Target.find("/placemarks/inradius") != std::string::npos)
        layerCount = FromJson<PlacemarkSearchInRadiusRequest>(request.Body).Layers->size();
    return layerCount;
  }
};

TEST_F(SourcesTest, UnavailableSourceCausesOneSearchPerMinute) {
  Server.DisableDataSource("works");
  EXPECT_FALSE(Load());
  Wait(RETRY_TIMEOUT);
  EXPECT_EQ(PlacemarkCount(), PIPE_COUNT - WORKS_PIPE_COUNT);
  const int searchCount = SearchCount();

  EXPECT_LT(searchCount, LAYER_COUNT);
  Wait(180);
  EXPECT_LE(SearchCount(), searchCount + 3);
  Server.ClearFaults();
  EXPECT_TRUE(Rig.RunUntil([&] { return Placemarks->AreLayersComplete(); }, RETRY_TIMEOUT));
  EXPECT_EQ(PlacemarkCount(), PIPE_COUNT);
}

TEST_F(SourcesTest, LimitsRequestsToFailingService) {
  Server.DisableDataSource("works");
  EXPECT_FALSE(Load());
  Server.AddFault({.Path = "/placemarks/inradius", .Status = 500});
  const int searchCount = SearchCount();
  Wait(RETRY_TIMEOUT);
  EXPECT_LE(SearchCount(), searchCount + 12);
  Server.ClearFaults();
  EXPECT_TRUE(WaitForPipes(PIPE_COUNT));
}

TEST_F(SourcesTest, LoadsEachSourceWhenAvailableAgain) {
  auto& layersManager = SingletonOf<SceneLayersManager>();
  const std::vector<Guid> allLayers = layersManager.GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  layersManager.SetActiveLayersForGroup(LayersGroup::All, {allLayers.begin(), allLayers.begin() + LAYER_COUNT / 3});
  Server.DisableDataSource("works");
  Server.DisableDataSource("canal");
  EXPECT_FALSE(Load());
  Wait(15);  // retries for some layers have started
  layersManager.SetActiveLayersForGroup(LayersGroup::All, allLayers);
  EXPECT_TRUE(WaitForPipes(PIPE_COUNT - WORKS_PIPE_COUNT - CANAL_PIPE_COUNT));
  Wait(RETRY_TIMEOUT);
  Server.ClearFaults();
  Server.DisableDataSource("canal");
  EXPECT_TRUE(WaitForPipes(PIPE_COUNT - CANAL_PIPE_COUNT));
  Wait(2 * RETRY_TIMEOUT);
  // The last search had only the layers of "canal": all others are up to date, even those without pipes near the site.
  EXPECT_EQ(LastSearchLayerCount(), CANAL_LAYER_COUNT);
  Server.ClearFaults();
  EXPECT_TRUE(WaitForPipes(PIPE_COUNT));
}

}  // namespace
}  // namespace plom

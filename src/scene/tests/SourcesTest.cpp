// Tests a team whose records come from many data sources. Some of the sources are not available.
#include "SceneRig.h"

namespace plom {
namespace {

// There are 70 layers. The source "works" of a contractor has ten of them, and shares one more with the town. The
// source "canal" has three, and the town has the others. In every seventh layer, no pipe is near the site.
constexpr int LAYERS = 70, CANAL_LAYERS = 3;
constexpr int ALL_PIPES = 61, WORKS_PIPES = 9, CANAL_PIPES = 2;  // numbers of pipes near the site

struct ManySourcesFiles : SiteFiles {
  ManySourcesFiles() : SiteFiles("site 51.5 -0.12 40", Records()) {}

  static std::string Records() {
    std::string layers, team = "team acme north North", pipes;
    for (int i = 0; i < LAYERS; ++i) {
      const std::string name = Format("l{0}", i);
      layers += Format("layer {0} {0} 1E88E5 relative\n", name);
      team += " " + name;
      const int east = i % 7 == 0 ? 5000 : i % 50, north = i / 50;
      const std::string pipe = Format("pipe {0} {0} 1 0 0 0.2 1 {1} {2} {1} {3}\n", name, east, north, north + 3);
      if (i / 10 == 2 || i == 9) pipes += "odd source works\n";
      if (i / CANAL_LAYERS == 14) pipes += "odd source canal\n";
      pipes += pipe;
      if (i == 9) pipes += pipe;
    }
    return layers + team + "\n" + pipes;
  }
};

class SourcesTest : public ManySourcesFiles, public SceneTest {
 protected:
  static constexpr double TIMEOUT = 70;  // seconds

  SourcesTest() : SceneTest(ManySourcesFiles::Site) {}

  int SearchCount() const { return RequestCount("/placemarks/inradius"); }
  bool WaitForPipes(int count) {
    return Rig.RunUntil([&] { return static_cast<int>(PlacemarkCount()) == count; }, TIMEOUT);
  }
  std::size_t LayersInLastSearch() const {
    std::size_t count = 0;
    for (const DemoServer::Request& request : Server.Requests())
      if (request.Target.find("/placemarks/inradius") != std::string::npos)
        count = FromJson<PlacemarkSearchInRadiusRequest>(request.Body).Layers->size();
    return count;
  }
};

TEST_F(SourcesTest, UnavailableSourceCausesOneSearchPerMinute) {
  Server.CloseSource("works");
  EXPECT_FALSE(Load());
  Wait(TIMEOUT);
  EXPECT_EQ(PlacemarkCount(), ALL_PIPES - WORKS_PIPES);
  const int searches = SearchCount();

  EXPECT_LT(searches, LAYERS);
  Wait(180);
  EXPECT_LE(SearchCount(), searches + 3);
  Server.ClearFaults();
  EXPECT_TRUE(Rig.RunUntil([&] { return Placemarks->IsComplete(); }, TIMEOUT));
  EXPECT_EQ(PlacemarkCount(), ALL_PIPES);
}

TEST_F(SourcesTest, LimitsRequestsToFailingService) {
  Server.CloseSource("works");
  EXPECT_FALSE(Load());
  Server.Fail({.Path = "/placemarks/inradius", .Status = 500});
  const int searches = SearchCount();
  Wait(TIMEOUT);
  EXPECT_LE(SearchCount(), searches + 12);
  Server.ClearFaults();
  EXPECT_TRUE(WaitForPipes(ALL_PIPES));
}

TEST_F(SourcesTest, LoadsEachSourceWhenAvailableAgain) {
  auto& layers = SingletonOf<SceneLayersManager>();
  const std::vector<Guid> allLayers = layers.GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  layers.SetActiveLayersForGroup(LayersGroup::All, {allLayers.begin(), allLayers.begin() + LAYERS / 3});
  Server.CloseSource("works");
  Server.CloseSource("canal");
  EXPECT_FALSE(Load());
  Wait(15);  // retries for some layers have started
  layers.SetActiveLayersForGroup(LayersGroup::All, allLayers);
  EXPECT_TRUE(WaitForPipes(ALL_PIPES - WORKS_PIPES - CANAL_PIPES));
  Wait(TIMEOUT);
  Server.ClearFaults();
  Server.CloseSource("canal");
  EXPECT_TRUE(WaitForPipes(ALL_PIPES - CANAL_PIPES));
  Wait(2 * TIMEOUT);
  EXPECT_EQ(LayersInLastSearch(), CANAL_LAYERS);  // all other layers are up to date, even those without pipes here
  Server.ClearFaults();
  EXPECT_TRUE(WaitForPipes(ALL_PIPES));
}

}  // namespace
}  // namespace plom

// A team's records come from many sources, and some of those are away.
#include "SceneRig.h"

namespace plom {
namespace {

// Of 70 layers a contractor serves ten, the canal's owner three, and both the town and the contractor one. In every
// seventh nothing lies here.
constexpr int LAYERS = 70, CANAL_LAYERS = 3;
constexpr int ALL = 61, OF_WORKS = 9, OF_CANAL = 2;  // pipes

struct ManySources : SiteFiles {
  ManySources() : SiteFiles("site 51.5 -0.12 40", Records()) {}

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

class SourcesTest : public ManySources, public SceneTest {
 protected:
  static constexpr double SOON = 70;  // seconds

  SourcesTest() : SceneTest(ManySources::Site) {}

  int Searches() const { return Requested("/placemarks/inradius"); }
  bool Stand(int count) {
    return Rig.RunUntil([&] { return static_cast<int>(Count()) == count; }, SOON);
  }
  std::size_t LayersAskedForLast() const {
    std::size_t count = 0;
    for (const DemoServer::Request& request : Server.Requests())
      if (request.Target.find("/placemarks/inradius") != std::string::npos)
        count = FromJson<PlacemarkSearchInRadiusRequest>(request.Body).Layers->size();
    return count;
  }
};

TEST_F(SourcesTest, ASourceThatIsAwayCostsItsServiceOneSearchAMinute) {
  Server.CloseSource("works");
  EXPECT_FALSE(Load());
  Wait(SOON);
  EXPECT_EQ(Count(), ALL - OF_WORKS);
  const int searches = Searches();

  EXPECT_LT(searches, LAYERS);
  Wait(180);
  EXPECT_LE(Searches(), searches + 3);
  Server.ClearFaults();
  EXPECT_TRUE(Rig.RunUntil([&] { return Placemarks->IsComplete(); }, SOON));
  EXPECT_EQ(Count(), ALL);
}

TEST_F(SourcesTest, AServiceThatFailsWhileLayersAreInDoubtIsLeftAlone) {
  Server.CloseSource("works");
  EXPECT_FALSE(Load());
  Server.Fail({.Path = "/placemarks/inradius", .Status = 500});
  const int searches = Searches();
  Wait(SOON);
  EXPECT_LE(Searches(), searches + 12);
  Server.ClearFaults();
  EXPECT_TRUE(Stand(ALL));
}

TEST_F(SourcesTest, SourcesMayComeBackOneByOne) {
  auto& layers = SingletonOf<SceneLayersManager>();
  const std::vector<Guid> all = layers.GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  layers.SetActiveLayersForGroup(LayersGroup::All, {all.begin(), all.begin() + LAYERS / 3});
  Server.CloseSource("works");
  Server.CloseSource("canal");
  EXPECT_FALSE(Load());
  Wait(15);  // some are being asked for
  layers.SetActiveLayersForGroup(LayersGroup::All, all);
  EXPECT_TRUE(Stand(ALL - OF_WORKS - OF_CANAL));
  Wait(SOON);
  Server.ClearFaults();
  Server.CloseSource("canal");
  EXPECT_TRUE(Stand(ALL - OF_CANAL));
  Wait(2 * SOON);
  EXPECT_EQ(LayersAskedForLast(), CANAL_LAYERS);  // also where nothing lies, that is known
  Server.ClearFaults();
  EXPECT_TRUE(Stand(ALL));
}

}  // namespace
}  // namespace plom

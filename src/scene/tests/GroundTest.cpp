#include "FixedHeightController.h"
#include "SceneRig.h"

namespace plom {
namespace {

constexpr float CENTIMETRE = 0.01f;

// A walk up a street of 10 %, metre by metre of what happens.
TEST(GroundLift, WhatTheUserHasClimbedIsNoDrift) {
  const struct {
    const char* What;
    float Ground;  // as it was measured, metres above where the scene began
    GroundLift::Terrain Terrain;
    float FlatGroundOffset, Drift;
  } steps[]{
      {"the flat ground follows him", 1, {1, false}, 1, 0},        {"tracking has sunk", 1.9f, {2, false}, 2, -0.1f},
      {"the relief needs no climb", 3, {3, true}, 0, 0},           {"it drifts, too", 4.2f, {4, true}, 0, 0.2f},
      {"a tile is missing under the relief", 5, {{}, true}, 0, 0}, {"no terrain at all", 6, {{}, false}, 6, 0},
      {"millimetres do not count", 6.005f, {{}, false}, 6, 0},     {"it has come", 7, {7, false}, 7, 0}};
  GroundLift lift;
  for (const auto& step : steps) {
    SCOPED_TRACE(step.What);
    EXPECT_NEAR(lift.ApplyMeasurement(step.Ground, step.Terrain), step.Drift, 1e-5f);
    EXPECT_NEAR(lift.FlatGroundOffset(), step.FlatGroundOffset, 1e-5f);
  }
}

// A straight street that rises by 10 % to the east, with a gas main on record by its height above the ellipsoid and a
// water main by its depth, both 1 m deep.
struct StreetFiles : SiteFiles {
  explicit StreetFiles(const std::string& ground, const std::string& ponds = "")
      : SiteFiles("site 51.5 -0.12 40\n" + ground,
                  "layer gas \"Gas\" FDD835 absolute\nlayer water \"Water\" 1E88E5 relative\n"
                  "team acme north \"North\" gas water\npipe gas \"Gas main\" 1 0 0 0.2 1 -90 2 90 2\n"
                  "pipe water \"Water main\" 1 0 0 0.2 1 -90 4 90 4\n" +
                      ponds) {}
};

class SlopeTest : public StreetFiles, public SceneTest {
 protected:
  explicit SlopeTest(const std::string& ground = "slope 0.1 0", const std::string& ponds = "")
      : StreetFiles(ground, ponds), SceneTest(StreetFiles::Site) {}

  // The user walks there with the phone as high above the ground as before, and the ground is measured.
  void Walk(float east, float height = USER_HEIGHT) {
    Eye->SetPosition({east, 0.1f * east + height - USER_HEIGHT, 0});
    if (const float drift = Scene->ApplyMeasuredGround(height); drift != 0) Scene->LiftSceneRoot(drift);
    Rig.RunFrames(2);
  }
  // Where the pipe lies at the user's place, in metres above the ground that he stands on.
  float HeightOf(const char* title, float userHeight = USER_HEIGHT) const {
    return HeightOf(title, Eye->Position() - UP * userHeight);
  }
  float HeightOf(const char* title, const Vector3& feet) const {
    const SceneObject& pipe = Find(title)->Placemark();
    const std::vector<Vector3>& line = pipe.Get<VertexRenderer>()->Vertices();
    for (std::size_t i = 1; i < line.size(); ++i) {
      const Vector3 from = pipe.ToWorld(line[i - 1]), to = pipe.ToWorld(line[i]);
      if (from.x <= feet.x && feet.x <= to.x) return glm::mix(from, to, (feet.x - from.x) / (to.x - from.x)).y - feet.y;
    }
    return std::numeric_limits<float>::quiet_NaN();
  }
  void ExpectAllDeep(float metres = 1) {
    EXPECT_NEAR(HeightOf("Gas main"), -metres, 0.03f);
    EXPECT_NEAR(HeightOf("Water main"), -metres, 0.03f);
  }
};

TEST_F(SlopeTest, HeightsCountFromTheGroundAsItIsShownOrAsItIs) {
  ASSERT_TRUE(Load());
  const Vector3 point(30, 0, 0);
  EXPECT_NEAR(Scene->HeightAboveShownGround(point), USER_HEIGHT, CENTIMETRE);
  EXPECT_NEAR(Scene->HeightAboveTrueGround(point), USER_HEIGHT - 3, CENTIMETRE);
  Scene->SetLandscapeMode(true);
  EXPECT_NEAR(Scene->HeightAboveShownGround(point), USER_HEIGHT - 3, CENTIMETRE);
  EXPECT_NEAR(Scene->HeightAboveTrueGround(point), USER_HEIGHT - 3, CENTIMETRE);

  const GeoCoordinate place = Location->GetLocation(point).IgnoreAltitude();
  EXPECT_LT(glm::distance(Scene->PointOf(place), {30, 3 - USER_HEIGHT, 0}), CENTIMETRE);
  EXPECT_LT(glm::distance(Scene->PointOf({place.Latitude, place.Longitude, 40}), {30, -USER_HEIGHT, 0}), CENTIMETRE);
}

TEST_F(SlopeTest, PipesKeepTheirDepthOnAWalkWhicheverGroundIsShown) {
  ASSERT_TRUE(Load());
  for (const float place : {10.0f, 40.0f, -20.0f}) {
    SCOPED_TRACE(place);
    Walk(place);
    ExpectAllDeep();
    EXPECT_NEAR(Scene->HeightAboveGround(Eye->Position() - UP * (USER_HEIGHT + 1), Find("Gas main")->Placemark()), -1,
                0.03f);
    Eye->Translate({5, 0.5f, 0});
    Rig.Wait(1.1);
    ExpectAllDeep();
    Scene->ToggleLandscapeMode();  // before anybody measures again
    Rig.RunFrames(5);
    ExpectAllDeep();
  }
}

TEST_F(SlopeTest, WithoutTerrainTheGroundLiesAtTheUsersFeetAndLaterWhereItIs) {
  for (const bool isReliefShown : {false, true}) {
    SCOPED_TRACE(isReliefShown);
    Server.Fail({.Path = "/tiledata/", .Status = 500});
    Server.Fail({.Path = "/elevation/ellipsoidal", .Status = 500});
    Scene->SetLandscapeMode(isReliefShown);
    Scene->GetLandscapeProvider().CustomElevationProvider = Guid::New();  // who has sent nothing before
    EXPECT_FALSE(Load());
    Walk(30);
    EXPECT_NEAR(HeightOf("Water main"), -1, CENTIMETRE);
    EXPECT_NEAR(Scene->HeightAboveTrueGround(Eye->Position()), USER_HEIGHT, CENTIMETRE);
    Vector3 hit;
    EXPECT_TRUE(Scene->GetLandscape().RaycastToHighPoly({Eye->Position(), {0.6f, -0.8f, 0}}, 50, hit));
    EXPECT_NEAR(hit.y, Eye->Position().y - USER_HEIGHT, CENTIMETRE);

    const int loads = Rig.LogCount("Scene preload end");
    Server.ClearFaults();
    ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("Scene preload end") > loads; }));
    ASSERT_TRUE(Rig.RunUntil([&] { return Scene->GetLandscapeProvider().IsComplete(); }));
    Rig.RunFrames(5);
    ExpectAllDeep();
  }
}

// The office's own terrain is refused, or its survey has no heights there.
TEST_F(SlopeTest, WhoSeesWhatMayHangInTheAirIsTold) {
  auto& layers = SingletonOf<SceneLayersManager>();
  const std::vector<Guid> all = layers.GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  for (const char* path : {"/tiledata/", "/elevation/ellipsoidal"}) Server.Fail({.Path = path, .Status = 403});
  EXPECT_FALSE(Load());
  EXPECT_TRUE(Scene->IsGroundUnknownNear(SceneTest::Site));
  EXPECT_FALSE(Scene->IsGroundUnknownNear(Location->GetLocation({250, 0, 0})));
  layers.SetActiveLayersForGroup(LayersGroup::All, {all.back()});  // water, by its depth
  EXPECT_FALSE(Scene->IsGroundUnknownNear(SceneTest::Site));
  layers.SetActiveLayersForGroup(LayersGroup::All, all);
  EXPECT_TRUE(Rig.RunUntil([&] { return Scene->IsGroundUnknownNear(SceneTest::Site); }));

  Scene->OnGnssModeChanged(GnssMode::ExternalOnly);
  Scene->OnIsGnssElevationEnabledChanged(true);
  EXPECT_TRUE(Scene->IsGroundUnknownNear(SceneTest::Site));
  Scene->LiftEllipsoidalRoot(-40);  // as the receiver tells
  Scene->OnGnssModeChanged(GnssMode::Internal);
  EXPECT_FALSE(Scene->IsGroundUnknownNear(SceneTest::Site));

  EXPECT_FALSE(Load());
  EXPECT_TRUE(Scene->IsGroundUnknownNear(SceneTest::Site));
  Server.ClearFaults();
  EXPECT_TRUE(Rig.RunUntil([&] { return !Scene->IsGroundUnknownNear(SceneTest::Site); }));
}

// As where a receiver connects far from where the phone's own position had the user, or after a phone was in a pocket.
TEST_F(SlopeTest, WhenTheSceneIsMovedLevelTheGroundKeepsItsDistance) {
  for (const bool isReliefShown : {false, true}) {
    SCOPED_TRACE(isReliefShown);
    Scene->SetLandscapeMode(isReliefShown);
    ASSERT_TRUE(Load());
    Eye->SetPosition(Vector3(0));
    Scene->MoveAlongGround([&] { Scene->SetSceneRootHorizontalPosition({-40, 0, 0}); });
    Rig.RunFrames(2);
    ExpectAllDeep();
    EXPECT_NEAR(Scene->HeightAboveShownGround(Eye->Position()), USER_HEIGHT, 0.03f);
  }
}

TEST_F(SlopeTest, ThePolesEndMovesNothing) {
  ASSERT_TRUE(Load());
  auto& control = Scene->Object().Add<FixedHeightController>();
  control.SetElevationPole(2);
  control.SetFixedHeightState(FixedHeightState::RelatedPoleHeight);
  for (const float place : {0.0f, 20.0f}) {
    Eye->SetPosition({place, 0.1f * place + 0.5f, 0});  // the pole stands on the street
    Rig.RunFrames(2);
    EXPECT_NEAR(HeightOf("Gas main", 2), -1, 0.03f);
    EXPECT_NEAR(HeightOf("Water main", 2), -1, 0.03f);
  }
  control.SetFixedHeightState(FixedHeightState::None);
  Rig.RunFrames(2);
  EXPECT_NEAR(HeightOf("Gas main", 2), -1, 0.03f);
  EXPECT_NEAR(HeightOf("Water main", 2), -1, 0.03f);
}

struct HillTest : SlopeTest {
  HillTest() : SlopeTest("hill 0 0 50 2\nhill 80 0 30 -1") {}
};

TEST_F(HillTest, APipeFollowsTheGroundOverACrestAndThroughADip) {
  Scene->SetLandscapeMode(true);
  ASSERT_TRUE(Load());
  Rig.RunFrames(5);
  for (float east = -80; east <= 80; east += 5) {
    const Vector3 ground = Scene->GetLandscape().GetSurfacePoint({east, 0, 4});
    EXPECT_NEAR(HeightOf("Water main", ground), -1, 0.1f) << east;
  }
}

// Terrain has no heights of water.
struct BridgeTest : SlopeTest {
  BridgeTest() : SlopeTest("slope 0.01 0", "pond 0 0 12") {}
};

TEST_F(BridgeTest, OverWaterTheGroundGoesOn) {
  Scene->SetLandscapeMode(true);
  ASSERT_TRUE(Load());
  Rig.RunFrames(2);
  ExpectAllDeep();
}

struct SeaTest : SlopeTest {
  SeaTest() : SlopeTest("slope 0 0", "pond 0 0 9999") {}
};

TEST_F(SeaTest, TilesWithoutAnyHeightCountAsNotLoadedAndAreNotAskedForAgain) {
  Scene->SetLandscapeMode(true);
  EXPECT_FALSE(Load());
  EXPECT_FALSE(Scene->GetLandscape().FindSurfacePoint({}).has_value());
  Rig.RunFrames(2);
  ExpectAllDeep();
  const int asked = Requested("/terrain/");
  Rig.Wait(30);
  EXPECT_EQ(Requested("/terrain/"), asked);
}

using GroundTest = SceneTest;

TEST_F(GroundTest, TheReliefIsShownWhileAnybodyNeedsIt) {
  int changes = 0;
  const auto listening = Scene->GetOnSurfaceModeChanged().Subscribe([&] { ++changes; });
  std::shared_ptr<void> pit = Scene->KeepReliefShown(), placement = Scene->KeepReliefShown();
  EXPECT_FALSE(Scene->IsSurfaceFlat());
  placement = nullptr;
  EXPECT_FALSE(Scene->IsSurfaceFlat());
  placement = Scene->KeepReliefShown();
  pit = nullptr;
  EXPECT_FALSE(Scene->IsSurfaceFlat());
  placement = nullptr;
  EXPECT_TRUE(Scene->IsSurfaceFlat());
  EXPECT_EQ(changes, 2);

  pit = Scene->KeepReliefShown();
  Scene->SetLandscapeMode(true);  // the user's choice counts afterwards
  pit = nullptr;
  EXPECT_FALSE(Scene->IsSurfaceFlat());
}

}  // namespace
}  // namespace plom

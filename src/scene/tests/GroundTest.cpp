#include "FixedHeightController.h"
#include "SceneRig.h"

namespace plom {
namespace {

constexpr float CENTIMETRE = 0.01f;

// The user walks uphill. In each step, the ground's height is measured again. The terrain and the drift of tracking
// differ between the steps.
TEST(GroundLift, DistinguishesClimbFromDrift) {
  const struct {
    const char* Description;
    float GroundHeight;  // measured height in metres above the ground at the scene's start
    GroundLift::Terrain Terrain;
    float FlatGroundOffset, Drift;
  } steps[]{{"the flat ground follows the user", 1, {1, false}, 1, 0},
            {"tracking is too low", 1.9f, {2, false}, 2, -0.1f},
            {"the relief is shown, so nothing is offset", 3, {3, true}, 0, 0},
            {"tracking is too high", 4.2f, {4, true}, 0, 0.2f},
            {"a tile is missing while the relief is shown", 5, {{}, true}, 0, 0},
            {"there is no terrain", 6, {{}, false}, 6, 0},
            {"millimetres are ignored", 6.005f, {{}, false}, 6, 0},
            {"terrain was loaded", 7, {7, false}, 7, 0}};
  GroundLift groundLift;
  for (const auto& step : steps) {
    SCOPED_TRACE(step.Description);
    EXPECT_NEAR(groundLift.ApplyClimbAndFindDrift(step.GroundHeight, step.Terrain), step.Drift, 1e-5f);
    EXPECT_NEAR(groundLift.FlatGroundOffset(), step.FlatGroundOffset, 1e-5f);
  }
}

// A straight street that rises by 10 % to the east. The record of the gas main has its height above the ellipsoid, that
// of the water main its depth. Both are 1 m below the ground.
struct StreetFiles : SiteFiles {
  explicit StreetFiles(const std::string& groundDescription, const std::string& extraRecords = "")
      : SiteFiles("site 51.5 -0.12 40\n" + groundDescription,
                  "layer gas \"Gas\" FDD835 absolute\nlayer water \"Water\" 1E88E5 relative\n"
                  "team acme north \"North\" gas water\npipe gas \"Gas main\" 1 0 0 0.2 1 -90 2 90 2\n"
                  "pipe water \"Water main\" 1 0 0 0.2 1 -90 4 90 4\n" +
                      extraRecords) {}
};

class SlopeTest : public StreetFiles, public SceneTest {
 protected:
  explicit SlopeTest(const std::string& groundDescription = "slope 0.1 0", const std::string& extraRecords = "")
      : StreetFiles(groundDescription, extraRecords), SceneTest(StreetFiles::SiteFile) {}

  // Moves the user to this position, with the phone at this height above the ground, and corrects the scene by this
  // height, as if it had been measured.
  void WalkAndMeasureHeight(float metresEast, float phoneHeight = USER_HEIGHT) {
    CameraObject->SetPosition({metresEast, 0.1f * metresEast + phoneHeight - USER_HEIGHT, 0});
    if (const float drift = Scene->ApplyClimbAndFindDrift(phoneHeight); drift != 0) Scene->LiftSceneRoot(drift);
    Rig.RunFrames(2);
  }
  // Returns the pipe's height at the user's position, in metres above the ground where the user stands.
  float PipeHeightAboveGround(const char* title, float userHeight = USER_HEIGHT) const {
    return PipeHeightAboveGround(title, CameraObject->Position() - UP * userHeight);
  }
  float PipeHeightAboveGround(const char* title, const Vector3& groundPoint) const {
    const SceneObject& pipe = Find(title)->Placemark();
    const std::vector<Vector3>& vertices = pipe.Get<VertexRenderer>()->Vertices();
    for (std::size_t i = 1; i < vertices.size(); ++i) {
      const Vector3 start = pipe.ToWorld(vertices[i - 1]), end = pipe.ToWorld(vertices[i]);
      if (start.x <= groundPoint.x && groundPoint.x <= end.x)
        return glm::mix(start, end, (groundPoint.x - start.x) / (end.x - start.x)).y - groundPoint.y;
    }
    return std::numeric_limits<float>::quiet_NaN();
  }
  void ExpectPipeDepths(float metres = 1) {
    EXPECT_NEAR(PipeHeightAboveGround("Gas main"), -metres, 0.03f);
    EXPECT_NEAR(PipeHeightAboveGround("Water main"), -metres, 0.03f);
  }
};

TEST_F(SlopeTest, FlatDrawingDoesNotChangeTrueHeight) {
  ASSERT_TRUE(Load());
  const Vector3 uphillPoint(30, 0, 0);
  EXPECT_NEAR(Scene->HeightAboveShownGround(uphillPoint), USER_HEIGHT, CENTIMETRE);
  EXPECT_NEAR(Scene->HeightAboveTerrain(uphillPoint), USER_HEIGHT - 3, CENTIMETRE);
  Scene->SetLandscapeMode(true);
  EXPECT_NEAR(Scene->HeightAboveShownGround(uphillPoint), USER_HEIGHT - 3, CENTIMETRE);
  EXPECT_NEAR(Scene->HeightAboveTerrain(uphillPoint), USER_HEIGHT - 3, CENTIMETRE);

  const GeoCoordinate uphillLocation = LocationManager->GetLocation(uphillPoint).IgnoreAltitude();
  EXPECT_LT(glm::distance(Scene->GeoCoordinateToWorld(uphillLocation), {30, 3 - USER_HEIGHT, 0}), CENTIMETRE);
  EXPECT_LT(glm::distance(Scene->GeoCoordinateToWorld({uphillLocation.Latitude, uphillLocation.Longitude, 40}),
                          {30, -USER_HEIGHT, 0}),
            CENTIMETRE);
}

TEST_F(SlopeTest, PipesKeepDepthOnSlope) {
  ASSERT_TRUE(Load());
  for (const float metresEast : {10.0f, 40.0f, -20.0f}) {
    SCOPED_TRACE(metresEast);
    WalkAndMeasureHeight(metresEast);
    ExpectPipeDepths();
    EXPECT_NEAR(
        Scene->HeightAboveGround(CameraObject->Position() - UP * (USER_HEIGHT + 1), Find("Gas main")->Placemark()), -1,
        0.03f);
    CameraObject->Translate({5, 0.5f, 0});
    Rig.Wait(1.1);
    ExpectPipeDepths();
    Scene->ToggleLandscapeMode();  // switches the relief before the height is measured again
    Rig.RunFrames(5);
    ExpectPipeDepths();
  }
}

TEST_F(SlopeTest, GroundIsAtFeetWithoutTerrain) {
  for (const bool isReliefShown : {false, true}) {
    SCOPED_TRACE(isReliefShown);
    Server.AddFault({.Path = "/tiledata/", .Status = 500});
    Server.AddFault({.Path = "/elevation/ellipsoidal", .Status = 500});
    Scene->SetLandscapeMode(isReliefShown);
    Scene->GetLandscapeProvider().CustomElevationProvider = Guid::New();  // another source of terrain, not cached
    EXPECT_FALSE(Load());
    WalkAndMeasureHeight(30);
    EXPECT_NEAR(PipeHeightAboveGround("Water main"), -1, CENTIMETRE);
    EXPECT_NEAR(Scene->HeightAboveTerrain(CameraObject->Position()), USER_HEIGHT, CENTIMETRE);
    Vector3 hit;
    EXPECT_TRUE(Scene->GetLandscape().RaycastToHighPoly({CameraObject->Position(), {0.6f, -0.8f, 0}}, 50, hit));
    EXPECT_NEAR(hit.y, CameraObject->Position().y - USER_HEIGHT, CENTIMETRE);

    const int loadCount = Rig.LogCount("Scene preload end");
    Server.ClearFaults();
    ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("Scene preload end") > loadCount; }));
    ASSERT_TRUE(Rig.RunUntil([&] { return Scene->GetLandscapeProvider().IsTerrainComplete(); }));
    Rig.RunFrames(5);
    ExpectPipeDepths();
  }
}

// The ground's height is unknown, for example because the user has no access to the organisation's terrain.
TEST_F(SlopeTest, UnknownGroundAffectsOnlyAbsoluteHeights) {
  auto& layersManager = SingletonOf<SceneLayersManager>();
  const std::vector<Guid> allLayers = layersManager.GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  for (const char* path : {"/tiledata/", "/elevation/ellipsoidal"}) Server.AddFault({.Path = path, .Status = 403});
  EXPECT_FALSE(Load());
  EXPECT_TRUE(Scene->IsGroundHeightUnknownNear(SceneTest::Site));
  EXPECT_FALSE(Scene->IsGroundHeightUnknownNear(LocationManager->GetLocation({250, 0, 0})));
  // Switches off the gas layer. The records of the water layer have depths, not absolute heights.
  layersManager.SetActiveLayersForGroup(LayersGroup::All, {allLayers.back()});
  EXPECT_FALSE(Scene->IsGroundHeightUnknownNear(SceneTest::Site));
  layersManager.SetActiveLayersForGroup(LayersGroup::All, allLayers);
  EXPECT_TRUE(Rig.RunUntil([&] { return Scene->IsGroundHeightUnknownNear(SceneTest::Site); }));

  Scene->OnGnssModeChanged(GnssMode::ExternalOnly);
  Scene->OnIsGnssElevationEnabledChanged(true);
  EXPECT_TRUE(Scene->IsGroundHeightUnknownNear(SceneTest::Site));
  Scene->LiftEllipsoidalRoot(-40);  // as after the receiver has measured a height
  Scene->OnGnssModeChanged(GnssMode::Internal);
  EXPECT_FALSE(Scene->IsGroundHeightUnknownNear(SceneTest::Site));

  EXPECT_FALSE(Load());
  EXPECT_TRUE(Scene->IsGroundHeightUnknownNear(SceneTest::Site));
  Server.ClearFaults();
  EXPECT_TRUE(Rig.RunUntil([&] { return !Scene->IsGroundHeightUnknownNear(SceneTest::Site); }));
}

// The user's position in the scene is corrected by 40 m, for example because a receiver was connected. On a slope, this
// must not change the user's height above the ground.
TEST_F(SlopeTest, PositionCorrectionKeepsUserHeight) {
  for (const bool isReliefShown : {false, true}) {
    SCOPED_TRACE(isReliefShown);
    Scene->SetLandscapeMode(isReliefShown);
    ASSERT_TRUE(Load());
    CameraObject->SetPosition(Vector3(0));
    Scene->MoveAlongGround([&] { Scene->SetSceneRootHorizontalPosition({-40, 0, 0}); });
    Rig.RunFrames(2);
    ExpectPipeDepths();
    EXPECT_NEAR(Scene->HeightAboveShownGround(CameraObject->Position()), USER_HEIGHT, 0.03f);
  }
}

TEST_F(SlopeTest, LeavingPoleModeKeepsPipeDepths) {
  ASSERT_TRUE(Load());
  auto& heightController = Scene->Object().Add<FixedHeightController>();
  heightController.SetElevationPole(2);
  heightController.SetFixedHeightState(FixedHeightState::RelatedPoleHeight);
  for (const float metresEast : {0.0f, 20.0f}) {
    // The phone is on the pole, 2 m above the street.
    CameraObject->SetPosition({metresEast, 0.1f * metresEast + 0.5f, 0});
    Rig.RunFrames(2);
    EXPECT_NEAR(PipeHeightAboveGround("Gas main", 2), -1, 0.03f);
    EXPECT_NEAR(PipeHeightAboveGround("Water main", 2), -1, 0.03f);
  }
  heightController.SetFixedHeightState(FixedHeightState::None);
  Rig.RunFrames(2);
  EXPECT_NEAR(PipeHeightAboveGround("Gas main", 2), -1, 0.03f);
  EXPECT_NEAR(PipeHeightAboveGround("Water main", 2), -1, 0.03f);
}

struct HillTest : SlopeTest {
  HillTest() : SlopeTest("hill 0 0 50 2\nhill 80 0 30 -1") {}
};

TEST_F(HillTest, PipeFollowsHillsAndDips) {
  Scene->SetLandscapeMode(true);
  ASSERT_TRUE(Load());
  Rig.RunFrames(5);
  for (float metresEast = -80; metresEast <= 80; metresEast += 5) {
    const Vector3 groundPoint = Scene->GetLandscape().GetSurfacePoint({metresEast, 0, 4});
    EXPECT_NEAR(PipeHeightAboveGround("Water main", groundPoint), -1, 0.1f) << metresEast;
  }
}

// A street over a pond, where the terrain has no heights. The ground must continue there.
struct BridgeTest : SlopeTest {
  BridgeTest() : SlopeTest("slope 0.01 0", "pond 0 0 12") {}
};

TEST_F(BridgeTest, GroundContinuesOverWater) {
  Scene->SetLandscapeMode(true);
  ASSERT_TRUE(Load());
  Rig.RunFrames(2);
  ExpectPipeDepths();
}

struct SeaTest : SlopeTest {
  SeaTest() : SlopeTest("slope 0 0", "pond 0 0 9999") {}
};

TEST_F(SeaTest, DoesNotRequestEmptyTilesAgain) {
  Scene->SetLandscapeMode(true);
  EXPECT_FALSE(Load());
  EXPECT_FALSE(Scene->GetLandscape().FindSurfacePoint({}).has_value());
  Rig.RunFrames(2);
  ExpectPipeDepths();
  const int requestCount = RequestCount("/terrain/");
  Rig.Wait(30);
  EXPECT_EQ(RequestCount("/terrain/"), requestCount);
}

using GroundTest = SceneTest;

TEST_F(GroundTest, ReliefIsShownWhileTokenExists) {
  int reliefChangeCount = 0;
  const auto subscription = Scene->GetOnSurfaceModeChanged().Subscribe([&] { ++reliefChangeCount; });
  std::shared_ptr<void> pitToken = Scene->KeepReliefShown(), placementToken = Scene->KeepReliefShown();
  EXPECT_FALSE(Scene->IsSurfaceFlat());
  placementToken = nullptr;
  EXPECT_FALSE(Scene->IsSurfaceFlat());
  placementToken = Scene->KeepReliefShown();
  pitToken = nullptr;
  EXPECT_FALSE(Scene->IsSurfaceFlat());
  placementToken = nullptr;
  EXPECT_TRUE(Scene->IsSurfaceFlat());
  EXPECT_EQ(reliefChangeCount, 2);

  pitToken = Scene->KeepReliefShown();
  Scene->SetLandscapeMode(true);  // the user's choice applies after the token is destroyed
  pitToken = nullptr;
  EXPECT_FALSE(Scene->IsSurfaceFlat());
}

}  // namespace
}  // namespace plom

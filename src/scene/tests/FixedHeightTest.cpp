#include "FixedHeightController.h"
#include "FixedLocationControl.h"
#include "SceneRig.h"

namespace plom {
namespace {

class FixedHeightTest : public SceneTest {
 protected:
  FixedHeightTest() { Control = &Scene->Object().Add<FixedHeightController>(); }
  // Metres of the camera above the terrain, a frame later.
  float Height() {
    Rig.RunFrames();
    return Eye->Position().y - Scene->GetLandscape().GetSurfacePoint(Eye->Position()).y;
  }
  Ref<FixedHeightController> Control;
};

TEST_F(FixedHeightTest, TheGroundKeepsItsDistanceOnASlope) {
  Scene->SetLandscapeMode(true);
  ASSERT_TRUE(Load());
  Eye->SetPosition({0, 0.3f, 0});
  Control->SetFixedHeightState(FixedHeightState::RelatedUserHeight);
  const float height = Height();
  EXPECT_NEAR(height, USER_HEIGHT + 0.3f, 0.01f);
  for (const Vector3& place : {Vector3(40, 0.3f, 0), Vector3(40, 0.8f, -30), Vector3(-20, 0, 10)}) {
    Eye->SetPosition(place);
    EXPECT_NEAR(Height(), height, 1e-3f) << ToJson(place);
  }
  EXPECT_NEAR(Location->GetUserHeight(), height, 0.01f);  // with which the next load begins
  Location->SetUserHeight(height + 0.2f);
  EXPECT_NEAR(Height(), height + 0.2f, 1e-3f);

  Control->SetElevationPole(2);
  Control->SetFixedHeightState(FixedHeightState::RelatedPoleHeight);
  EXPECT_NEAR(Height(), 2, 1e-3f);
  Control->SetElevationPole(1.8f);  // the user changes its height and puts it away
  Control->SetFixedHeightState(FixedHeightState::None);
  EXPECT_NEAR(Height(), 2, 1e-3f);  // nothing moves
  Eye->SetPosition({-20, 1, 10});
  EXPECT_NEAR(Height(), 3, 1e-3f);  // moves freely again
}

TEST_F(FixedHeightTest, OfStatesThatFollowEachOtherAtOnceOnlyTheLastCounts) {
  ASSERT_TRUE(Load());
  Eye->SetPosition({0, 0.3f, 0});
  Control->SetElevationPole(2);
  for (const FixedHeightState state :
       {FixedHeightState::RelatedPoleHeight, FixedHeightState::RelatedUserHeight, FixedHeightState::None})
    Control->SetFixedHeightState(state);
  EXPECT_NEAR(Height(), USER_HEIGHT + 0.3f, 0.01f);
  EXPECT_EQ(Location->GetUserHeight(), USER_HEIGHT);
}

// He may hold it anywhere while the camera's pose means nothing.
TEST_F(FixedHeightTest, TheHeightThatIsKeptIsTheOneThatTrackingKnows) {
  auto& ar = dynamic_cast<TestAr&>(*CurrentPhone().Ar);
  Scene->SetLandscapeMode(true);
  ASSERT_TRUE(Load());
  ar.TrackingState = ArTrackingState::Limited;
  Eye->SetPosition({0, -0.4f, 0});
  Rig.RunFrames(2);
  Control->SetFixedHeightState(FixedHeightState::RelatedUserHeight);
  Rig.RunFrames(2);
  Eye->SetPosition(Vector3(0));
  ar.TrackingState = ArTrackingState::SessionTracking;
  Rig.RunFrames(2);
  EXPECT_NEAR(Height(), USER_HEIGHT, 0.01f);
}

// Its foot may stand on a bare cable; then it is lifted a little, and set down beside the trench.
TEST_F(FixedHeightTest, APoleStandsInATrenchUntilItIsClearlyOutOfIt) {
  ASSERT_TRUE(Load());
  float phone = 2;  // metres above the ground
  Control->MeasureHeight = [&] { return phone; };
  Control->SetElevationPole(2);
  Control->SetFixedHeightState(FixedHeightState::RelatedPoleHeight);
  for (const auto& [measured, kept] : {std::pair(1.8f, 2.0f), {1.55f, 1.55f}, {1.8f, 1.8f}, {1.9f, 2.0f}}) {
    phone = measured;
    Rig.Wait(1.1);
    EXPECT_NEAR(Height(), kept, 1e-3f) << measured;
  }
}

TEST_F(FixedHeightTest, SwitchedOnBeforeThereIsTerrainItWaitsForIt) {
  for (const FixedHeightState state : {FixedHeightState::RelatedPoleHeight, FixedHeightState::RelatedUserHeight})
    Control->SetFixedHeightState(state);
  Rig.RunFrames(3);
  EXPECT_EQ(Scene->GetLandscapeRelatedRootContainer().Position().y, 0);
  ASSERT_TRUE(Load());
  EXPECT_NEAR(Height(), USER_HEIGHT, 1e-3f);
}

TEST_F(FixedHeightTest, TheSceneFollowsTheCameraSideways) {
  auto& control = Scene->Object().Add<FixedLocationControl>();
  control.SetFixedLocationState(true);
  Eye->SetEuler({20, 70, 0});
  Eye->SetPosition({1, 0.5f, 0});
  Rig.RunFrames(2);
  EXPECT_TRUE(NearlyEqual(Scene->GetSceneRootPosition(), {1, 0, 0}));
  control.SetFixedLocationState(false);
  Eye->SetPosition({5, 0.5f, 0});
  Rig.RunFrames();
  EXPECT_TRUE(NearlyEqual(Scene->GetSceneRootPosition(), {1, 0, 0}));
}

}  // namespace
}  // namespace plom

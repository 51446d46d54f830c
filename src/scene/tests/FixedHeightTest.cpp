#include "FixedHeightController.h"
#include "FixedLocationControl.h"
#include "SceneRig.h"

namespace plom {
namespace {

class FixedHeightTest : public SceneTest {
 protected:
  FixedHeightTest() { Controller = &Scene->Object().Add<FixedHeightController>(); }
  // Returns the camera's height above the terrain in metres, one frame later.
  float CameraHeight() {
    Rig.RunFrames();
    return CameraObject->Position().y - Scene->GetLandscape().GetSurfacePoint(CameraObject->Position()).y;
  }
  Ref<FixedHeightController> Controller;
};

TEST_F(FixedHeightTest, GroundKeepsDistanceOnSlope) {
  Scene->SetLandscapeMode(true);
  ASSERT_TRUE(Load());
  CameraObject->SetPosition({0, 0.3f, 0});
  Controller->SetFixedHeightState(FixedHeightState::RelatedUserHeight);
  const float height = CameraHeight();
  EXPECT_NEAR(height, USER_HEIGHT + 0.3f, 0.01f);
  for (const Vector3& position : {Vector3(40, 0.3f, 0), Vector3(40, 0.8f, -30), Vector3(-20, 0, 10)}) {
    CameraObject->SetPosition(position);
    EXPECT_NEAR(CameraHeight(), height, 1e-3f) << ToJson(position);
  }
  EXPECT_NEAR(Location->GetUserHeight(), height, 0.01f);  // the next load uses this height
  Location->SetUserHeight(height + 0.2f);
  EXPECT_NEAR(CameraHeight(), height + 0.2f, 1e-3f);

  Controller->SetElevationPole(2);
  Controller->SetFixedHeightState(FixedHeightState::RelatedPoleHeight);
  EXPECT_NEAR(CameraHeight(), 2, 1e-3f);
  Controller->SetElevationPole(1.8f);  // has no effect, as the mode is switched off in the same frame
  Controller->SetFixedHeightState(FixedHeightState::None);
  EXPECT_NEAR(CameraHeight(), 2, 1e-3f);  // switching off does not move the ground
  CameraObject->SetPosition({-20, 1, 10});
  EXPECT_NEAR(CameraHeight(), 3, 1e-3f);  // the ground no longer follows the camera
}

TEST_F(FixedHeightTest, AppliesOnlyLastStateSetInFrame) {
  ASSERT_TRUE(Load());
  CameraObject->SetPosition({0, 0.3f, 0});
  Controller->SetElevationPole(2);
  for (const FixedHeightState state :
       {FixedHeightState::RelatedPoleHeight, FixedHeightState::RelatedUserHeight, FixedHeightState::None})
    Controller->SetFixedHeightState(state);
  EXPECT_NEAR(CameraHeight(), USER_HEIGHT + 0.3f, 0.01f);
  EXPECT_EQ(Location->GetUserHeight(), USER_HEIGHT);
}

// While tracking is lost, the camera's height is wrong, so the user's height must not be measured with it.
TEST_F(FixedHeightTest, MeasuresHeightOnlyWhileTrackingWorks) {
  auto& ar = dynamic_cast<TestAr&>(*CurrentPhone().Ar);
  Scene->SetLandscapeMode(true);
  ASSERT_TRUE(Load());
  ar.TrackingState = ArTrackingState::Limited;
  CameraObject->SetPosition({0, -0.4f, 0});
  Rig.RunFrames(2);
  Controller->SetFixedHeightState(FixedHeightState::RelatedUserHeight);
  Rig.RunFrames(2);
  CameraObject->SetPosition(Vector3(0));
  ar.TrackingState = ArTrackingState::SessionTracking;
  Rig.RunFrames(2);
  EXPECT_NEAR(CameraHeight(), USER_HEIGHT, 0.01f);
}

// The user stands the pole on an open cable, lifts it a little, and then puts it beside the trench.
TEST_F(FixedHeightTest, DetectsPoleInTrench) {
  ASSERT_TRUE(Load());
  float phoneHeight = 2;  // metres above the ground
  Controller->MeasureHeight = [&] { return phoneHeight; };
  Controller->SetElevationPole(2);
  Controller->SetFixedHeightState(FixedHeightState::RelatedPoleHeight);
  for (const auto& [measured, expected] : {std::pair(1.8f, 2.0f), {1.55f, 1.55f}, {1.8f, 1.8f}, {1.9f, 2.0f}}) {
    phoneHeight = measured;
    Rig.Wait(1.1);
    EXPECT_NEAR(CameraHeight(), expected, 1e-3f) << measured;
  }
}

TEST_F(FixedHeightTest, FixedHeightCanBeEnabledBeforeLoad) {
  for (const FixedHeightState state : {FixedHeightState::RelatedPoleHeight, FixedHeightState::RelatedUserHeight})
    Controller->SetFixedHeightState(state);
  Rig.RunFrames(3);
  EXPECT_EQ(Scene->GetLandscapeRelatedRootContainer().Position().y, 0);
  ASSERT_TRUE(Load());
  EXPECT_NEAR(CameraHeight(), USER_HEIGHT, 1e-3f);
}

TEST_F(FixedHeightTest, SceneFollowsCameraHorizontally) {
  auto& locationControl = Scene->Object().Add<FixedLocationControl>();
  locationControl.SetFixedLocationState(true);
  CameraObject->SetEuler({20, 70, 0});
  CameraObject->SetPosition({1, 0.5f, 0});
  Rig.RunFrames(2);
  EXPECT_TRUE(NearlyEqual(Scene->GetSceneRootPosition(), {1, 0, 0}));
  locationControl.SetFixedLocationState(false);
  CameraObject->SetPosition({5, 0.5f, 0});
  Rig.RunFrames();
  EXPECT_TRUE(NearlyEqual(Scene->GetSceneRootPosition(), {1, 0, 0}));
}

}  // namespace
}  // namespace plom

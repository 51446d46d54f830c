#include "FixedHeightController.h"
#include "FixedLocationControl.h"
#include "SceneRig.h"

namespace plom {
namespace {

class FixedHeightTest : public SceneTest {
 protected:
  FixedHeightTest() { HeightController = &Scene->Object().Add<FixedHeightController>(); }
  // Returns the camera's height above the terrain in metres, one frame later.
  float CameraHeightAfterFrame() {
    Rig.RunFrames();
    return CameraObject->Position().y - Scene->GetLandscape().GetSurfacePoint(CameraObject->Position()).y;
  }
  Ref<FixedHeightController> HeightController;
};

TEST_F(FixedHeightTest, GroundFollowsCameraInFixedHeightMode) {
  Scene->SetLandscapeMode(true);
  ASSERT_TRUE(Load());
  CameraObject->SetPosition({0, 0.3f, 0});
  HeightController->SetFixedHeightState(FixedHeightState::RelatedUserHeight);
  const float initialCameraHeight = CameraHeightAfterFrame();
  EXPECT_NEAR(initialCameraHeight, USER_HEIGHT + 0.3f, 0.01f);
  for (const Vector3& cameraPosition : {Vector3(40, 0.3f, 0), Vector3(40, 0.8f, -30), Vector3(-20, 0, 10)}) {
    CameraObject->SetPosition(cameraPosition);
    EXPECT_NEAR(CameraHeightAfterFrame(), initialCameraHeight, 1e-3f) << ToJson(cameraPosition);
  }
  EXPECT_NEAR(LocationManager->GetUserHeight(), initialCameraHeight, 0.01f);  // the next load uses this height
  LocationManager->SetUserHeight(initialCameraHeight + 0.2f);
  EXPECT_NEAR(CameraHeightAfterFrame(), initialCameraHeight + 0.2f, 1e-3f);

  HeightController->SetElevationPole(2);
  HeightController->SetFixedHeightState(FixedHeightState::RelatedPoleHeight);
  EXPECT_NEAR(CameraHeightAfterFrame(), 2, 1e-3f);
  HeightController->SetElevationPole(1.8f);  // has no effect, as the mode is switched off in the same frame
  HeightController->SetFixedHeightState(FixedHeightState::None);
  EXPECT_NEAR(CameraHeightAfterFrame(), 2, 1e-3f);  // switching off does not move the ground
  CameraObject->SetPosition({-20, 1, 10});
  EXPECT_NEAR(CameraHeightAfterFrame(), 3, 1e-3f);  // the ground no longer follows the camera
}

TEST_F(FixedHeightTest, AppliesLastModeSetInFrame) {
  ASSERT_TRUE(Load());
  CameraObject->SetPosition({0, 0.3f, 0});
  HeightController->SetElevationPole(2);
  for (const FixedHeightState mode :
       {FixedHeightState::RelatedPoleHeight, FixedHeightState::RelatedUserHeight, FixedHeightState::None})
    HeightController->SetFixedHeightState(mode);
  EXPECT_NEAR(CameraHeightAfterFrame(), USER_HEIGHT + 0.3f, 0.01f);
  EXPECT_EQ(LocationManager->GetUserHeight(), USER_HEIGHT);
}

// While tracking is lost, the camera's height is wrong, and must not be used to measure the user's height.
TEST_F(FixedHeightTest, MeasuresUserHeightOnlyIfTrackingWorks) {
  auto& arSession = dynamic_cast<TestAr&>(*CurrentPhone().Ar);
  Scene->SetLandscapeMode(true);
  ASSERT_TRUE(Load());
  arSession.TrackingState = ArTrackingState::Limited;
  CameraObject->SetPosition({0, -0.4f, 0});
  Rig.RunFrames(2);
  HeightController->SetFixedHeightState(FixedHeightState::RelatedUserHeight);
  Rig.RunFrames(2);
  CameraObject->SetPosition(Vector3(0));
  arSession.TrackingState = ArTrackingState::SessionTracking;
  Rig.RunFrames(2);
  EXPECT_NEAR(CameraHeightAfterFrame(), USER_HEIGHT, 0.01f);
}

// The user stands the pole on a cable in an open trench, lifts the pole a little, and then puts it beside the trench.
TEST_F(FixedHeightTest, DetectsPoleInTrench) {
  ASSERT_TRUE(Load());
  float measuredPhoneHeight = 2;  // metres above the ground
  HeightController->MeasurePhoneHeight = [&] { return measuredPhoneHeight; };
  HeightController->SetElevationPole(2);
  HeightController->SetFixedHeightState(FixedHeightState::RelatedPoleHeight);
  for (const auto& [newPhoneHeight, expectedCameraHeight] :
       {std::pair(1.8f, 2.0f), {1.55f, 1.55f}, {1.8f, 1.8f}, {1.9f, 2.0f}}) {
    measuredPhoneHeight = newPhoneHeight;
    Rig.Wait(1.1);
    EXPECT_NEAR(CameraHeightAfterFrame(), expectedCameraHeight, 1e-3f) << newPhoneHeight;
  }
}

TEST_F(FixedHeightTest, FixedHeightCanBeEnabledBeforeLoad) {
  for (const FixedHeightState mode : {FixedHeightState::RelatedPoleHeight, FixedHeightState::RelatedUserHeight})
    HeightController->SetFixedHeightState(mode);
  Rig.RunFrames(3);
  EXPECT_EQ(Scene->GetLandscapeRelatedRootContainer().Position().y, 0);
  ASSERT_TRUE(Load());
  EXPECT_NEAR(CameraHeightAfterFrame(), USER_HEIGHT, 1e-3f);
}

TEST_F(FixedHeightTest, FixedLocationMovesSceneWithCamera) {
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

#include "TrackingWatch.h"

#include "Camera.h"
#include "Clock.h"
#include "PlomTest.h"
#include "TestAr.h"

namespace plom {
namespace {

class TrackingWatchTest : public PlomTest {
 protected:
  TrackingWatchTest() {
    CurrentPhone().Ar = Ar;
    SessionOrigin = SceneObject::Create("Session");
    CameraObject = SceneObject::Create("Camera", &*SessionOrigin);
    CameraObject->SetTag("MainCamera");
    CameraObject->Add<Camera>();
    Watch = &RoutineHost->Object().Add<TrackingWatch>();
    Watch->RelocalisationFailed.AddListener(&*RoutineHost, [this] { ++FailedRelocalisationCount; });
    Rig.RunFrames();
  }
  void SetTracking(bool isWorking) {
    Ar->TrackingState = isWorking ? ArTrackingState::SessionTracking : ArTrackingState::Limited;
    Rig.RunFrames();
  }

  const std::shared_ptr<TestAr> Ar = std::make_shared<TestAr>();
  Ref<SceneObject> SessionOrigin, CameraObject;
  Ref<TrackingWatch> Watch;
  int FailedRelocalisationCount = 0;
};

// While tracking is lost, the receiver moves the camera east. Then tracking works again.
TEST_F(TrackingWatchTest, RelocalisationUndoesShiftByReceiver) {
  const struct {
    const char* Description;
    // Metres to the east: the phone's own estimate during the loss, the shift by the receiver's fix, and the position
    // that tracking reports after the loss.
    float EstimatedPosition, ReceiverShift, PositionAfterLoss;
    bool HasOriginChanged, KeepsShift, HasRelocalisationFailed;
  } cases[]{{"the user has walked", 0, 6, 6, false, false, false},
            {"the user has walked on after the last fix", 0, 6, 12, false, false, false},
            {"the user has walked back after the last fix, or relocalisation has failed", 0, 6, 0, false, true, true},
            {"the user has nearly walked back after the last fix", 0, 0.25f, -0.3f, false, true, true},
            {"the user has stood still", 0, 0.08f, 0.01f, false, true, false},
            {"the user has made a step", 0, 0.4f, 0.4f, false, false, false},
            {"the phone's estimate was too far", 2.4f, -0.4f, 2, false, false, false},
            {"no fix, and tracking continues from the phone's estimate", 2.4f, 0, 2.4f, false, true, true},
            {"no fix, but tracking finds its old position", 2.4f, 0, 2, false, true, false},
            {"the user has covered the lens", 1.8f, 0, 1.8f, false, true, false},
            {"the origin has changed while the user walked", 0, 6, 1, true, true, false}};
  for (const auto& testCase : cases) {
    SCOPED_TRACE(testCase.Description);
    SessionOrigin->SetPosition(Vector3(0));
    CameraObject->SetLocalPosition(Vector3(0));
    FailedRelocalisationCount = 0;
    SetTracking(true);
    SetTracking(false);
    EXPECT_TRUE(Watch->IsTrackingLost());
    for (int i = 1; i <= 60; ++i) {
      CameraObject->SetLocalPosition({testCase.EstimatedPosition * static_cast<float>(i) / 60, 0, 0});
      Rig.RunFrames();
    }
    EXPECT_NEAR(Watch->SecondsSinceTrackingLoss(), 60 * Rig.FRAME_SECONDS, 0.1);
    Watch->ShiftCamera({testCase.ReceiverShift, 0, 0});
    if (testCase.HasOriginChanged) Ar->OriginChanged.Invoke();
    CameraObject->SetLocalPosition({testCase.PositionAfterLoss, 0, 0});
    SetTracking(true);
    EXPECT_FALSE(Watch->IsTrackingLost());
    EXPECT_NEAR(SessionOrigin->Position().x, testCase.KeepsShift ? testCase.ReceiverShift : 0, 1e-4f);
    EXPECT_EQ(FailedRelocalisationCount, testCase.HasRelocalisationFailed);
  }
}

// When tracking corrects its map, the camera jumps. Fast movement in a vehicle must not count as a jump, even if the
// display shows each camera image for two frames.
TEST_F(TrackingWatchTest, ReportsJumpsButNotFastMovement) {
  std::vector<Vector3> jumps;
  Watch->CameraJumped.AddListener(&*RoutineHost, [&](const Vector3& vector) { jumps.push_back(vector); });
  // Changes the camera's speed evenly within ten seconds. Speeds are in metres per second.
  const auto accelerateCamera = [&](float startSpeed, float endSpeed, int framesPerImage) {
    constexpr int FRAME_COUNT = 300;
    float distanceSinceImage = 0;
    for (int i = 1; i <= FRAME_COUNT; ++i) {
      distanceSinceImage +=
          glm::mix(startSpeed, endSpeed, static_cast<float>(i) / FRAME_COUNT) * static_cast<float>(Rig.FRAME_SECONDS);
      if (i % framesPerImage == 0)
        CameraObject->SetLocalPosition(CameraObject->LocalPosition() + RIGHT * std::exchange(distanceSinceImage, 0.0f));
      Rig.RunFrames();
    }
  };
  const auto moveCamera = [&](float metres) {
    CameraObject->SetLocalPosition(CameraObject->LocalPosition() + FORWARD * metres);
    Rig.RunFrames();
  };
  SetTracking(true);
  const double trackedSince = Watch->TrackedSince();
  for (const int framesPerImage : {1, 2}) {
    accelerateCamera(0, 15, framesPerImage);
    accelerateCamera(15, 0, framesPerImage);
  }
  // The long movement in a frame of one second must not count as a jump, even if the camera image is one frame late.
  for (const bool isImageLate : {false, true}) {
    if (isImageLate) Rig.RunFrames(1, 1);
    CameraObject->SetLocalPosition(CameraObject->LocalPosition() + RIGHT * 1.3f);
    Rig.RunFrames(1, isImageLate ? Rig.FRAME_SECONDS : 1);
    accelerateCamera(1.3f, 1.3f, 1);
  }
  moveCamera(0.1f);  // too short for a jump
  EXPECT_TRUE(jumps.empty());
  const Vector3 startPosition = Watch->PositionWithoutJumps();
  EXPECT_EQ(Watch->StableTrackingSince(), trackedSince);

  accelerateCamera(1.3f, 1.3f, 1);
  moveCamera(0.3f);
  Rig.Wait(0.3);
  moveCamera(0.2f);
  ASSERT_EQ(jumps.size(), 2u);
  // PositionWithoutJumps() must include the user's walk, but not the jumps.
  EXPECT_LT(glm::distance(Watch->PositionWithoutJumps(), startPosition + RIGHT * 1.3f * 10.0f), 0.01f);
  EXPECT_LT(glm::distance(jumps[1], FORWARD * 0.2f), 1e-4f);
  EXPECT_NEAR(Watch->StableTrackingSince(), CurrentClock().MonotonicSeconds(), 0.1);
  EXPECT_EQ(Watch->TrackedSince(), trackedSince);  // a jump is no loss of tracking

  SetTracking(false);
  CameraObject->SetLocalPosition(CameraObject->LocalPosition() + FORWARD * 2.0f);
  SetTracking(true);
  EXPECT_EQ(jumps.size(), 2u);
  moveCamera(0.3f);
  EXPECT_EQ(jumps.size(), 3u) << "just after tracking has found its old position";
}

// A jump of the camera in the frame in which tracking is lost does not mean that relocalisation has worked.
TEST_F(TrackingWatchTest, JumpAtTrackingLossIsNoRelocalisation) {
  SetTracking(true);
  CameraObject->SetLocalPosition({2.5f, 0, 0});
  SetTracking(false);
  SetTracking(true);
  EXPECT_EQ(FailedRelocalisationCount, 1);
}

TEST_F(TrackingWatchTest, UnsupportedTrackingIsNeverPending) {
  EXPECT_FALSE(Watch->IsTrackingPending());
  SetTracking(false);
  EXPECT_TRUE(Watch->IsTrackingPending());
  Ar->TrackingState = ArTrackingState::Unsupported;
  Rig.RunFrames();
  EXPECT_FALSE(Watch->IsTrackingPending());
}

}  // namespace
}  // namespace plom

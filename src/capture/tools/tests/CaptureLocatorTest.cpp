#include "CaptureLocator.h"

#include "Camera.h"
#include "PlomTest.h"
#include "PositionAccuracyManager.h"
#include "TestAr.h"
#include "TestReceiver.h"
#include "TestRoot.h"

namespace plom {
namespace {

constexpr double METRES_PER_DEGREE = 111250;

// Positions are in metres north of the scene's origin. The user has just unlocked the phone, so the scene is uncertain.
struct CaptureLocatorTest : PlomTest {
  CaptureLocatorTest() {
    CurrentPhone().Ar = Ar;
    CameraObject->SetTag("MainCamera");
    CameraObject->Add<Camera>();
    SceneObject& hostObject = RoutineHost->Object();
    LocationManager = &hostObject.Add<UserLocationManager>();
    LocationManager->Init(&hostObject.Add<TestRoot>());
    SetSceneOrigin(0);
    hostObject.Add<TrackingWatch>();
    hostObject.Add<PhoneLocator>();
    Receiver = &hostObject.Add<TestReceiver>();
    Compass = &hostObject.Add<TestCompass>();
    AccuracyManager = &hostObject.Add<PositionAccuracyManager>();
    AccuracyManager->SetEnabled(false);  // only the tests decide if the scene is reliable
    AccuracyManager->MarkSceneReliable();
    Locator = &hostObject.Add<CaptureLocator>();
    Rig.RunFrames();
    LockAndUnlock();
  }
  void LockAndUnlock() {
    Rig.TheEngine().NotifyPause(true);
    Rig.TheEngine().NotifyPause(false);
    AccuracyManager->MarkSceneUncertain();
    Receiver->Fix = {};
  }
  void SetFix(double north, double accuracy) {
    Receiver->Fix = GnssData(51.5 + north / METRES_PER_DEGREE, -0.125, {},
                             {.IsValid = true, .HorizontalAccuracy = accuracy, .IsTrusted = true});
  }
  void SetSceneOrigin(double north) {
    LocationManager->UpdateOriginLocation({51.5 + north / METRES_PER_DEGREE, -0.125, 46});
  }
  void PlaceCamera(float north) { CameraObject->SetPosition({0, 0, north}); }
  // Moves the camera. While tracking works, the steps grow slowly, because a large first step would look like a jump.
  void WalkTo(float north) {
    constexpr float STEP_GROWTH = 1.2f;
    if (Ar->TrackingState != ArTrackingState::SessionTracking) return PlaceCamera(north);
    for (float step = 0.1f; CameraObject->Position().z != north; step *= STEP_GROWTH) {
      PlaceCamera(std::clamp(north, CameraObject->Position().z - step, CameraObject->Position().z + step));
      Rig.RunFrames();
    }
  }
  void TakePhoto() {
    Locator->CreateCapturePose();
    Locator->LocateCapture([this](const LocationEstimate& estimate, double heading) {
      PhotoMetresNorth = (estimate.Position.Latitude - 51.5) * METRES_PER_DEGREE;
      PhotoHeading = heading;
    });
  }

  const std::shared_ptr<TestAr> Ar = std::make_shared<TestAr>();
  const Ref<SceneObject> CameraObject = SceneObject::Create("Camera", &*SceneObject::Create("ArSessionOrigin"));
  Ref<UserLocationManager> LocationManager;
  Ref<TestReceiver> Receiver;
  Ref<TestCompass> Compass;
  Ref<PositionAccuracyManager> AccuracyManager;
  Ref<CaptureLocator> Locator;
  double PhotoMetresNorth = 0, PhotoHeading = 0;  // the photo's position and heading as last reported
};

// The scene's position is wrong by only 1 m, and its heading by 5 degrees. So nothing may move the photo.
TEST_F(CaptureLocatorTest, WalkingAwayDoesNotMovePhoto) {
  Compass->Heading = 5;
  SetFix(1, 4);
  TakePhoto();
  const auto expectPhotoNotMoved = [&](const char* when) { EXPECT_NEAR(PhotoMetresNorth, 0, 0.1) << when; };
  Wait(20);
  expectPhotoNotMoved("GNSS has started");
  SetFix(27, 4);
  Wait(4);
  expectPhotoNotMoved("a fix is wrong");
  WalkTo(200);
  SetFix(184, 4);
  Wait(50);
  expectPhotoNotMoved("the user has walked up the street");
  WalkTo(0);
  SetFix(1, 4);
  AccuracyManager->MarkSceneReliable();
  Wait(1);
  expectPhotoNotMoved("the user has come back and calibrated");
  EXPECT_NEAR(PhotoHeading, 5, 0.01);
}

// The user takes a photo in a car. Tracking sees only the inside of the car, so the phone seems not to move.
TEST_F(CaptureLocatorTest, DrivingAwayDoesNotMovePhoto) {
  for (const bool hasGnssStarted : {true, false}) {
    LockAndUnlock();
    SetFix(250, 8);
    if (hasGnssStarted) Wait(20);
    TakePhoto();
    Wait(20);
    WalkTo(2);
    for (int second = 0; second < 60; ++second) {
      SetFix(250 + 25 * second, second < 50 ? 8 : 3);
      Wait(1);
    }
    EXPECT_NEAR(PhotoMetresNorth, 250, 0.1) << hasGnssStarted;
  }
}

// The headings of the scene and the compass differ by 40 degrees. In the cases with GNSS, the scene's position is wrong
// by 250 m. At the end of each case, the first fix arrives, or the user calibrates the scene.
TEST_F(CaptureLocatorTest, LimitsCorrectionsByTimeAndDistance) {
  enum Source { Gnss, Calibration };
  const struct {
    const char* Description;
    int VideoSeconds, SecondsAfterCapture;
    float MetresWalked;
    Source BetterSource;
    bool IsPhotoCorrected;
  } cases[]{{"GNSS just after unlocking", 0, 5, 0, Gnss, true},
            {"GNSS after its start", 0, 20, 0, Gnss, true},
            {"the first fix comes 20 m away", 0, 20, 20, Gnss, true},
            {"the first fix comes too late", 0, 65, 0, Gnss, false},
            {"calibrated nearby", 0, 50, 9, Calibration, true},
            {"calibrated too far away", 0, 50, 11, Calibration, false},
            {"calibrated too late", 0, 65, 0, Calibration, false},
            {"calibrated after a long video", 70, 50, 9, Calibration, true}};
  CameraObject->SetEuler({0, 30, 0});
  Compass->Heading = 70;
  for (const auto& [description, videoSeconds, secondsAfterCapture, metresWalked, betterSource, isPhotoCorrected] :
       cases) {
    WalkTo(0);
    LockAndUnlock();
    TakePhoto();
    if (betterSource == Calibration) SetFix(1, 4);
    for (int second = 0; second < videoSeconds; ++second) {
      Wait(1);
      Locator->UpdateCapturePose();
    }
    Wait(secondsAfterCapture - 1);
    WalkTo(metresWalked);
    Wait(1);
    betterSource == Gnss ? SetFix(250 + metresWalked * std::cos(glm::radians(40.0)), 4)
                         : AccuracyManager->MarkSceneReliable();
    Wait(0.5);
    EXPECT_NEAR(PhotoMetresNorth, betterSource == Gnss && isPhotoCorrected ? 250 : 0, 0.1) << description;
    EXPECT_NEAR(PhotoHeading, betterSource == Calibration && isPhotoCorrected ? 30 : 70, 0.01) << description;
  }
}

// After a drive, tracking first tries to find its old position, and the user takes a photo. Then tracking starts with a
// new origin, as if the phone had not moved. The photo must still get its true position.
TEST_F(CaptureLocatorTest, CorrectsPhotoTakenBeforeOriginChange) {
  const auto driveAndUnlock = [&] {
    Ar->TrackingState = ArTrackingState::Limited;
    Rig.RunFrames();
    LockAndUnlock();
    Wait(3);
  };
  const auto changeTrackingOrigin = [&] {
    Ar->OriginChanged.Invoke();
    Ar->TrackingState = ArTrackingState::SessionTracking;
    SetFix(250, 4);
    Wait(20);
  };
  driveAndUnlock();
  TakePhoto();
  changeTrackingOrigin();
  EXPECT_NEAR(PhotoMetresNorth, 250, 0.1);

  LockAndUnlock();
  TakePhoto();
  driveAndUnlock();
  changeTrackingOrigin();
  EXPECT_NEAR(PhotoMetresNorth, 0, 0.1) << "taken at the last site";

  driveAndUnlock();
  TakePhoto();
  LockAndUnlock();
  changeTrackingOrigin();
  EXPECT_NEAR(PhotoMetresNorth, 0, 0.1) << "the user has locked the phone again, and may have driven on";
}

// The user walks 50 m with a hand before the lens, but the phone estimates only 3 m. The photo must not move.
TEST_F(CaptureLocatorTest, WalkingWithoutTrackingDoesNotMovePhoto) {
  TakePhoto();
  Wait(1);
  Ar->TrackingState = ArTrackingState::Limited;
  for (int step = 1; step <= 60; ++step) {
    WalkTo(0.05f * step);
    Rig.RunFrames();
  }
  Ar->TrackingState = ArTrackingState::SessionTracking;
  Wait(20);
  SetSceneOrigin(47);
  AccuracyManager->MarkSceneReliable();
  Wait(1);
  EXPECT_NEAR(PhotoMetresNorth, 0, 0.1);
}

// The camera jumps by 3 m, because tracking corrects its map. The user has not moved. The scene is then corrected by
// the same distance, so the photo's position must stay the same.
TEST_F(CaptureLocatorTest, TrackingJumpDoesNotMovePhoto) {
  TakePhoto();
  Wait(1);
  PlaceCamera(3);
  Wait(1);
  SetSceneOrigin(-3);
  AccuracyManager->MarkSceneReliable();
  Wait(1);
  EXPECT_NEAR(PhotoMetresNorth, 0, 0.1);
}

// The user takes a photo in the dark, where tracking is lost. The photo must keep its GNSS position afterwards.
TEST_F(CaptureLocatorTest, LocatesPhotoInDarkByGnss) {
  for (const double secondsInForeground : {20, 5}) {
    WalkTo(0);
    LockAndUnlock();
    Wait(secondsInForeground);
    Ar->TrackingState = ArTrackingState::Limited;
    Wait(2);
    SetFix(59, 4);
    TakePhoto();
    Wait(10);
    WalkTo(80);
    Ar->TrackingState = ArTrackingState::SessionTracking;
    AccuracyManager->MarkSceneReliable();
    Wait(1);
    EXPECT_NEAR(PhotoMetresNorth, 59, 0.1) << secondsInForeground;
  }
}

// A photo is taken without tracking. The first fix must correct it, unless the user may have walked to the fix.
TEST_F(CaptureLocatorTest, CorrectsPhotoInDarkByFirstFix) {
  const struct {
    const char* Description;
    double SecondsInForeground, SecondsUntilFix, FixMetresNorth, ExpectedMetresNorth;
  } cases[]{{"at the next site", 1, 4, 250, 250},
            {"at the next site, with a late fix", 1, 25, 250, 250},
            {"at the next site, long after unlocking", 20, 8, 250, 250},
            {"the user may have walked from the cellar to the fix", 1, 50, 40, 0}};
  for (const auto& [description, secondsInForeground, secondsUntilFix, fixMetresNorth, expectedMetresNorth] : cases) {
    Ar->TrackingState = ArTrackingState::Limited;
    LockAndUnlock();
    Wait(secondsInForeground);
    TakePhoto();
    Wait(secondsUntilFix);
    SetFix(fixMetresNorth, 4);
    Wait(0.5);
    EXPECT_NEAR(PhotoMetresNorth, expectedMetresNorth, 0.1) << description;
    Wait(15);
    SetFix(fixMetresNorth + 90, 4);
    Wait(15);
    Ar->TrackingState = ArTrackingState::SessionTracking;
    Wait(20);
    EXPECT_NEAR(PhotoMetresNorth, expectedMetresNorth, 0.1) << description << ", later";
  }
}

// The user has walked up the street with a locked phone, and takes a photo at once. Tracking needs some seconds to find
// its position, and must then correct the photo. Until then, tracking reports turns of the phone, but no movement.
TEST_F(CaptureLocatorTest, CorrectsPhotoWhenTrackingWorksAgain) {
  const struct {
    const char* Description;
    double SecondsInForeground;
    bool HasFix;
  } cases[]{{"at once", 0.3, false}, {"after 2 s", 2, false}, {"with a fix", 2, true}};
  for (const auto& [description, secondsInForeground, hasFix] : cases) {
    WalkTo(0);
    CameraObject->SetEuler({0, 0, 0});
    AccuracyManager->MarkSceneReliable();
    Ar->TrackingState = ArTrackingState::Limited;
    Rig.TheEngine().NotifyPause(true);
    Rig.TheEngine().NotifyPause(false);
    Receiver->Fix = {};
    if (hasFix) SetFix(55, 4);
    Wait(secondsInForeground);
    TakePhoto();
    CameraObject->SetEuler({0, 40, 0});
    Wait(2);
    WalkTo(59);
    CameraObject->SetEuler({0, 220, 0});
    Ar->TrackingState = ArTrackingState::SessionTracking;
    Wait(1);
    EXPECT_NEAR(PhotoMetresNorth, 59, 0.1) << description;
    EXPECT_NEAR(PhotoHeading, 180, 0.1) << description;
  }
}

// At first, the phone repeats an old fix from the drive to this site. The next fix must correct the photo at once,
// although the user has walked on, because a note may be sent at any time.
TEST_F(CaptureLocatorTest, NextFixReplacesOldFixOfPhoto) {
  for (const bool hasOldFixAtCapture : {true, false}) {
    LockAndUnlock();
    WalkTo(0);
    if (hasOldFixAtCapture) SetFix(277, 4);
    TakePhoto();
    Wait(1);
    SetFix(277, 4);
    Wait(1);
    EXPECT_NEAR(PhotoMetresNorth, 277, 0.1);
    WalkTo(8);
    SetFix(258, 4);
    Wait(1);
    EXPECT_NEAR(PhotoMetresNorth, 250, 0.1);
    Wait(20);
    EXPECT_NEAR(PhotoMetresNorth, 250, 0.1);
  }
}

// The scene's heading is wrong by 180 degrees: when the user walks south, the scene shows a walk to the north.
TEST_F(CaptureLocatorTest, WrongSceneHeadingDoesNotMovePhoto) {
  Compass->IsRunning = false;
  SetFix(250, 0.02);
  TakePhoto();
  WalkTo(5);
  SetFix(245, 0.02);
  Wait(20);
  EXPECT_NEAR(PhotoMetresNorth, 250, 0.1);
}

}  // namespace
}  // namespace plom

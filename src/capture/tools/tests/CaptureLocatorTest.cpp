#include "CaptureLocator.h"

#include "Camera.h"
#include "PlomTest.h"
#include "PositionAccuracyManager.h"
#include "TestAr.h"
#include "TestReceiver.h"
#include "TestRoot.h"

namespace plom {
namespace {

constexpr double METRES_A_DEGREE = 111250;

// Places are metres north of where the scene begins. He has just unlocked his phone.
struct CaptureLocatorTest : PlomTest {
  CaptureLocatorTest() {
    CurrentPhone().Ar = Ar;
    Eye->SetTag("MainCamera");
    Eye->Add<Camera>();
    SceneObject& scene = Owner->Object();
    Location = &scene.Add<UserLocationManager>();
    Location->Init(&scene.Add<TestRoot>());
    PutOrigin(0);
    scene.Add<TrackingWatch>();
    scene.Add<PhoneLocator>();
    Receiver = &scene.Add<TestReceiver>();
    Compass = &scene.Add<TestCompass>();
    Accuracy = &scene.Add<PositionAccuracyManager>();
    Accuracy->SetEnabled(false);  // it is told, and judges nothing
    Accuracy->TrustScene();
    Records = &scene.Add<CaptureLocator>();
    Rig.RunFrames();
    Unlock();
  }
  void Unlock() {
    Rig.TheEngine().NotifyPause(true);
    Rig.TheEngine().NotifyPause(false);
    Accuracy->MarkSceneUncertain();
    Receiver->Fix = {};
  }
  void Measure(double north, double accuracy) {
    Receiver->Fix = GnssData(51.5 + north / METRES_A_DEGREE, -0.125, {},
                             {.IsValid = true, .HorizontalAccuracy = accuracy, .IsTrusted = true});
  }
  void PutOrigin(double north) { Location->UpdateOriginLocation({51.5 + north / METRES_A_DEGREE, -0.125, 46}); }
  void PlaceEye(float north) { Eye->SetPosition({0, 0, north}); }
  // Ever faster, as tracking takes nobody who does that for a leap. Once it is lost, it knows nothing of the way.
  void GoTo(float north) {
    constexpr float FASTER = 1.2f;
    if (Ar->TrackingState != ArTrackingState::SessionTracking) return PlaceEye(north);
    for (float step = 0.1f; Eye->Position().z != north; step *= FASTER) {
      PlaceEye(std::clamp(north, Eye->Position().z - step, Eye->Position().z + step));
      Rig.RunFrames();
    }
  }
  void Photograph() {
    Records->Begin();
    Records->Locate([this](const LocationEstimate& estimate, double heading) {
      North = (estimate.Place.Latitude - 51.5) * METRES_A_DEGREE;
      Heading = heading;
    });
  }

  const std::shared_ptr<TestAr> Ar = std::make_shared<TestAr>();
  const Ref<SceneObject> Eye = SceneObject::Create("Eye", &*SceneObject::Create("ArSessionOrigin"));
  Ref<UserLocationManager> Location;
  Ref<TestReceiver> Receiver;
  Ref<TestCompass> Compass;
  Ref<PositionAccuracyManager> Accuracy;
  Ref<CaptureLocator> Records;
  double North = 0, Heading = 0;
};

// The scene is right to a metre, and turned by a few degrees.
TEST_F(CaptureLocatorTest, WhatHeRecordsAfterACallStaysWhereHeRecordedIt) {
  Compass->Heading = 5;
  Measure(1, 4);
  Photograph();
  const auto expectHere = [&](const char* when) { EXPECT_NEAR(North, 0, 0.1) << when; };
  Wait(20);
  expectHere("the phone is awake");
  Measure(27, 4);
  Wait(4);
  expectHere("a fix errs");
  GoTo(200);
  Measure(184, 4);
  Wait(50);
  expectHere("he has gone up the street");
  GoTo(0);
  Measure(1, 4);
  Accuracy->TrustScene();
  Wait(1);
  expectHere("he has come back, and calibrated");
  EXPECT_NEAR(Heading, 5, 0.01);
}

// He gets in on the passenger seat. Tracking sees the cab, which stands still about him.
TEST_F(CaptureLocatorTest, WhatHeRecordsBeforeHeCalibratesStaysBehindWhenHeIsDrivenOn) {
  for (const bool isAwake : {true, false}) {
    Unlock();
    Measure(250, 8);
    if (isAwake) Wait(20);
    Photograph();
    Wait(20);
    GoTo(2);
    for (int second = 0; second < 60; ++second) {
      Measure(250 + 25 * second, second < 50 ? 8 : 3);
      Wait(1);
    }
    EXPECT_NEAR(North, 250, 0.1) << isAwake;
  }
}

// The scene is turned by 40 degrees, and he is 250 m further on. Whoever speaks late has been silent until then.
TEST_F(CaptureLocatorTest, BetterNewsCountsForAMinuteAndNearby) {
  enum Source { ThePhone, TheScene };
  const struct {
    const char* What;
    int SecondsFilmed, SecondsSince;
    float MetresSince;
    Source Who;
    bool Counts;
  } cases[]{{"the phone has just been unlocked", 0, 5, 0, ThePhone, true},
            {"the phone is awake", 0, 20, 0, ThePhone, true},
            {"he has gone on until the phone knows it", 0, 20, 20, ThePhone, true},
            {"the phone knows it later", 0, 65, 0, ThePhone, false},
            {"he has calibrated", 0, 50, 9, TheScene, true},
            {"he has calibrated elsewhere", 0, 50, 11, TheScene, false},
            {"he has calibrated later", 0, 65, 0, TheScene, false},
            {"he has calibrated after a long film", 70, 50, 9, TheScene, true}};
  Eye->SetEuler({0, 30, 0});
  Compass->Heading = 70;
  for (const auto& [what, filmed, since, metres, who, counts] : cases) {
    GoTo(0);
    Unlock();
    Photograph();
    if (who == TheScene) Measure(1, 4);
    for (int second = 0; second < filmed; ++second) {
      Wait(1);
      Records->UpdateCapturePose();
    }
    Wait(since - 1);
    GoTo(metres);
    Wait(1);
    who == ThePhone ? Measure(250 + metres * std::cos(glm::radians(40.0)), 4) : Accuracy->TrustScene();
    Wait(0.5);
    EXPECT_NEAR(North, who == ThePhone && counts ? 250 : 0, 0.1) << what;
    EXPECT_NEAR(Heading, who == TheScene && counts ? 30 : 70, 0.01) << what;
  }
}

// He photographs while the phone looks whether it knows the street. Then tracking goes on as if he had not driven.
TEST_F(CaptureLocatorTest, WhatHePhotographsBeforeTrackingBeginsAnewIsNotLeftAtTheLastSite) {
  const auto drive = [&] {
    Ar->TrackingState = ArTrackingState::Limited;
    Rig.RunFrames();
    Unlock();
    Wait(3);
  };
  const auto arrive = [&] {
    Ar->OriginChanged.Invoke();
    Ar->TrackingState = ArTrackingState::SessionTracking;
    Measure(250, 4);
    Wait(20);
  };
  drive();
  Photograph();
  arrive();
  EXPECT_NEAR(North, 250, 0.1);

  Unlock();
  Photograph();
  drive();
  arrive();
  EXPECT_NEAR(North, 0, 0.1) << "it was taken at the last site";

  drive();
  Photograph();
  Unlock();
  arrive();
  EXPECT_NEAR(North, 0, 0.1) << "he has locked the phone again, and driven on";
}

// He goes 50 m with his hand before the lens, which the phone takes for 3 m, and calibrates there.
TEST_F(CaptureLocatorTest, WhatHeHasPhotographedDoesNotFollowHimWhereHeGoesUnseen) {
  Photograph();
  Wait(1);
  Ar->TrackingState = ArTrackingState::Limited;
  for (int step = 1; step <= 60; ++step) {
    GoTo(0.05f * step);
    Rig.RunFrames();
  }
  Ar->TrackingState = ArTrackingState::SessionTracking;
  Wait(20);
  PutOrigin(47);
  Accuracy->TrustScene();
  Wait(1);
  EXPECT_NEAR(North, 0, 0.1);
}

// Nobody has moved. By then the scene has been set right.
TEST_F(CaptureLocatorTest, WhatHeHasPhotographedStaysInTheStreetWhereTrackingSetsItsMapRight) {
  Photograph();
  Wait(1);
  PlaceEye(3);
  Wait(1);
  PutOrigin(-3);
  Accuracy->TrustScene();
  Wait(1);
  EXPECT_NEAR(North, 0, 0.1);
}

// In the dark the camera's place in the scene means nothing. Under a lamp tracking finds itself again.
TEST_F(CaptureLocatorTest, WhatHePhotographsInTheDarkLiesWhereThePhoneSaysWhoeverComesUnderALamp) {
  for (const double awake : {20, 5}) {
    GoTo(0);
    Unlock();
    Wait(awake);
    Ar->TrackingState = ArTrackingState::Limited;
    Wait(2);
    Measure(59, 4);
    Photograph();
    Wait(10);
    GoTo(80);
    Ar->TrackingState = ArTrackingState::SessionTracking;
    Accuracy->TrustScene();
    Wait(1);
    EXPECT_NEAR(North, 59, 0.1) << awake;
  }
}

// By night at the next site, and in a cellar where the scene stood rightly: tracking sees nothing, and the first fix
// comes late.
TEST_F(CaptureLocatorTest, WhatHePhotographsInTheDarkIsNotLeftAtTheLastSite) {
  const struct {
    const char* What;
    double SecondsInForeground, UntilFix, Fix, Expected;
  } cases[]{{"at the next site", 1, 4, 250, 250},
            {"the phone is slow", 1, 25, 250, 250},
            {"it is awake", 20, 8, 250, 250},
            {"he has walked out of the cellar since", 1, 50, 40, 0}};
  for (const auto& [what, awake, untilFix, fix, expected] : cases) {
    Ar->TrackingState = ArTrackingState::Limited;
    Unlock();
    Wait(awake);
    Photograph();
    Wait(untilFix);
    Measure(fix, 4);
    Wait(0.5);
    EXPECT_NEAR(North, expected, 0.1) << what;
    Wait(15);
    Measure(fix + 90, 4);
    Wait(15);
    Ar->TrackingState = ArTrackingState::SessionTracking;
    Wait(20);
    EXPECT_NEAR(North, expected, 0.1) << what << ", later";
  }
}

// He has walked up the street with the phone locked. It recognises the street some seconds after he has unlocked it,
// and goes on turning by its gyroscope until then.
TEST_F(CaptureLocatorTest, WhatHePhotographsBeforeTrackingKnowsTheStreetAgainLiesWhereItIsTaken) {
  const struct {
    const char* What;
    double SecondsInForeground;
    bool HasFix;
  } cases[]{{"at once", 0.3, false}, {"then", 2, false}, {"the phone knows it", 2, true}};
  for (const auto& [what, awake, hasFix] : cases) {
    GoTo(0);
    Eye->SetEuler({0, 0, 0});
    Accuracy->TrustScene();
    Ar->TrackingState = ArTrackingState::Limited;
    Rig.TheEngine().NotifyPause(true);
    Rig.TheEngine().NotifyPause(false);
    Receiver->Fix = {};
    if (hasFix) Measure(55, 4);
    Wait(awake);
    Photograph();
    Eye->SetEuler({0, 40, 0});
    Wait(2);
    GoTo(59);
    Eye->SetEuler({0, 220, 0});
    Ar->TrackingState = ArTrackingState::SessionTracking;
    Wait(1);
    EXPECT_NEAR(North, 59, 0.1) << what;
    EXPECT_NEAR(Heading, 180, 0.1) << what;
  }
}

// As the phone was on its way just now. A note may go out at any time.
TEST_F(CaptureLocatorTest, AnOldPlaceThatThePhoneRepeatsIsSetRightAlsoWhereHeHasGoneOn) {
  for (const bool isRepeatedFirst : {true, false}) {
    Unlock();
    GoTo(0);
    if (isRepeatedFirst) Measure(277, 4);
    Photograph();
    Wait(1);
    Measure(277, 4);
    Wait(1);
    EXPECT_NEAR(North, 277, 0.1);
    GoTo(8);
    Measure(258, 4);
    Wait(1);
    EXPECT_NEAR(North, 250, 0.1);
    Wait(20);
    EXPECT_NEAR(North, 250, 0.1);
  }
}

// He walks south, and the scene takes it for north.
TEST_F(CaptureLocatorTest, AMeasuredPlaceStandsWhereNobodyKnowsWhichWayTheSceneIsTurned) {
  Compass->IsRunning = false;
  Measure(250, 0.02);
  Photograph();
  GoTo(5);
  Measure(245, 0.02);
  Wait(20);
  EXPECT_NEAR(North, 250, 0.1);
}

}  // namespace
}  // namespace plom

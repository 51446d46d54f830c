#include "AntennaOffsetDetector.h"
#include "Camera.h"
#include "GpsUtils.h"
#include "LocateUser.h"
#include "LocationSensors.h"
#include "ManagerRig.h"
#include "PositionAccuracyManager.h"
#include "Positioning.h"
#include "TestAr.h"
#include "TestRoot.h"

namespace plom {
namespace {

using enum AccuracyState;

class AccuracyTest : public GnssManagerTest {
 protected:
  AccuracyTest() {
    ChooseMode(GnssMode::ExternalWithPrecissionDetection);
    ChooseCompany({.SufficientAccuracy = 1, .AllowedAccuracyCalculationError = 5});
    const auto camera = SceneObject::Create("Camera");
    camera->SetTag("MainCamera");
    camera->Add<Camera>();
    auto& locationManager = camera->Add<UserLocationManager>();
    locationManager.Init(&SceneObject::Create("Root")->Add<TestRoot>());
    locationManager.UpdateOriginLocation({51, 1, 80});  // the origin has an altitude, but many fixes have none
    CurrentPhone().Ar = std::make_shared<TestAr>();
    camera->Add<TrackingWatch>();
    Locator = &camera->Add<PhoneLocator>();
    AccuracyManager = &camera->Add<PositionAccuracyManager>();
    AccuracyManager->OnPositionStateChangedEvent.AddListener(
        &*RoutineHost, [this](AccuracyState state) { ReportedStates.push_back(state); });
  }

  void ChooseMode(GnssMode mode) { Manager->ChangeGnssMode(mode, ExternalGnssProviderDetails::Bluetooth); }

  // Sends fixes at this offset from the user, for some seconds.
  void ReportFixes(double metresNorth, double accuracy, int seconds, double metresEast = 0) {
    const Geodetic fixLocation = GpsUtils::EnuToGeodetic({metresEast, metresNorth, 0}, 51, 1, 0);
    GnssMetaInfo metaInfo = CreateFix(0, 0, accuracy).MetaInfo;
    metaInfo.Gga.FixTime = FixTime;
    for (int i = 0; i < seconds * 30; ++i) {
      if (Source.Send) Source.Send(GnssData(fixLocation.Latitude, fixLocation.Longitude, {}, metaInfo));
      Rig.RunFrames();
    }
  }

  std::optional<Duration> FixTime;
  Ref<PhoneLocator> Locator;
  Ref<PositionAccuracyManager> AccuracyManager;
  std::vector<AccuracyState> ReportedStates;
};

TEST_F(AccuracyTest, StateFollowsClearMajorityOfRatings) {
  ReportFixes(0.5, 0.02, 8);
  EXPECT_TRUE(ReportedStates.empty());  // the state can change only after ten ratings
  ReportFixes(0.5, 0.02, 4);
  EXPECT_EQ(AccuracyManager->GetCurrentState(), NormalAccuracy);
  ReportFixes(3, 0.02, 4);  // WarningAccuracy has no clear majority yet
  EXPECT_EQ(AccuracyManager->GetCurrentState(), NormalAccuracy);
  ReportFixes(3, 0.02, 5);
  EXPECT_EQ(AccuracyManager->GetCurrentState(), WarningAccuracy);
  ReportFixes(20, 0.02, 10);
  EXPECT_EQ(AccuracyManager->GetCurrentState(), ErrorAccuracy);
  ReportFixes(0.5, 3, 10);  // too inaccurate to show that the scene is in the right place again
  EXPECT_EQ(AccuracyManager->GetCurrentState(), Undetectable);
  EXPECT_EQ(ReportedStates, (std::vector{NormalAccuracy, WarningAccuracy, ErrorAccuracy, Undetectable}));
}

// A poor fix shows that the scene is in the wrong place if their distance is more than four times the fix's accuracy.
// In the mode ExternalOnly, the receiver corrects the scene soon, so the scene does not count as drifted. Fixes of the
// phone's own receiver never show that the scene is right.
TEST_F(AccuracyTest, PoorFixesDetectOnlyLargeSceneErrors) {
  for (const GnssMode mode : {GnssMode::ExternalOnly, GnssMode::ExternalWithPrecissionDetection, GnssMode::Internal}) {
    SCOPED_TRACE(ToText(mode));
    ChooseMode(mode);
    ReportFixes(11, 3, 15);
    EXPECT_EQ(AccuracyManager->GetCurrentState(), Undetectable);
    ReportFixes(13, 3, 15);
    EXPECT_EQ(AccuracyManager->GetCurrentState(), ErrorAccuracy);
    EXPECT_EQ(AccuracyManager->HasSceneDrifted(), mode != GnssMode::ExternalOnly);
    EXPECT_EQ(AccuracyManager->IsSceneUncertain(), mode != GnssMode::ExternalOnly);
    AccuracyManager->ResetAccuracy();
  }
  ReportFixes(0.5, 0.02, 15);
  EXPECT_EQ(AccuracyManager->GetCurrentState(), Undetectable);
}

TEST_F(AccuracyTest, StateStaysWhileTrackingIsLost) {
  ReportFixes(0.5, 0.02, 12);
  dynamic_cast<TestAr&>(*CurrentPhone().Ar).TrackingState = ArTrackingState::Limited;
  ReportFixes(20, 0.02, 20);
  EXPECT_EQ(AccuracyManager->GetCurrentState(), NormalAccuracy);
  EXPECT_TRUE(AccuracyManager->IsSceneUncertain());
}

TEST_F(AccuracyTest, UncertainSceneNeverHasNormalAccuracy) {
  AccuracyManager->MarkSceneUncertain();
  ReportFixes(0.5, 0.02, 12);
  EXPECT_EQ(AccuracyManager->GetCurrentState(), Undetectable);
  ReportFixes(20, 0.02, 12);
  EXPECT_EQ(AccuracyManager->GetCurrentState(), ErrorAccuracy);
  AccuracyManager->MarkSceneReliable();
  ReportFixes(0.5, 0.02, 12);
  EXPECT_EQ(AccuracyManager->GetCurrentState(), NormalAccuracy);
}

TEST_F(AccuracyTest, NorthAndEastHaveEqualTolerance) {
  for (const auto& [metresNorth, metresEast] : {std::pair(0.9, 0.0), std::pair(0.0, 0.9), std::pair(0.0, -0.9)}) {
    ReportFixes(metresNorth, 0.02, 12, metresEast);
    EXPECT_EQ(AccuracyManager->GetCurrentState(), NormalAccuracy) << metresNorth << " north, " << metresEast << " east";
  }
}

// Fixes without a timestamp arrive late, so a user who walks is ahead of them. If the user stands still, the same
// distance shows that the scene has drifted.
TEST_F(AccuracyTest, ToleratesDelayOfFixesWithoutTimestamp) {
  struct WalkTimeMachine : ITimeMachine {
    explicit WalkTimeMachine(double speed) : Speed(speed) {}
    std::optional<PositionAndRotationValue> GetPositionAndRotationAtTime(UtcTime time) const override {
      return PositionAndRotationValue{.Position = {0, 0, -Speed * SecondsBetween(time, CurrentClock().UtcNow())}};
    }
    double Speed;
  };
  ChooseMode(GnssMode::Internal);
  auto& ntpProvider = RoutineHost->Object().Add<TestNtpProvider>();
  for (const auto& [speed, metresBehind, accuracy, hasSceneDrifted] :
       {std::tuple(1.3, 9.0, 0.02, false), std::tuple(0.0, 9.0, 0.02, true), std::tuple(1.3, 10.0, 0.02, true),
        std::tuple(1.3, 16.0, 3.0, false), std::tuple(0.0, 16.0, 3.0, true), std::tuple(1.3, 17.0, 3.0, true)}) {
    Locator->Init(&ntpProvider, std::make_shared<WalkTimeMachine>(speed), std::make_shared<AntennaOffsetDetector>());
    AccuracyManager->ResetAccuracy();
    ReportFixes(-metresBehind, accuracy, 12);
    EXPECT_EQ(AccuracyManager->HasSceneDrifted(), hasSceneDrifted)
        << metresBehind << " m behind at " << speed << " m/s";
  }
}

// The antenna is a metre in front of the phone. Since the fix, the phone has moved three metres.
TEST_F(AccuracyTest, RatesPhonePositionNotAntennaPosition) {
  struct FixedPoseTimeMachine : ITimeMachine {
    std::optional<PositionAndRotationValue> GetPositionAndRotationAtTime(UtcTime) const override {
      return PositionAndRotationValue{.Position = {0, 0, -3}};
    }
  };
  const auto antennaOffsetDetector = std::make_shared<AntennaOffsetDetector>();
  antennaOffsetDetector->UpdateAntennaConfiguration(AntennaPlacement::Pole, {0, 0, 1});
  Locator->Init(&RoutineHost->Object().Add<TestNtpProvider>(), std::make_shared<FixedPoseTimeMachine>(),
                antennaOffsetDetector);
  FixTime = Duration(0);
  ReportFixes(-2, 0.02, 12);
  EXPECT_EQ(AccuracyManager->GetCurrentState(), NormalAccuracy);
}

TEST_F(AccuracyTest, DetectsThatUserWalkedWithoutFix) {
  SceneObject& camera = AccuracyManager->Object();
  const auto walkThereAndBack = [&](float metres) {
    for (float walkedMetres = 0; walkedMetres < metres; ++walkedMetres) {
      camera.Translate({0, 0, walkedMetres < metres / 2 ? 1.0f : -1.0f});
      Rig.Wait(1);
    }
  };
  ChooseMode(GnssMode::ExternalOnly);
  ReportFixes(0, 0.02, 1);
  for (int i = 0; i < 100; ++i) camera.Translate({0, 0, i % 2 == 0 ? 0.6f : -0.6f}), Rig.Wait(1);  // the hand moves
  walkThereAndBack(16);
  EXPECT_FALSE(AccuracyManager->HasUserWalkedWithoutFix());
  walkThereAndBack(16);
  EXPECT_TRUE(AccuracyManager->HasUserWalkedWithoutFix());
  EXPECT_FALSE(AccuracyManager->IsSceneUncertain());
  ReportFixes(0, 0.02, 15);  // long enough for the receiver to connect again
  EXPECT_FALSE(AccuracyManager->HasUserWalkedWithoutFix());
  walkThereAndBack(30);
  EXPECT_TRUE(AccuracyManager->HasUserWalkedWithoutFix());
  AccuracyManager->MarkPositionReliable();  // the user confirms the position
  EXPECT_FALSE(AccuracyManager->HasUserWalkedWithoutFix());
  walkThereAndBack(30);
  ChooseMode(GnssMode::Internal);
  EXPECT_TRUE(Rig.RunUntil([&] { return !AccuracyManager->HasUserWalkedWithoutFix(); }, 20));
}

// The scene's heading is 0, the compass heading is 70 degrees.
TEST_F(AccuracyTest, CompassGivesUserHeadingIfSceneIsUncertain) {
  struct TestLocationService : ILocationService {
    LocationServiceStatus Status() const override { return State; }
    void Start(float, float) override { State = LocationServiceStatus::Initializing; }
    void Stop() override {}
    LocationReading LastReading() const override { return {}; }
    LocationServiceStatus State = LocationServiceStatus::Stopped;
  };
  struct Compass : ICompass {
    bool IsEnabled() const override { return true; }
    void SetEnabled(bool) override {}
    float TrueHeading() const override { return 70; }
  };
  const auto locationService = std::make_shared<TestLocationService>();
  SetCurrentPositioning({.LocationService = locationService, .Compass = std::make_shared<Compass>()});
  ChooseMode(GnssMode::Internal);
  Rig.RunFrames();
  EXPECT_EQ(FindUserHeading(), 0);  // the compass does not work yet, but this call starts it
  locationService->State = LocationServiceStatus::Running;
  EXPECT_EQ(FindUserHeading(), 70);
  AccuracyManager->MarkSceneReliable();
  EXPECT_EQ(FindUserHeading(), 0);
  AccuracyManager->MarkPositionUncertain();  // does not affect the heading
  EXPECT_EQ(FindUserHeading(), 0);
  AccuracyManager->MarkSceneUncertain();
  EXPECT_EQ(FindUserHeading(), 70);
  AccuracyManager->MarkSceneReliable();
  AccuracyManager->SetPositionState(ErrorAccuracy);  // the scene has drifted
  EXPECT_EQ(FindUserHeading(), 70);
  AccuracyManager->ResetAccuracy();
  dynamic_cast<TestAr&>(*CurrentPhone().Ar).TrackingState = ArTrackingState::Limited;
  Rig.Wait(2);
  EXPECT_EQ(FindUserHeading(), 70);
  locationService->State = LocationServiceStatus::Failed;
  EXPECT_EQ(FindUserHeading(), 0);
  SetCurrentPositioning({});
}

TEST_F(AccuracyTest, ResetClearsAllRatings) {
  ReportFixes(0.5, 0.02, 12);
  AccuracyManager->ResetAccuracy();
  AccuracyManager->ResetAccuracy();
  EXPECT_EQ(ReportedStates, (std::vector{NormalAccuracy, Undetectable, Undetectable}));
  AccuracyManager->StopAccuracyDetection();
  ReportFixes(0.5, 0.02, 12);
  EXPECT_EQ(ReportedStates.size(), 3u);
  AccuracyManager->StartAccuracyDetection();
  ReportFixes(0.5, 0.02, 11);
  EXPECT_EQ(ReportedStates.back(), NormalAccuracy);
}

}  // namespace
}  // namespace plom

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
    Choose(GnssMode::ExternalWithPrecissionDetection);
    ChooseCompany({.SufficientAccuracy = 1, .AllowedAccuracyCalculationError = 5});
    const auto eye = SceneObject::Create("Eye");
    eye->SetTag("MainCamera");
    eye->Add<Camera>();
    auto& place = eye->Add<UserLocationManager>();
    place.Init(&SceneObject::Create("Root")->Add<TestRoot>());
    place.UpdateOriginLocation({51, 1, 80});  // the scene has a height, which many a fix lacks
    CurrentPhone().Ar = std::make_shared<TestAr>();
    eye->Add<TrackingWatch>();
    Locator = &eye->Add<PhoneLocator>();
    Accuracy = &eye->Add<PositionAccuracyManager>();
    Accuracy->OnPositionStateChangedEvent.AddListener(&*Owner,
                                                      [this](AccuracyState state) { States.push_back(state); });
  }

  void Choose(GnssMode mode) { Manager->ChangeGnssMode(mode, ExternalGnssProviderDetails::Bluetooth); }

  // The source reports a place that far north and east of where the user is, for some seconds.
  void Report(double metresNorth, double accuracy, int seconds, double metresEast = 0) {
    const Geodetic place = GpsUtils::EnuToGeodetic({metresEast, metresNorth, 0}, 51, 1, 0);
    GnssMetaInfo meta = Fix(0, 0, accuracy).MetaInfo;
    meta.Gga.FixTime = FixTime;
    for (int i = 0; i < seconds * 30; ++i) {
      if (From.Send) From.Send(GnssData(place.Latitude, place.Longitude, {}, meta));
      Rig.RunFrames();
    }
  }

  std::optional<Duration> FixTime;
  Ref<PhoneLocator> Locator;
  Ref<PositionAccuracyManager> Accuracy;
  std::vector<AccuracyState> States;
};

TEST_F(AccuracyTest, StateChangesOnlyForClearMajority) {
  Report(0.5, 0.02, 8);
  EXPECT_TRUE(States.empty());  // ten judgements come first
  Report(0.5, 0.02, 4);
  EXPECT_EQ(Accuracy->GetCurrentState(), NormalAccuracy);
  Report(3, 0.02, 4);  // not yet: hardly half of the last ten
  EXPECT_EQ(Accuracy->GetCurrentState(), NormalAccuracy);
  Report(3, 0.02, 5);
  EXPECT_EQ(Accuracy->GetCurrentState(), WarningAccuracy);
  Report(20, 0.02, 10);
  EXPECT_EQ(Accuracy->GetCurrentState(), ErrorAccuracy);
  Report(0.5, 3, 10);  // a fix that is not exact enough says nothing
  EXPECT_EQ(Accuracy->GetCurrentState(), Undetectable);
  EXPECT_EQ(States, (std::vector{NormalAccuracy, WarningAccuracy, ErrorAccuracy, Undetectable}));
}

// However poor a fix is, the scene cannot stand four times as far from it. The phone's own positions say nothing else.
// Where the receiver moves the scene, that is soon over; where nothing does, the scene has left its user.
TEST_F(AccuracyTest, PoorFixesOnlyShowThatSceneIsWrong) {
  for (const GnssMode mode : {GnssMode::ExternalOnly, GnssMode::ExternalWithPrecissionDetection, GnssMode::Internal}) {
    SCOPED_TRACE(ToText(mode));
    Choose(mode);
    Report(11, 3, 15);
    EXPECT_EQ(Accuracy->GetCurrentState(), Undetectable);
    Report(13, 3, 15);
    EXPECT_EQ(Accuracy->GetCurrentState(), ErrorAccuracy);
    EXPECT_EQ(Accuracy->HasSceneDrifted(), mode != GnssMode::ExternalOnly);
    EXPECT_EQ(Accuracy->IsSceneUncertain(), mode != GnssMode::ExternalOnly);
    Accuracy->ResetAccuracy();
  }
  Report(0.5, 0.02, 15);
  EXPECT_EQ(Accuracy->GetCurrentState(), Undetectable);
}

TEST_F(AccuracyTest, StateStaysWhileTrackingIsLost) {
  Report(0.5, 0.02, 12);
  dynamic_cast<TestAr&>(*CurrentPhone().Ar).TrackingState = ArTrackingState::Limited;
  Report(20, 0.02, 20);
  EXPECT_EQ(Accuracy->GetCurrentState(), NormalAccuracy);
  EXPECT_TRUE(Accuracy->IsSceneUncertain());
}

TEST_F(AccuracyTest, UncertainSceneNeverHasNormalAccuracy) {
  Accuracy->MarkSceneUncertain();
  Report(0.5, 0.02, 12);
  EXPECT_EQ(Accuracy->GetCurrentState(), Undetectable);
  Report(20, 0.02, 12);
  EXPECT_EQ(Accuracy->GetCurrentState(), ErrorAccuracy);
  Accuracy->TrustScene();
  Report(0.5, 0.02, 12);
  EXPECT_EQ(Accuracy->GetCurrentState(), NormalAccuracy);
}

TEST_F(AccuracyTest, ToleranceIsEqualInAllDirections) {
  for (const auto& [north, east] : {std::pair(0.9, 0.0), std::pair(0.0, 0.9), std::pair(0.0, -0.9)}) {
    Report(north, 0.02, 12, east);
    EXPECT_EQ(Accuracy->GetCurrentState(), NormalAccuracy) << north << " north, " << east << " east";
  }
}

// Places that do not say when they were measured are behind him. Once he stands, that is no excuse.
TEST_F(AccuracyTest, ToleratesDelayOfFixesWithoutTimestamp) {
  struct Walk : ITimeMachine {
    explicit Walk(double speed) : Speed(speed) {}
    std::optional<PositionAndRotationValue> GetPositionAndRotationAtTime(UtcTime time) const override {
      return PositionAndRotationValue{.Position = {0, 0, -Speed * SecondsBetween(time, CurrentClock().UtcNow())}};
    }
    double Speed;
  };
  Choose(GnssMode::Internal);
  auto& time = Owner->Object().Add<TestNtpProvider>();
  for (const auto& [speed, behind, accuracy, hasLeft] :
       {std::tuple(1.3, 9.0, 0.02, false), std::tuple(0.0, 9.0, 0.02, true), std::tuple(1.3, 10.0, 0.02, true),
        std::tuple(1.3, 16.0, 3.0, false), std::tuple(0.0, 16.0, 3.0, true), std::tuple(1.3, 17.0, 3.0, true)}) {
    Locator->Init(&time, std::make_shared<Walk>(speed), std::make_shared<AntennaOffsetDetector>());
    Accuracy->ResetAccuracy();
    Report(-behind, accuracy, 12);
    EXPECT_EQ(Accuracy->HasSceneDrifted(), hasLeft) << behind << " m behind at " << speed << " m/s";
  }
}

// A pole a metre ahead, and a fix that is three metres old.
TEST_F(AccuracyTest, ComparesPhonePositionNotAntennaPosition) {
  struct Way : ITimeMachine {
    std::optional<PositionAndRotationValue> GetPositionAndRotationAtTime(UtcTime) const override {
      return PositionAndRotationValue{.Position = {0, 0, -3}};
    }
  };
  const auto antenna = std::make_shared<AntennaOffsetDetector>();
  antenna->UpdateAntennaConfiguration(AntennaPlacement::Pole, {0, 0, 1});
  Locator->Init(&Owner->Object().Add<TestNtpProvider>(), std::make_shared<Way>(), antenna);
  FixTime = Duration(0);
  Report(-2, 0.02, 12);
  EXPECT_EQ(Accuracy->GetCurrentState(), NormalAccuracy);
}

TEST_F(AccuracyTest, DetectsMissingFixesWhileUserWalks) {
  SceneObject& eye = Accuracy->Object();
  const auto walk = [&](float metres) {
    for (float way = 0; way < metres; ++way) {
      eye.Translate({0, 0, way < metres / 2 ? 1.0f : -1.0f});  // and back
      Rig.Wait(1);
    }
  };
  Choose(GnssMode::ExternalOnly);
  Report(0, 0.02, 1);
  for (int i = 0; i < 100; ++i) eye.Translate({0, 0, i % 2 == 0 ? 0.6f : -0.6f}), Rig.Wait(1);  // his hand
  walk(16);
  EXPECT_FALSE(Accuracy->IsReceiverSilent());
  walk(16);
  EXPECT_TRUE(Accuracy->IsReceiverSilent());
  EXPECT_FALSE(Accuracy->IsSceneUncertain());
  Report(0, 0.02, 15);  // it has to be connected again
  EXPECT_FALSE(Accuracy->IsReceiverSilent());
  walk(30);
  EXPECT_TRUE(Accuracy->IsReceiverSilent());
  Accuracy->TrustPlace();  // by his own word
  EXPECT_FALSE(Accuracy->IsReceiverSilent());
  walk(30);
  Choose(GnssMode::Internal);
  EXPECT_TRUE(Rig.RunUntil([&] { return !Accuracy->IsReceiverSilent(); }, 20));
}

// The scene is turned by nothing, the compass tells 70 degrees.
TEST_F(AccuracyTest, UsesCompassIfSceneHeadingIsUncertain) {
  struct Service : ILocationService {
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
  const auto service = std::make_shared<Service>();
  SetCurrentPositioning({.LocationService = service, .Compass = std::make_shared<Compass>()});
  Choose(GnssMode::Internal);
  Rig.RunFrames();
  EXPECT_EQ(FindUserHeading(), 0);  // the question itself wakes the compass
  service->State = LocationServiceStatus::Running;
  EXPECT_EQ(FindUserHeading(), 70);
  Accuracy->TrustScene();
  EXPECT_EQ(FindUserHeading(), 0);
  Accuracy->MarkPositionUncertain();  // how it is turned is known all the same
  EXPECT_EQ(FindUserHeading(), 0);
  Accuracy->MarkSceneUncertain();
  EXPECT_EQ(FindUserHeading(), 70);
  Accuracy->TrustScene();
  Accuracy->SetPositionState(ErrorAccuracy);  // a car has carried him off
  EXPECT_EQ(FindUserHeading(), 70);
  Accuracy->ResetAccuracy();
  dynamic_cast<TestAr&>(*CurrentPhone().Ar).TrackingState = ArTrackingState::Limited;
  Rig.Wait(2);
  EXPECT_EQ(FindUserHeading(), 70);
  service->State = LocationServiceStatus::Failed;
  EXPECT_EQ(FindUserHeading(), 0);
  SetCurrentPositioning({});
}

TEST_F(AccuracyTest, ResetClearsAllRatings) {
  Report(0.5, 0.02, 12);
  Accuracy->ResetAccuracy();
  Accuracy->ResetAccuracy();
  EXPECT_EQ(States, (std::vector{NormalAccuracy, Undetectable, Undetectable}));
  Accuracy->StopAccuracyDetection();
  Report(0.5, 0.02, 12);
  EXPECT_EQ(States.size(), 3u);
  Accuracy->StartAccuracyDetection();
  Report(0.5, 0.02, 11);
  EXPECT_EQ(States.back(), NormalAccuracy);
}

}  // namespace
}  // namespace plom

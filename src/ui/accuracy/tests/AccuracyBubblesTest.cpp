#include "Camera.h"
#include "DemoSceneTest.h"
#include "GnssAccuracyBubblesController.h"
#include "Graphics.h"
#include "Localisation.h"
#include "PositionAccuracyManager.h"

namespace plom {
namespace {

struct FakeGnss : Component, IGnssManager {
  GnssData Fix{-33.8568, 151.2153, 60, {}};
  GnssStatus Status = GnssStatus::ConnectedExternal;
  GnssMode Mode = GnssMode::ExternalWithPrecissionDetection;
  std::string Name = "Rover 7";
  bool IsFailing = false;

  GnssData ReadGnss() override { return IsFailing ? throw std::runtime_error("no answer") : Fix; }
  GnssStatus GetStatus() const override { return Status; }
  RoutineOf<GnssData> ReadGnssWithTimeout(int) override { return {}; }
  RoutineOf<GnssData> ReadGnssWithTimeout() override { return {}; }
  void ChangeGnssMode(GnssMode, ExternalGnssProviderDetails) override {}
  GnssDeviceInfo GetConnectedDevice() const override { return {"1", Name}; }
  GnssMode GetGnssMode() const override { return Mode; }
};

struct FakeGeoid : IGeoidUndulationDetector {
  RoutineOf<double> DetectUndulation(const GeoCoordinate&) override { return Undulation(); }
  static RoutineOf<double> Undulation() { co_yield 22.5; }
};

class AccuracyBubblesTest : public PlomTest {
 protected:
  AccuracyBubblesTest() {
    LoadLocalisation(ResourceFolder() / "Localisation");
    Receiver = &Owner->Object().Add<FakeGnss>();
    Receiver->Fix.MetaInfo.IsValid = Receiver->Fix.MetaInfo.IsTrusted = true;
    Receiver->Fix.MetaInfo.HorizontalAccuracy = 0.02;
    Receiver->Fix.MetaInfo.Gga.Altitude = -0.5;
    Owner->Object().Add<UserLocationManager>();
    const auto camera = SceneObject::Create("Camera");
    camera->SetTag("MainCamera");
    camera->Add<Camera>();
    BuildScene().SetOrigin({-33.5, 151.25});
    State = std::make_shared<GnssBubbleStateController>(std::make_shared<FakeGeoid>());
    const auto canvas = SceneObject::Create("Canvas");
    canvas->Add<Canvas>();
    Bubbles = &AddAccuracyBubbles(*canvas);
    Bubbles->Initialize(Wrapper, MeasurementSystem::Metric, State);
    Bubbles->SetAccuracyBubblesVisible(true);
  }
  // Returns the status icon and the accuracy that the visible bubble shows.
  std::string VisibleStatus() const {
    std::string status;
    for (const auto& bubble :
         {Bubbles->SimpleBubble, Bubbles->ReducedDetailedBubble, Bubbles->ExpandedDetailedBubble}) {
      if (!bubble->Object().IsActive()) continue;
      for (const auto& icon : bubble->Indicators)
        if (icon->IsActive()) status += icon->Name() + " ";
      status += bubble->Accuracy->Text();
    }
    return status;
  }
  std::string StatusAfter(double seconds) {
    Wait(seconds + 0.15);
    return VisibleStatus();
  }

  Ref<FakeGnss> Receiver;
  LocationCorrectorsOrchestratorWrapper Wrapper;
  std::shared_ptr<GnssBubbleStateController> State;
  Ref<GnssAccuracyBubblesController> Bubbles;
};

TEST_F(AccuracyBubblesTest, ShowsStatusAndAccuracy) {
  struct Case {
    double Accuracy;
    const char *Metric, *Imperial;
    const char* Icon;
  };
  for (const auto& [accuracy, metric, imperial, icon] :
       std::vector<Case>{{0.004, "±0.01m", "±0.03'", "NormalIndicator"},
                         {0.15, "±0.15m", "±0.49'", "NormalIndicator"},
                         {0.1500001, "±0.15m", "±0.49'", "WarningIndicator"},
                         {1, "±1.00m", "±3.28'", "ErrorIndicator"},
                         {12.34, "±12.3m", "±40.5'", "ErrorIndicator"},
                         {123.4, "±123m", "±405'", "ErrorIndicator"},
                         {GnssData::PRECISION_LIMIT, "N/A", "N/A", "ErrorIndicator"},
                         {0, "N/A", "N/A", "LostConnectionIndicator"}}) {
    Receiver->Fix.MetaInfo.HorizontalAccuracy = accuracy;
    Bubbles->SetMeasurementSystem(MeasurementSystem::Metric);
    EXPECT_EQ(StatusAfter(1), std::string(icon) + " " + metric);
    Bubbles->SetMeasurementSystem(MeasurementSystem::Imperial);
    EXPECT_EQ(StatusAfter(1), std::string(icon) + " " + imperial);
  }
  Receiver->Fix.MetaInfo.HorizontalAccuracy = 0.02;
  Receiver->Fix.MetaInfo.IsTrusted = false;
  Bubbles->SetMeasurementSystem(MeasurementSystem::Metric);
  EXPECT_EQ(StatusAfter(1), "UntrustedIndicator ±0.02m");
  Receiver->Mode = GnssMode::Internal;
  EXPECT_EQ(StatusAfter(1), "InternalDeviceConnectedIndicator ±0.02m");
  Receiver->Status = GnssStatus::Disconnected;
  EXPECT_EQ(StatusAfter(1), "LostConnectionIndicator ...");
}

TEST_F(AccuracyBubblesTest, UncertainSceneShowsNoAccuracy) {
  auto& accuracy = Owner->Object().Add<PositionAccuracyManager>();
  accuracy.MarkSceneUncertain();
  EXPECT_EQ(StatusAfter(1), "ValidationDataIndicator ...");
  accuracy.MarkSceneReliable();
  EXPECT_EQ(StatusAfter(1), "NormalIndicator ±0.02m");
}

TEST_F(AccuracyBubblesTest, HidesOldPositionWhileReceiverFails) {
  EXPECT_EQ(StatusAfter(0), "NormalIndicator ±0.02m");
  Receiver->IsFailing = true;
  EXPECT_EQ(StatusAfter(1), "LostConnectionIndicator ...");
  Receiver->IsFailing = false;
  EXPECT_EQ(StatusAfter(1), "NormalIndicator ±0.02m");
}

TEST_F(AccuracyBubblesTest, TapShowsNextBubble) {
  const auto tap = [&](const Ref<AbstractAccuracyGnssIndicator>& bubble) { bubble->Object().Get<Button>()->Click(); };
  tap(Bubbles->SimpleBubble);
  EXPECT_EQ(Bubbles->CurrentIndicatorType(), GnssBubbles::SimpleWithDeviceName);
  EXPECT_EQ(Bubbles->ReducedDetailedBubble->DeviceName->Text(), "Rover 7");
  tap(Bubbles->ReducedDetailedBubble);
  const auto& detailed = static_cast<const DetailedAccuracyBubble&>(*Bubbles->ExpandedDetailedBubble);
  StatusAfter(0);
  EXPECT_EQ(detailed.Latitude->Text() + " " + detailed.Elevation->Text(), "-33.8568000° -0.50m");
  Receiver->Fix.Altitude.reset();
  Receiver->Fix.MetaInfo.Gga.Altitude = 0;
  StatusAfter(1);
  EXPECT_EQ(detailed.Elevation->Text(), "N/A");

  Rig.Tap(RectOf(*detailed.ChangeSource).ScreenRectangle().Centre());
  EXPECT_EQ(Bubbles->CurrentIndicatorType(), GnssBubbles::Detailed);  // the tap on the button does not reach the bubble
  StatusAfter(1);
  EXPECT_EQ(detailed.DeviceName->Text(), "Mock mode");
  EXPECT_EQ(detailed.Latitude->Text() + " " + detailed.Elevation->Text(), "-33.5000000° N/A");  // N/A without a scene
  Receiver->Mode = GnssMode::ExternalOnly;
  StatusAfter(1);
  EXPECT_EQ(detailed.Latitude->Text(), "-33.8568000°");
  EXPECT_FALSE(detailed.ChangeSource->IsActive());  // this mode uses only the receiver
  tap(Bubbles->ExpandedDetailedBubble);
  EXPECT_EQ(Bubbles->CurrentIndicatorType(), GnssBubbles::Simple);

  Bubbles->SetAccuracyBubblesVisible(false);
  Bubbles->ChangeActiveBubble(GnssBubbles::Detailed);
  EXPECT_EQ(VisibleStatus(), "");
}

// The street at the demo site is 46 m above the ellipsoid, and the geoid 22.5 m.
TEST_F(DemoSceneTest, ShowsUserHeightAboveTheGeoid) {
  const auto provider = std::make_shared<const LocationDataProvider>(std::make_shared<FakeGeoid>(), &*Receiver);
  const auto data = Run(LocationDataProvider::GetGnssData(provider, LocationProviderMode::MockMode));
  EXPECT_NEAR(data.Result().Altitude.value_or(0), 46 + USER_HEIGHT - 22.5, 0.05);
}

}  // namespace
}  // namespace plom

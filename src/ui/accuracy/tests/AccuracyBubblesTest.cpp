#include "Camera.h"
#include "DemoSceneTest.h"
#include "GnssAccuracyBubblesController.h"
#include "Graphics.h"
#include "Localisation.h"
#include "PositionAccuracyManager.h"

namespace plom {
namespace {

struct Gnss : Component, IGnssManager {
  GnssData Fix{-33.8568, 151.2153, 60, {}};
  GnssStatus Status = GnssStatus::ConnectedExternal;
  GnssMode Mode = GnssMode::ExternalWithPrecissionDetection;
  std::string Name = "Rover 7";
  bool IsBroken = false;

  GnssData ReadGnss() override { return IsBroken ? throw std::runtime_error("no answer") : Fix; }
  GnssStatus GetStatus() const override { return Status; }
  RoutineOf<GnssData> ReadGnssWithTimeout(int) override { return {}; }
  RoutineOf<GnssData> ReadGnssWithTimeout() override { return {}; }
  void ChangeGnssMode(GnssMode, ExternalGnssProviderDetails) override {}
  GnssDeviceInfo GetConnectedDevice() const override { return {"1", Name}; }
  GnssMode GetGnssMode() const override { return Mode; }
};

struct Geoid : IGeoidUndulationDetector {
  RoutineOf<double> DetectUndulation(const GeoCoordinate&) override { return Answer(); }
  static RoutineOf<double> Answer() { co_yield 22.5; }
};

class AccuracyBubblesTest : public PlomTest {
 protected:
  AccuracyBubblesTest() {
    LoadLocalisation(ResourceFolder() / "Localisation");
    Fixes = &Owner->Object().Add<Gnss>();
    Fixes->Fix.MetaInfo.IsValid = Fixes->Fix.MetaInfo.IsTrusted = true;
    Fixes->Fix.MetaInfo.HorizontalAccuracy = 0.02;
    Fixes->Fix.MetaInfo.Gga.Altitude = -0.5;
    Owner->Object().Add<UserLocationManager>();
    const auto eye = SceneObject::Create("Eye");
    eye->SetTag("MainCamera");
    eye->Add<Camera>();
    BuildScene().SetOrigin({-33.5, 151.25});
    State = std::make_shared<GnssBubbleStateController>(std::make_shared<Geoid>());
    const auto canvas = SceneObject::Create("Canvas");
    canvas->Add<Canvas>();
    Bubbles = &AddAccuracyBubbles(*canvas);
    Bubbles->Initialize(Wrapper, MeasurementSystem::Metric, State);
    Bubbles->SetAccuracyBubblesVisible(true);
  }
  // The mark that is lit and the accuracy, of the bubble that is shown.
  std::string Shown() const {
    std::string shown;
    for (const auto& bubble :
         {Bubbles->SimpleBubble, Bubbles->ReducedDetailedBubble, Bubbles->ExpandedDetailedBubble}) {
      if (!bubble->Object().IsActive()) continue;
      for (const auto& mark : bubble->Indicators)
        if (mark->IsActive()) shown += mark->Name() + " ";
      shown += bubble->Accuracy->Text();
    }
    return shown;
  }
  std::string After(double seconds) {
    Wait(seconds + 0.15);
    return Shown();
  }

  Ref<Gnss> Fixes;
  LocationCorrectorsOrchestratorWrapper Wrapper;
  std::shared_ptr<GnssBubbleStateController> State;
  Ref<GnssAccuracyBubblesController> Bubbles;
};

TEST_F(AccuracyBubblesTest, TellsHowGoodThePositionIs) {
  struct Case {
    double Accuracy;
    const char *Metric, *Imperial;
    const char* Mark;
  };
  for (const auto& [accuracy, metric, imperial, mark] :
       std::vector<Case>{{0.004, "±0.01m", "±0.03'", "NormalIndicator"},
                         {0.15, "±0.15m", "±0.49'", "NormalIndicator"},
                         {0.1500001, "±0.15m", "±0.49'", "WarningIndicator"},
                         {1, "±1.00m", "±3.28'", "ErrorIndicator"},
                         {12.34, "±12.3m", "±40.5'", "ErrorIndicator"},
                         {123.4, "±123m", "±405'", "ErrorIndicator"},
                         {GnssData::PRECISION_LIMIT, "N/A", "N/A", "ErrorIndicator"},
                         {0, "N/A", "N/A", "LostConnectionIndicator"}}) {
    Fixes->Fix.MetaInfo.HorizontalAccuracy = accuracy;
    Bubbles->SetMeasurementSystem(MeasurementSystem::Metric);
    EXPECT_EQ(After(1), std::string(mark) + " " + metric);
    Bubbles->SetMeasurementSystem(MeasurementSystem::Imperial);
    EXPECT_EQ(After(1), std::string(mark) + " " + imperial);
  }
  Fixes->Fix.MetaInfo.HorizontalAccuracy = 0.02;
  Fixes->Fix.MetaInfo.IsTrusted = false;
  Bubbles->SetMeasurementSystem(MeasurementSystem::Metric);
  EXPECT_EQ(After(1), "UntrustedIndicator ±0.02m");
  Fixes->Mode = GnssMode::Internal;
  EXPECT_EQ(After(1), "InternalDeviceConnectedIndicator ±0.02m");
  Fixes->Status = GnssStatus::Disconnected;
  EXPECT_EQ(After(1), "LostConnectionIndicator ...");
}

TEST_F(AccuracyBubblesTest, NoFixMakesADoubtfulSceneExact) {
  auto& accuracy = Owner->Object().Add<PositionAccuracyManager>();
  accuracy.MarkSceneUncertain();
  EXPECT_EQ(After(1), "ValidationDataIndicator ...");
  accuracy.TrustScene();
  EXPECT_EQ(After(1), "NormalIndicator ±0.02m");
}

TEST_F(AccuracyBubblesTest, AFailureShowsNoOldPositionAndEndsWithItsCause) {
  EXPECT_EQ(After(0), "NormalIndicator ±0.02m");
  Fixes->IsBroken = true;
  EXPECT_EQ(After(1), "LostConnectionIndicator ...");
  Fixes->IsBroken = false;
  EXPECT_EQ(After(1), "NormalIndicator ±0.02m");
}

TEST_F(AccuracyBubblesTest, ATapShowsMoreAndTheSourceIsSharedByAllScreens) {
  const auto tap = [&](const Ref<AbstractAccuracyGnssIndicator>& bubble) { bubble->Object().Get<Button>()->Click(); };
  tap(Bubbles->SimpleBubble);
  EXPECT_EQ(Bubbles->CurrentIndicatorType(), GnssBubbles::SimpleWithDeviceName);
  EXPECT_EQ(Bubbles->ReducedDetailedBubble->DeviceName->Text(), "Rover 7");
  tap(Bubbles->ReducedDetailedBubble);
  const auto& detailed = static_cast<const DetailedAccuracyBubble&>(*Bubbles->ExpandedDetailedBubble);
  After(0);
  EXPECT_EQ(detailed.Latitude->Text() + " " + detailed.Elevation->Text(), "-33.8568000° -0.50m");
  Fixes->Fix.Altitude.reset();
  Fixes->Fix.MetaInfo.Gga.Altitude = 0;
  After(1);
  EXPECT_EQ(detailed.Elevation->Text(), "N/A");

  Rig.Tap(RectOf(*detailed.ChangeSource).ScreenRectangle().Centre());
  EXPECT_EQ(Bubbles->CurrentIndicatorType(), GnssBubbles::Detailed);  // the bubble itself is not tapped
  After(1);
  EXPECT_EQ(detailed.DeviceName->Text(), "Mock mode");
  EXPECT_EQ(detailed.Latitude->Text() + " " + detailed.Elevation->Text(), "-33.5000000° N/A");  // no scene stands
  Fixes->Mode = GnssMode::ExternalOnly;
  After(1);
  EXPECT_EQ(detailed.Latitude->Text(), "-33.8568000°");
  EXPECT_FALSE(detailed.ChangeSource->IsActive());  // the receiver alone counts
  tap(Bubbles->ExpandedDetailedBubble);
  EXPECT_EQ(Bubbles->CurrentIndicatorType(), GnssBubbles::Simple);

  Bubbles->SetAccuracyBubblesVisible(false);
  Bubbles->ChangeActiveBubble(GnssBubbles::Detailed);
  EXPECT_EQ(Shown(), "");
}

// The street lies 46 m above the ellipsoid there.
TEST_F(DemoSceneTest, TheUserIsToldHowHighHeIsAboveTheSea) {
  const auto provider = std::make_shared<const LocationDataProvider>(std::make_shared<Geoid>(), &*Receiver);
  const auto told = Run(LocationDataProvider::GetGnssData(provider, LocationProviderMode::MockMode));
  EXPECT_NEAR(told.Result().Altitude.value_or(0), 46 + USER_HEIGHT - 22.5, 0.05);
}

}  // namespace
}  // namespace plom

/*
 * Runs the accuracy bubbles against a fake receiver and a fake geoid. The fixture builds a scene,
 * a camera and a canvas, and then adds the bubbles, which show the simple one first. A test
 * changes the public fields of the receiver, waits until the bubbles have read them, and compares
 * the visible icon and text. The last test needs no bubbles: it asks LocationDataProvider directly
 * for a height in the demo scene.
 */
#include "Camera.h"
#include "DemoSceneTest.h"
#include "GnssAccuracyBubblesController.h"
#include "Graphics.h"
#include "Localisation.h"
#include "PositionAccuracyManager.h"

namespace plom {
namespace {

// A receiver whose answers a test sets through the public fields. Only ReadGnss() delivers Fix;
// the two routines with a timeout are empty.
struct FakeGnss : Component, IGnssManager {
  GnssData Fix{-33.8568, 151.2153, 60, {}};
  GnssStatus Status = GnssStatus::ConnectedExternal;
  GnssMode Mode = GnssMode::ExternalWithPrecissionDetection;
  std::string Name = "Rover 7";
  bool IsReadFailing = false;

  // An exception stands for a receiver that does not answer. Status keeps its value meanwhile, so
  // a test can tell a failed read from a reported disconnection.
  GnssData ReadGnss() override { return IsReadFailing ? throw std::runtime_error("no answer") : Fix; }
  GnssStatus GetStatus() const override { return Status; }
  RoutineOf<GnssData> ReadGnssWithTimeout(int) override { return {}; }
  RoutineOf<GnssData> ReadGnssWithTimeout() override { return {}; }
  void ChangeGnssMode(GnssMode, ExternalGnssProviderDetails) override {}
  GnssDeviceInfo GetConnectedDevice() const override { return {"1", Name}; }
  GnssMode GetGnssMode() const override { return Mode; }
};

struct FakeGeoid : IGeoidUndulationDetector {
  RoutineOf<double> DetectUndulation(const GeoCoordinate&) override { return Undulation(); }
  // The routine is static and so does not use the FakeGeoid object. It yields the same undulation
  // for all coordinates.
  static RoutineOf<double> Undulation() { co_yield 22.5; }
};

class AccuracyBubblesTest : public PlomTest {
 protected:
  AccuracyBubblesTest() {
    LoadLocalisation(ResourceFolder() / "Localisation");
    Receiver = &RoutineHost->Object().Add<FakeGnss>();
    Receiver->Fix.MetaInfo.IsValid = Receiver->Fix.MetaInfo.IsTrusted = true;
    Receiver->Fix.MetaInfo.HorizontalAccuracy = 0.02;
    // Differs from the 60 in Fix, so the test can tell which of the two the detailed bubble shows.
    // It expects this one, as "-0.50m".
    Receiver->Fix.MetaInfo.Gga.Altitude = -0.5;
    RoutineHost->Object().Add<UserLocationManager>();
    const auto camera = SceneObject::Create("Camera");
    camera->SetTag("MainCamera");
    camera->Add<Camera>();
    // The origin is not at the receiver's fix, so a latitude reveals its source: -33.8568 comes
    // from the fix and -33.5 from the scene.
    BuildScene().SetOrigin({-33.5, 151.25});
    SharedBubbleState = std::make_shared<GnssBubbleStateController>(std::make_shared<FakeGeoid>());
    const auto canvas = SceneObject::Create("Canvas");
    canvas->Add<Canvas>();
    Bubbles = &AddAccuracyBubbles(*canvas);
    Bubbles->Initialize(CorrectionEvents, MeasurementSystem::Metric, SharedBubbleState);
    Bubbles->SetAccuracyBubblesVisible(true);
  }
  // Returns what the visible bubble shows, such as "NormalIndicator ±0.02m", or an empty text if all bubbles are
  // hidden.
  std::string VisibleIconAndAccuracy() const {
    std::string iconAndAccuracy;
    // Collects the texts of all active bubbles and icons. If two icons were active at once, both
    // names would be in the result and the comparison would fail, so each comparison also checks
    // that nothing else is visible.
    for (const auto& bubble :
         {Bubbles->SimpleBubble, Bubbles->ReducedDetailedBubble, Bubbles->ExpandedDetailedBubble}) {
      if (!bubble->Object().IsActive()) continue;
      for (const auto& icon : bubble->StatusIcons)
        if (icon->IsActive()) iconAndAccuracy += icon->Name() + " ";
      iconAndAccuracy += bubble->Accuracy->Text();
    }
    return iconAndAccuracy;
  }
  // Adds 0.15 s to each wait, so even 0 leaves some time for an update. After a wait of 1, a
  // change of the receiver must be visible within 1.15 s.
  std::string WaitAndReadBubble(double seconds) {
    Wait(seconds + 0.15);
    return VisibleIconAndAccuracy();
  }

  Ref<FakeGnss> Receiver;
  LocationCorrectorsOrchestratorWrapper CorrectionEvents;
  std::shared_ptr<GnssBubbleStateController> SharedBubbleState;
  Ref<GnssAccuracyBubblesController> Bubbles;
};

TEST_F(AccuracyBubblesTest, ShowsReceiverStatusAndAccuracy) {
  struct Case {
    double Accuracy;
    const char *Metric, *Imperial;
    const char* Icon;
  };
  // The limits count for the exact accuracy, not for the text: 0.15 is still normal, while
  // 0.1500001 gives a warning with the same text. 0.004 m is raised to 0.01 m before the
  // conversion, because 0.01 m is 0.03 feet but 0.004 m would be 0.01 feet. From 10 on, fewer
  // decimals are shown: 12.34 m is 40.49 feet, shown as 40.5.
  for (const auto& [accuracy, metricText, imperialText, iconName] :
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
    EXPECT_EQ(WaitAndReadBubble(1), std::string(iconName) + " " + metricText);
    Bubbles->SetMeasurementSystem(MeasurementSystem::Imperial);
    EXPECT_EQ(WaitAndReadBubble(1), std::string(iconName) + " " + imperialText);
  }
  // The last case left an accuracy of 0, which would show N/A. The steps below build on each
  // other, so they also check the priority of the icons: an internal receiver outranks an
  // untrusted fix, and a disconnection outranks both.
  Receiver->Fix.MetaInfo.HorizontalAccuracy = 0.02;
  Receiver->Fix.MetaInfo.IsTrusted = false;
  Bubbles->SetMeasurementSystem(MeasurementSystem::Metric);
  EXPECT_EQ(WaitAndReadBubble(1), "UntrustedIndicator ±0.02m");
  Receiver->Mode = GnssMode::Internal;
  EXPECT_EQ(WaitAndReadBubble(1), "InternalDeviceConnectedIndicator ±0.02m");
  Receiver->Status = GnssStatus::Disconnected;
  EXPECT_EQ(WaitAndReadBubble(1), "LostConnectionIndicator ...");
}

TEST_F(AccuracyBubblesTest, HidesAccuracyWhileSceneIsUncertain) {
  auto& accuracyManager = RoutineHost->Object().Add<PositionAccuracyManager>();
  // The receiver keeps its good fix during the test, so only the mark of the manager can hide the
  // accuracy.
  accuracyManager.MarkSceneUncertain();
  EXPECT_EQ(WaitAndReadBubble(1), "ValidationDataIndicator ...");
  accuracyManager.MarkSceneReliable();
  EXPECT_EQ(WaitAndReadBubble(1), "NormalIndicator ±0.02m");
}

TEST_F(AccuracyBubblesTest, HidesAccuracyWhileReceiverFails) {
  EXPECT_EQ(WaitAndReadBubble(0), "NormalIndicator ±0.02m");
  Receiver->IsReadFailing = true;
  EXPECT_EQ(WaitAndReadBubble(1), "LostConnectionIndicator ...");
  Receiver->IsReadFailing = false;
  EXPECT_EQ(WaitAndReadBubble(1), "NormalIndicator ±0.02m");
}

// Follows the cycle of the taps: simple, with device name, detailed, and simple again. On the way,
// it checks the height and the choice of the source in the detailed bubble.
TEST_F(AccuracyBubblesTest, TapShowsNextBubble) {
  const auto tapBubble = [&](const Ref<AbstractAccuracyGnssIndicator>& bubble) {
    // Click() calls the button directly. Rig.Tap() below uses a screen position instead, which is
    // needed to check whether the button or the bubble behind it gets the tap.
    bubble->Object().Get<Button>()->Click();
  };
  tapBubble(Bubbles->SimpleBubble);
  EXPECT_EQ(Bubbles->CurrentIndicatorType(), GnssBubbles::SimpleWithDeviceName);
  EXPECT_EQ(Bubbles->ReducedDetailedBubble->DeviceName->Text(), "Rover 7");
  tapBubble(Bubbles->ReducedDetailedBubble);
  const auto& detailedBubble = static_cast<const DetailedAccuracyBubble&>(*Bubbles->ExpandedDetailedBubble);
  WaitAndReadBubble(0);
  EXPECT_EQ(detailedBubble.Latitude->Text() + " " + detailedBubble.Elevation->Text(), "-33.8568000° -0.50m");
  // Without an altitude in the fix, a Gga altitude of 0 counts as unknown and must not appear as
  // 0.00m.
  Receiver->Fix.Altitude.reset();
  Receiver->Fix.MetaInfo.Gga.Altitude = 0;
  WaitAndReadBubble(1);
  EXPECT_EQ(detailedBubble.Elevation->Text(), "N/A");

  Rig.Tap(RectOf(*detailedBubble.ChangeSourceButton).ScreenRectangle().Centre());
  EXPECT_EQ(Bubbles->CurrentIndicatorType(), GnssBubbles::Detailed);  // the tap on the button does not reach the bubble
  WaitAndReadBubble(1);
  EXPECT_EQ(detailedBubble.DeviceName->Text(), "Mock mode");
  // Without a scene, the height is N/A.
  EXPECT_EQ(detailedBubble.Latitude->Text() + " " + detailedBubble.Elevation->Text(), "-33.5000000° N/A");
  // Mock mode was chosen above, but this mode of the receiver overrides that choice.
  Receiver->Mode = GnssMode::ExternalOnly;
  WaitAndReadBubble(1);
  EXPECT_EQ(detailedBubble.Latitude->Text(), "-33.8568000°");
  EXPECT_FALSE(detailedBubble.ChangeSourceButton->IsActive());  // no choice: ExternalOnly always shows the latest fix
  tapBubble(Bubbles->ExpandedDetailedBubble);
  EXPECT_EQ(Bubbles->CurrentIndicatorType(), GnssBubbles::Simple);

  // Changing the active bubble while the bubbles are hidden must not make one visible.
  Bubbles->SetAccuracyBubblesVisible(false);
  Bubbles->ChangeActiveBubble(GnssBubbles::Detailed);
  EXPECT_EQ(VisibleIconAndAccuracy(), "");
}

// At the demo site, the street is 46 m above the ellipsoid. FakeGeoid places the geoid 22.5 m above the ellipsoid.
TEST_F(DemoSceneTest, ComputesUserHeightAboveGeoid) {
  const auto dataProvider = std::make_shared<const LocationDataProvider>(std::make_shared<FakeGeoid>(), &*Receiver);
  const auto gnssDataTask = Run(LocationDataProvider::GetGnssData(dataProvider, LocationProviderMode::MockMode));
  // The expected height is 23.5 m plus USER_HEIGHT. A missing altitude becomes 0 and fails the
  // comparison instead of throwing an exception.
  EXPECT_NEAR(gnssDataTask.Result().Altitude.value_or(0), 46 + USER_HEIGHT - 22.5, 0.05);
}

}  // namespace
}  // namespace plom

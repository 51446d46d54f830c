#include "CalibrationRig.h"
#include "WalkDirectionReports.h"

namespace plom {
namespace {

constexpr const char* SITE = "site 51.5007 -0.1246 46\nwalk 0 0 0 60\nwalk 3 0 0 60\n";

// However the scene lay before: at the first calibration that says nothing.
TEST_F(CalibrationTest, AStraightWalkTellsWhereTheUserIsAndLooks) {
  Antenna->UpdateAntennaConfiguration(AntennaPlacement::Shoulder, {0.2f, 0.4f, -0.1f});
  const std::vector<std::pair<double, double>> cases{{0.02, 0.2}, {0.06, 0.2}, {0.06, 0.8}};  // metres, seconds
  for (const auto& [noise, delay] : cases) {
    SCOPED_TRACE(Format("{0} m, {1} s", noise, delay));
    Result.reset();
    Begin(Format("{0}walk 33 25.98 15 60\ngnss \"Rover\" {1} {2} 10\n", SITE, noise, delay));
    Scene->RotateSceneRootAround(Vector3(0), UP, 90);
    Open(GnssMode::ExternalOnly, DirectionCalibration::Walk);
    ASSERT_TRUE(Rig.RunUntil([this] { return Result.has_value(); }, 35));
    const TruePose truth = Walk->Now();  // the user has gone on since
    const Vector3 there =
        truth.Position - truth.Rotation() * (glm::inverse(Eye->Rotation()) * (Eye->Position() - Result->UserPosition));
    const auto place = GpsUtils::GeodeticToEnu(Result->GnssData.Location.Latitude, Result->GnssData.Location.Longitude,
                                               0, Walk->Site().Latitude, Walk->Site().Longitude, 0);
    const Vector2d antenna = Antenna->ApplyOffsetToTheDevice({place.East, place.North}, 60);  // which the walk moves
    EXPECT_NEAR(antenna.x, double(there.x), 2 * noise);
    EXPECT_NEAR(antenna.y, double(there.z), 2 * noise);
    EXPECT_NEAR(std::remainder(Result->GnssData.Azimuth - 60, 360), 0, 2);
    EXPECT_EQ(Toasts->Texts.back(), "The direction was found.");
    DestroyNow(Screen);
  }
}

// What the camera saw before lies in another frame now: he has turned, with the phone at his ear.
TEST_F(CalibrationTest, AWalkBeginsAnewAfterACall) {
  for (const float turned : {5.0f, 25.0f}) {
    SCOPED_TRACE(turned);
    Result.reset();
    const std::string walk = Format("walk 5.5 1.73 1 {0}\nwalk 7 1.73 1 {0}\n", 60 + turned);
    Begin(std::string(SITE) + "walk 5 1.73 1 60\n" + walk +
          "walk 7.5 1.73 1 60\nwalk 37.5 27.71 16 60\ngnss \"Rover\" 0.06 0.2 10\n");
    Open(GnssMode::ExternalOnly, DirectionCalibration::Walk);
    SimulatedAr& tracking = *Eye->Get<Tracking>()->Ar;
    Wait(5);
    ASSERT_FALSE(Result);
    tracking.Lose(ArNotTrackingReason::ExcessiveMotion);
    Wait(1);
    tracking.ChangeOrigin();
    CurrentPhone().Ar->OriginChanged.Invoke();
    ASSERT_TRUE(Rig.RunUntil([this] { return Result.has_value(); }, 35));
    const float frame = HeadingOf(FromEuler(Result->UserRotation)) - static_cast<float>(Result->GnssData.Azimuth);
    EXPECT_NEAR(std::remainder(frame - SceneHeading(), 360.0f), 0, 2);
    DestroyNow(Screen);
  }
}

// Tracking has found a mistake of its own on the way.
TEST_F(CalibrationTest, ALeapOfTrackingTurnsNoWalk) {
  Begin(std::string(SITE) + "walk 33 25.98 15 60\ngnss \"Rover\" 0.06 0.2 10\n");
  Open(GnssMode::ExternalOnly, DirectionCalibration::Walk);
  Wait(5);
  ASSERT_FALSE(Result);
  Eye->Get<Tracking>()->Ar->Jump({0.2f, 0, -0.35f});
  ASSERT_TRUE(Rig.RunUntil([this] { return Result.has_value(); }, 35));
  EXPECT_NEAR(std::remainder(Result->GnssData.Azimuth - 60, 360), 0, 2);
}

// From side to side, which no straight line fits.
std::string WeavingWalk() {
  std::string walk = SITE;
  for (int i = 1; i <= 30; ++i) {
    const double ahead = 1.6 * i, aside = i % 2 == 0 ? 1 : -1;
    walk += Format("walk {0} {1:F2} {2:F2} 60\n", 3 + 2 * i, ahead * 0.866 + aside * 0.5, ahead * 0.5 - aside * 0.866);
  }
  return walk + "gnss \"Rover\" 0.5 0.2 10\n";
}

TEST_F(CalibrationTest, AWalkThatTellsNothingCanBeTriedAgain) {
  Begin(WeavingWalk());
  Open(GnssMode::ExternalOnly, DirectionCalibration::Walk);
  SceneObject& again = Part("Walk/Screen/Portrait/TryAgain");
  ASSERT_TRUE(Rig.RunUntil([&] { return again.IsActive(); }, 60));
  EXPECT_FALSE(Result);
  SceneObject& warning = Part("Walk/Screen/Portrait/Warning");
  EXPECT_TRUE(warning.IsActive());
  EXPECT_FALSE(FindObject("WalkingPath"));
  Wait(9);
  EXPECT_FALSE(warning.IsActive());  // it is not shown again and again
  again.Get<Button>()->Click();
  Wait(0.5);
  EXPECT_FALSE(again.IsActive());
  EXPECT_TRUE(FindObject("WalkingPath"));

  Click("Controls/Screen/Toolbars/Portrait/DirectionBreadcrumb/PlomCalibrationButtonController/Small");
  ASSERT_TRUE(Reach(CalibrationStep::PlomDirectionCalibration));
  Wait(1);
  EXPECT_FALSE(
      Part("Controls/Screen/Toolbars/Portrait/DirectionBreadcrumb/PlomCalibrationButtonController/Small").IsActive());
  EXPECT_FALSE(FindObject("WalkingPath"));
}

TEST_F(CalibrationTest, TheWalkWaitsForAReceiver) {
  Begin(SITE);
  Gnss->Status = GnssStatus::Disconnected;
  Open(GnssMode::ExternalOnly, DirectionCalibration::Walk);
  ASSERT_TRUE(Reach(CalibrationStep::WalkDirectionCalibration));
  Wait(20);
  EXPECT_EQ(Standing(), "Please wait for the receiver.");
  EXPECT_FALSE(FindObject("WalkingPath"));
  Gnss->Status = GnssStatus::ConnectedExternal;
  Gnss->Fix = Receiver::FixAt(Site, CurrentClock().UtcNow());
  Wait(0.5);
  EXPECT_TRUE(FindObject("WalkingPath"));
  EXPECT_EQ(Standing(), "");
}

// Its battery is empty, and no waiting ends that.
TEST_F(CalibrationTest, WhoWaitsForAReceiverThatIsOffIsToldSo) {
  constexpr const char* OFF =
      "No position from the receiver. Check that it is on, or choose “This phone” in the options.";
  Begin(SITE);
  for (const auto method : {DirectionCalibration::Walk, DirectionCalibration::Plom}) {
    SCOPED_TRACE(ToText(method));
    const char* before = method == DirectionCalibration::Walk ? "Please wait for the receiver." : "";
    Gnss->Status = GnssStatus::Disconnected;
    Open(GnssMode::ExternalOnly, method);
    Wait(25);
    EXPECT_EQ(Standing(), before);
    Rig.TheEngine().NotifyPause(true);
    Rig.AdvanceWithoutFrames(3600);
    Rig.TheEngine().NotifyPause(false);
    Wait(25);  // it may have to be found again
    EXPECT_EQ(Standing(), before);
    Wait(6);
    EXPECT_EQ(Standing(), OFF);
    Gnss->Status = GnssStatus::ConnectedExternal;  // and looks for satellites
    Wait(0.5);
    EXPECT_EQ(Standing(), before);
    Gnss->Status = GnssStatus::Disconnected;
    Wait(31);
    EXPECT_EQ(Standing(), OFF);
    Destroy(Screen);
    Rig.RunFrames(1);
    EXPECT_EQ(Standing(), "");
  }
}

TEST_F(CalibrationTest, WhoNoLongerWaitsForAReceiverIsNotToldTo) {
  Begin(SITE);
  Gnss->Status = GnssStatus::Disconnected;
  for (const bool isClosed : {true, false}) {
    Open(GnssMode::ExternalOnly, DirectionCalibration::Walk);
    ASSERT_TRUE(Reach(CalibrationStep::WalkDirectionCalibration));
    Wait(1);
    EXPECT_EQ(Toasts->Permanent.size(), 1u);
    if (!isClosed) Manager->GoToPlomDirectionCalibration(), Wait(1);
    if (isClosed) Destroy(Screen), Rig.RunFrames(1);
    EXPECT_TRUE(Toasts->Permanent.empty());
  }
}

// The arrow points down at rotation 0.
TEST_F(CalibrationTest, TheArrowLeadsToTheEndOfTheWay) {
  Begin(SITE);
  Gnss->Fix = Receiver::FixAt(Site, CurrentClock().UtcNow());
  Eye->Get<Tracking>()->SetEnabled(false);
  Open(GnssMode::ExternalOnly, DirectionCalibration::Walk);
  ASSERT_TRUE(Reach(CalibrationStep::WalkDirectionCalibration));
  const float ahead = Eye->Euler().y;
  const SceneObject& arrow = Part("Walk/Screen/Arrow");
  struct Case {
    float Turned;  // the user, clockwise
    float Least, Most;
  };
  for (const Case& test : std::vector<Case>{{60, 240, 300}, {-60, 60, 120}, {150, 240, 300}, {-150, 60, 120}}) {
    Eye->SetEuler({0, ahead + test.Turned, 0});
    Wait(0.2);
    EXPECT_GT(arrow.LocalEuler().z, test.Least) << test.Turned;
    EXPECT_LT(arrow.LocalEuler().z, test.Most) << test.Turned;
  }
}

TEST_F(CalibrationTest, AWalksStateIsToldOnceAndThenEveryThreeSeconds) {
  Begin(std::string(SITE) + "walk 23 17.32 10 60\ngnss \"Rover\" 0.02 0 10\n");
  WalkDirectionDetector detector(&*Gnss, &*Eye, &*Owner);
  int detections = 0;
  const auto listening = detector.OnDetected.Subscribe([&](double, const GnssData&) { ++detections; });
  detector.Start();
  Wait(15);
  EXPECT_GT(detections, 60);
  EXPECT_LE(Rig.LogCount("Walk direction detector state: "), 7);
  EXPECT_NEAR(detector.State().Azimuth, 60, 1);
  EXPECT_LT(detector.GetBearingAccuracy(), 1);

  const auto report = TelemetryOf(detector.State());
  EXPECT_EQ(report.size(), 41u);
  EXPECT_EQ(report.front().first, "IsValid");
  EXPECT_EQ(report[1].first, "GnssDeviceId");
  EXPECT_EQ(report.back().first, "EndDetection");
  EXPECT_LE(JsonDocument(*FindIn(report, "CameraPositions")).Root().Count(), 41u);
  EXPECT_EQ(JsonDocument(ToText(detector.State())).Root().Required("type").AsText(), "State");
  detector.Stop();
  EXPECT_EQ(detector.State().InvalidReason, "Initial state");
  EXPECT_EQ(*FindIn(TelemetryOf(detector.State()), "OriginGeoPosition"), "null");
}

// The better a receiver is, the sooner the other source is right.
TEST_F(CalibrationTest, AWalksAzimuthCountsForPoorReceiversOnly) {
  struct ToldWalk : IWalkDirectionDetector {
    void Start() override {}
    void Stop() override {}
    double GetBearingAccuracy() const override { return 0; }
    void SetBearingErrorLimitDegrees(double) override {}
    std::string GetStateForDebug() const override { return {}; }
    JsonMap<std::string> GetShortStateInfo() const override { return {}; }
  };
  const auto walk = std::make_shared<ToldWalk>();
  AzimuthDetector detector(std::make_shared<DirectionCorrector>(&*Time, Machine, &*Scene, Antenna), walk, *Owner, *Gnss,
                           std::make_shared<DebugState>());
  std::vector<double> told;
  const auto listening =
      detector.OnDetected.Subscribe([&](double azimuth, const GnssData&) { told.push_back(azimuth); });
  walk->OnDetected.Invoke(1, Receiver::FixAt(Site, CurrentClock().UtcNow(), 0.02));
  walk->OnDetected.Invoke(2, Receiver::FixAt(Site, CurrentClock().UtcNow(), 0.5));
  walk->OnDetected.Invoke(3, GnssData{});
  EXPECT_EQ(told, std::vector<double>{2});
}

TEST(WalkDirectionState, CountsHowOftenPlacesChange) {
  struct Case {
    std::vector<double> Seconds;
    double Hertz, WithoutRounding;
    int Window;
  };
  const UtcTime start = *ParseIsoTime("2024-05-01T10:00:00Z");
  for (const Case& test : std::vector<Case>{{{}, 1, 1, 10},
                                            {{0, 1}, 2, 2, 20},
                                            {{0, 4}, 1, 0.5, 10},
                                            {{0, .5, 1, 1.5, 2, 2.5, 3, 3.5, 4, 4.5}, 2.2222223, 2.2222223, 22}}) {
    WalkDirectionState state;
    for (const double seconds : test.Seconds) {
      state.CalculateHertz();
      state.MaxHertz = 45;
      state.AddTimeDetectedPosition(AddSeconds(start, seconds));
    }
    state.CalculateHertz();
    EXPECT_NEAR(state.Hertz, test.Hertz, 1e-6);
    EXPECT_NEAR(state.HertzWithoutRounding, test.WithoutRounding, 1e-6);
    EXPECT_EQ(state.GetCountElementsForProcessing(1000), test.Window);
  }
}

TEST_F(CalibrationTest, ThePanelTellsHowExactTheWalkIs) {
  Open();
  auto& panel = *Part("Walk/Screen/Accuracy").Get<AccuracyPanelController>();
  const auto shown = [&](float value) {
    panel.SetAccuracy(value);
    std::string text = panel.Value->Text();
    for (const auto& badge : {panel.GoodAccuracy, panel.AcceptableAccuracy, panel.PoorAccuracy})
      if (badge->IsActiveSelf()) text += " " + badge->Name();
    return text + " " + ToText(panel.Value->Tint()).substr(0, 7);
  };
  EXPECT_EQ(shown(1), "1º Good Acceptable #00FF00");
  EXPECT_EQ(shown(2), "2º Acceptable #FFEB04");
  EXPECT_EQ(shown(2.5f), "2.5º Poor #FFEB04");
  EXPECT_EQ(shown(5), "5º Poor #FF0000");
  EXPECT_EQ(shown(0), " #00FF00");
}

}  // namespace
}  // namespace plom

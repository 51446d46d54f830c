/*
 * Tests how the calibration finds the user's heading from a walk, first through the whole screen
 * and then in its single parts. A test usually describes the walk and the receiver as scenario
 * text, passes it to BeginWalk and opens the screen with OpenCalibration. Simulated time then
 * advances through Wait or RunUntil, and the fixture's listener stores the outcome in Result.
 * Cases in a loop share one fixture, so what one case leaves behind can affect the next. The last
 * tests drive the detectors, the walk state and the accuracy panel directly.
 */
#include "CalibrationRig.h"
#include "WalkDirectionReports.h"

namespace plom {
namespace {

// A walk line holds seconds, metres east, metres north and the heading in degrees. Both lines name
// the same place, so the user stands still for the first 3 s. The tests append further lines,
// hence the line break at the end.
constexpr const char* SITE_AND_START_LINES = "site 51.5007 -0.1246 46\nwalk 0 0 0 60\nwalk 3 0 0 60\n";

// At the first calibration, the scene's rotation before the walk has no effect.
TEST_F(CalibrationTest, FindsPositionAndHeadingByWalk) {
  Antenna->UpdateAntennaConfiguration(AntennaPlacement::Shoulder, {0.2f, 0.4f, -0.1f});
  // Noise of the receiver in metres, and delay of its fixes in seconds.
  const std::vector<std::pair<double, double>> cases{{0.02, 0.2}, {0.06, 0.2}, {0.06, 0.8}};
  for (const auto& [receiverNoise, fixDelay] : cases) {
    SCOPED_TRACE(Format("{0} m, {1} s", receiverNoise, fixDelay));
    // A result left from the previous case would end RunUntil at once.
    Result.reset();
    // From second 3 to 33 the user covers 25.98 m east and 15 m north, which is 30 m at 1 m/s on
    // heading 60 (30 * sin 60° = 25.98, 30 * cos 60° = 15).
    BeginWalk(
        Format("{0}walk 33 25.98 15 60\ngnss \"Rover\" {1} {2} 10\n", SITE_AND_START_LINES, receiverNoise, fixDelay));
    Scene->RotateSceneRootAround(Vector3(0), UP, 90);
    OpenCalibration(GnssMode::ExternalOnly, DirectionCalibration::Walk);
    ASSERT_TRUE(Rig.RunUntil([this] { return Result.has_value(); }, 35));
    const TruePose truePose = Walk->CurrentPose();  // the user has walked on since the result was computed
    // The camera's movement since the result is turned into the camera's own axes, then by the
    // true rotation into the site's axes, and subtracted from the present true position. This
    // gives the true position at the moment of the result.
    const Vector3 truePosition =
        truePose.Position - truePose.Rotation() * (glm::inverse(CameraObject->Rotation()) *
                                                   (CameraObject->Position() - Result->UserPosition));
    // Degrees become metres east and north of the site's origin, so that they can be compared with
    // the simulated walk.
    const auto resultPosition =
        GpsUtils::GeodeticToEnu(Result->GnssData.Location.Latitude, Result->GnssData.Location.Longitude, 0,
                                Walk->SiteOrigin().Latitude, Walk->SiteOrigin().Longitude, 0);
    // Compares the antenna's position, because the simulated walk is the antenna's path.
    const Vector2d antennaPosition = Antenna->ApplyOffsetToTheDevice({resultPosition.East, resultPosition.North}, 60);
    // The true pose has north on its z axis, so z is compared with y. The tolerance follows the
    // noise: 0.04 m for 0.02 and 0.12 m for 0.06.
    EXPECT_NEAR(antennaPosition.x, double(truePosition.x), 2 * receiverNoise);
    EXPECT_NEAR(antennaPosition.y, double(truePosition.z), 2 * receiverNoise);
    // The remainder folds the difference into -180 to 180 degrees, so an azimuth of -299 counts as
    // 1 degree off, not as 359.
    EXPECT_NEAR(std::remainder(Result->GnssData.Azimuth - 60, 360), 0, 2);
    EXPECT_EQ(Toasts->Texts.back(), "The direction was found.");
    DestroyNow(Screen);
  }
}

// The user answers a phone call during the walk, and turns round. Tracking has a new origin then, and the older samples
// are useless.
TEST_F(CalibrationTest, RestartsWalkAfterOriginChange) {
  // A small and a large turn, because the new origin is set while the user faces away from the
  // path.
  for (const float turnDegrees : {5.0f, 25.0f}) {
    SCOPED_TRACE(turnDegrees);
    Result.reset();
    const std::string walkLines = Format("walk 5.5 1.73 1 {0}\nwalk 7 1.73 1 {0}\n", 60 + turnDegrees);
    // The user walks 2 m until second 5, stands turned from 5.5 to 7, faces 60 again at 7.5 and
    // then walks 30 m in 30 s.
    BeginWalk(std::string(SITE_AND_START_LINES) + "walk 5 1.73 1 60\n" + walkLines +
              "walk 7.5 1.73 1 60\nwalk 37.5 27.71 16 60\ngnss \"Rover\" 0.06 0.2 10\n");
    OpenCalibration(GnssMode::ExternalOnly, DirectionCalibration::Walk);
    SimulatedAr& tracking = *CameraObject->Get<Tracking>()->Ar;
    Wait(5);
    // The interruption must come before a result exists, or the test would pass without a restart.
    ASSERT_FALSE(Result);
    tracking.SetTrackingLoss(ArNotTrackingReason::ExcessiveMotion);
    Wait(1);
    tracking.ChangeOrigin();
    CurrentPhone().Ar->OriginChanged.Invoke();
    ASSERT_TRUE(Rig.RunUntil([this] { return Result.has_value(); }, 35));
    // The user's heading in the scene minus the true azimuth is the scene's own heading. It is
    // checked instead of the azimuth alone, because the new origin changes how the scene lies
    // relative to north.
    const float sceneHeading =
        HeadingOf(FromEuler(Result->UserRotation)) - static_cast<float>(Result->GnssData.Azimuth);
    EXPECT_NEAR(std::remainder(sceneHeading - ExpectedSceneHeading(), 360.0f), 0, 2);
    DestroyNow(Screen);
  }
}

// Tracking corrects its map during the walk, so the camera's position jumps. The heading must still be right.
TEST_F(CalibrationTest, TrackingJumpDoesNotChangeHeading) {
  BeginWalk(std::string(SITE_AND_START_LINES) + "walk 33 25.98 15 60\ngnss \"Rover\" 0.06 0.2 10\n");
  OpenCalibration(GnssMode::ExternalOnly, DirectionCalibration::Walk);
  Wait(5);
  ASSERT_FALSE(Result);
  // The jump is horizontal and about 0.4 m long (the root of 0.2² + 0.35²), and comes while
  // samples are still being collected.
  CameraObject->Get<Tracking>()->Ar->JumpPositionBy({0.2f, 0, -0.35f});
  ASSERT_TRUE(Rig.RunUntil([this] { return Result.has_value(); }, 35));
  EXPECT_NEAR(std::remainder(Result->GnssData.Azimuth - 60, 360), 0, 2);
}

// A zigzag path, which no straight line fits.
std::string ZigzagWalk() {
  std::string scenario = SITE_AND_START_LINES;
  for (int i = 1; i <= 30; ++i) {
    // Every 2 s brings a corner 1.6 m further along heading 60, in turn 1 m to the left and 1 m to
    // the right of it.
    const double metresAhead = 1.6 * i, metresAside = i % 2 == 0 ? 1 : -1;
    // Turns ahead and aside into east and north with sin 60° = 0.866 and cos 60° = 0.5. For i = 1,
    // 1.6 ahead and -1 aside give "walk 5 0.89 1.67 60".
    scenario += Format("walk {0} {1:F2} {2:F2} 60\n", 3 + 2 * i, metresAhead * 0.866 + metresAside * 0.5,
                       metresAhead * 0.5 - metresAside * 0.866);
  }
  return scenario + "gnss \"Rover\" 0.5 0.2 10\n";
}

// A walk without a usable direction must end in an offer to retry, not in a result. The test then
// follows both ways on: a retry brings the path back, and a change to the other method removes it.
TEST_F(CalibrationTest, OffersRetryAfterZigzagWalk) {
  BeginWalk(ZigzagWalk());
  OpenCalibration(GnssMode::ExternalOnly, DirectionCalibration::Walk);
  SceneObject& retryButton = Part("Walk/Screen/Portrait/TryAgain");
  ASSERT_TRUE(Rig.RunUntil([&] { return retryButton.IsActive(); }, 60));
  EXPECT_FALSE(Result);
  SceneObject& warningPanel = Part("Walk/Screen/Portrait/Warning");
  EXPECT_TRUE(warningPanel.IsActive());
  EXPECT_FALSE(FindObject("WalkingPath"));
  Wait(9);
  EXPECT_FALSE(warningPanel.IsActive());  // the warning is hidden after some seconds, and not shown again
  retryButton.Get<Button>()->Click();
  Wait(0.5);
  EXPECT_FALSE(retryButton.IsActive());
  EXPECT_TRUE(FindObject("WalkingPath"));

  Click("Controls/Screen/Toolbars/Portrait/DirectionBreadcrumb/PlomCalibrationButtonController/Small");
  ASSERT_TRUE(WaitForStep(CalibrationStep::PlomDirectionCalibration));
  Wait(1);
  EXPECT_FALSE(
      Part("Controls/Screen/Toolbars/Portrait/DirectionBreadcrumb/PlomCalibrationButtonController/Small").IsActive());
  EXPECT_FALSE(FindObject("WalkingPath"));
}

TEST_F(CalibrationTest, WalkWaitsForReceiver) {
  BeginWalk(SITE_AND_START_LINES);
  Gnss->Status = GnssStatus::Disconnected;
  OpenCalibration(GnssMode::ExternalOnly, DirectionCalibration::Walk);
  ASSERT_TRUE(WaitForStep(CalibrationStep::WalkDirectionCalibration));
  // These 20 s stay below the 30 s after which the notice about a missing receiver replaces this
  // one.
  Wait(20);
  EXPECT_EQ(PermanentNotice(), "Please wait for the receiver.");
  EXPECT_FALSE(FindObject("WalkingPath"));
  // The path needs a connection and a fix, so both are set before the next frames run.
  Gnss->Status = GnssStatus::ConnectedExternal;
  Gnss->Fix = Receiver::FixAt(Site, CurrentClock().UtcNow());
  Wait(0.5);
  EXPECT_TRUE(FindObject("WalkingPath"));
  EXPECT_EQ(PermanentNotice(), "");
}

// The receiver's battery is empty. After 30 seconds, a notice must tell the user to check the receiver.
TEST_F(CalibrationTest, ShowsNoticeIfReceiverIsOff) {
  constexpr const char* RECEIVER_OFF_NOTICE =
      "No position from the receiver. Check that it is on, or choose “This phone” in the options.";
  BeginWalk(SITE_AND_START_LINES);
  for (const auto calibrationMethod : {DirectionCalibration::Walk, DirectionCalibration::Plom}) {
    SCOPED_TRACE(ToText(calibrationMethod));
    // The walk step shows its own notice while it waits, but the other method shows none. This is
    // also the text to which the notice must return.
    const char* usualNotice = calibrationMethod == DirectionCalibration::Walk ? "Please wait for the receiver." : "";
    Gnss->Status = GnssStatus::Disconnected;
    OpenCalibration(GnssMode::ExternalOnly, calibrationMethod);
    // 25 s is just under the limit of 30 s.
    Wait(25);
    EXPECT_EQ(PermanentNotice(), usualNotice);
    Rig.TheEngine().NotifyPause(true);
    Rig.AdvanceWithoutFrames(3600);
    Rig.TheEngine().NotifyPause(false);
    Wait(25);  // the 30 s start again in the foreground, because the phone may have to reconnect
    EXPECT_EQ(PermanentNotice(), usualNotice);
    // 25 + 6 = 31 s in the foreground, just over the limit. Had the 25 s before the pause counted
    // too, the check above would already have failed.
    Wait(6);
    EXPECT_EQ(PermanentNotice(), RECEIVER_OFF_NOTICE);
    // A connection alone is enough to withdraw the notice about the missing receiver.
    Gnss->Status = GnssStatus::ConnectedExternal;  // connected, but without a fix
    Wait(0.5);
    EXPECT_EQ(PermanentNotice(), usualNotice);
    Gnss->Status = GnssStatus::Disconnected;
    // The 30 s must start afresh at each loss of the connection.
    Wait(31);
    EXPECT_EQ(PermanentNotice(), RECEIVER_OFF_NOTICE);
    Destroy(Screen);
    Rig.RunFrames(1);
    EXPECT_EQ(PermanentNotice(), "");
  }
}

TEST_F(CalibrationTest, LeavingWalkStepHidesReceiverNotice) {
  BeginWalk(SITE_AND_START_LINES);
  Gnss->Status = GnssStatus::Disconnected;
  // The step can be left by closing the whole screen or by changing to the other method, and each
  // way must remove the notice.
  for (const bool isScreenClosed : {true, false}) {
    OpenCalibration(GnssMode::ExternalOnly, DirectionCalibration::Walk);
    ASSERT_TRUE(WaitForStep(CalibrationStep::WalkDirectionCalibration));
    Wait(1);
    EXPECT_EQ(Toasts->PermanentTexts.size(), 1u);
    if (!isScreenClosed) Manager->GoToPlomDirectionCalibration(), Wait(1);
    if (isScreenClosed) Destroy(Screen), Rig.RunFrames(1);
    EXPECT_TRUE(Toasts->PermanentTexts.empty());
  }
}

// The arrow points down at rotation 0.
TEST_F(CalibrationTest, ArrowShowsUserWhereToWalk) {
  BeginWalk(SITE_AND_START_LINES);
  Gnss->Fix = Receiver::FixAt(Site, CurrentClock().UtcNow());
  // Tracking would otherwise move the camera and overwrite the rotations set below.
  CameraObject->Get<Tracking>()->SetEnabled(false);
  OpenCalibration(GnssMode::ExternalOnly, DirectionCalibration::Walk);
  ASSERT_TRUE(WaitForStep(CalibrationStep::WalkDirectionCalibration));
  // The path starts in the direction in which the camera looks when the step opens, so this
  // heading is the reference for the turns.
  const float headingOfPath = CameraObject->Euler().y;
  const SceneObject& arrow = Part("Walk/Screen/Arrow");
  struct Case {
    float TurnDegrees;  // of the user, clockwise from the path
    float MinRotation, MaxRotation;
  };
  // A user turned 60 degrees clockwise has the path on the left, and the arrow must lie within 30
  // degrees of 270. For a turn of -60 it must lie near 90. Turns of 150 and -150 expect the same
  // ranges, so the arrow shows the side to turn to and not the exact angle.
  for (const Case& test : std::vector<Case>{{60, 240, 300}, {-60, 60, 120}, {150, 240, 300}, {-150, 60, 120}}) {
    CameraObject->SetEuler({0, headingOfPath + test.TurnDegrees, 0});
    Wait(0.2);
    EXPECT_GT(arrow.LocalEuler().z, test.MinRotation) << test.TurnDegrees;
    EXPECT_LT(arrow.LocalEuler().z, test.MaxRotation) << test.TurnDegrees;
  }
}

// Also checks the state's telemetry, and that Stop() resets the state.
TEST_F(CalibrationTest, LogsWalkStateEveryThreeSeconds) {
  BeginWalk(std::string(SITE_AND_START_LINES) + "walk 23 17.32 10 60\ngnss \"Rover\" 0.02 0 10\n");
  WalkDirectionDetector walkDetector(&*Gnss, &*CameraObject, &*RoutineHost);
  int detectionCount = 0;
  const auto subscription = walkDetector.OnDetected.Subscribe([&](double, const GnssData&) { ++detectionCount; });
  walkDetector.Start();
  Wait(15);
  // The user stands for the first 3 s, so the detector must report several times a second during
  // the walk.
  EXPECT_GT(detectionCount, 60);
  // One line in 3 s makes about 5 in 15 s. The limit of 7 leaves some room, but fails if each of
  // the more than 60 results is logged.
  EXPECT_LE(Rig.LogCount("Walk direction detector state: "), 7);
  EXPECT_NEAR(walkDetector.State().Azimuth, 60, 1);
  EXPECT_LT(walkDetector.GetBearingAccuracy(), 1);

  const auto report = TelemetryOf(walkDetector.State());
  EXPECT_EQ(report.size(), 41u);
  EXPECT_EQ(report.front().first, "IsValid");
  EXPECT_EQ(report[1].first, "GnssDeviceId");
  EXPECT_EQ(report.back().first, "EndDetection");
  EXPECT_LE(JsonDocument(*FindByKey(report, "CameraPositions")).Root().Count(), 41u);
  EXPECT_EQ(JsonDocument(ToText(walkDetector.State())).Root().RequiredMember("type").AsText(), "State");
  walkDetector.Stop();
  EXPECT_EQ(walkDetector.State().InvalidReason, "Initial state");
  EXPECT_EQ(*FindByKey(TelemetryOf(walkDetector.State()), "OriginGeoPosition"), "null");
}

// For exact fixes, DirectionCorrector is better than WalkDirectionDetector, whose results must then be ignored.
TEST_F(CalibrationTest, IgnoresWalkDetectorForExactFixes) {
  // Does nothing by itself, so the test alone decides when OnDetected fires and with which fix.
  struct FakeWalkDetector : IWalkDirectionDetector {
    void Start() override {}
    void Stop() override {}
    double GetBearingAccuracy() const override { return 0; }
    void SetBearingErrorLimitDegrees(double) override {}
    std::string GetStateForDebug() const override { return {}; }
    JsonMap<std::string> GetShortStateInfo() const override { return {}; }
  };
  const auto walkDetector = std::make_shared<FakeWalkDetector>();
  AzimuthDetector azimuthDetector(std::make_shared<DirectionCorrector>(&*Time, PoseHistory, &*Scene, Antenna),
                                  walkDetector, *RoutineHost, *Gnss, std::make_shared<DebugState>());
  std::vector<double> reportedAzimuths;
  const auto subscription = azimuthDetector.OnDetected.Subscribe(
      [&](double azimuth, const GnssData&) { reportedAzimuths.push_back(azimuth); });
  // The azimuths 1, 2 and 3 merely mark the calls. The first comes with an exact fix and the third
  // with empty data, so just the second may pass.
  walkDetector->OnDetected.Invoke(1, Receiver::FixAt(Site, CurrentClock().UtcNow(), 0.02));
  walkDetector->OnDetected.Invoke(2, Receiver::FixAt(Site, CurrentClock().UtcNow(), 0.5));
  walkDetector->OnDetected.Invoke(3, GnssData{});
  EXPECT_EQ(reportedAzimuths, std::vector<double>{2});
}

TEST(WalkDirectionState, ComputesRateOfNewPositions) {
  struct Case {
    std::vector<double> PositionTimes;
    double Hertz, WithoutRounding;
    int SampleCount;
  };
  const UtcTime startTime = *ParseIsoTime("2024-05-01T10:00:00Z");
  // The rate is the number of positions divided by the time between first and last: 2 / 1 s = 2, 2
  // / 4 s = 0.5, 10 / 4.5 s = 2.22. Hertz is raised to at least 1, which is also the value without
  // positions. The sample count covers 10 s at that rate, for example 22 for 2.22.
  for (const Case& test : std::vector<Case>{{{}, 1, 1, 10},
                                            {{0, 1}, 2, 2, 20},
                                            {{0, 4}, 1, 0.5, 10},
                                            {{0, .5, 1, 1.5, 2, 2.5, 3, 3.5, 4, 4.5}, 2.2222223, 2.2222223, 22}}) {
    WalkDirectionState state;
    // The rate is also calculated before each addition, so with none and with a single position,
    // where the time span is zero. These earlier calls must not distort the final values.
    for (const double seconds : test.PositionTimes) {
      state.CalculateHertz();
      state.MaxHertz = 45;
      state.AddTimeDetectedPosition(AddSeconds(startTime, seconds));
    }
    state.CalculateHertz();
    EXPECT_NEAR(state.Hertz, test.Hertz, 1e-6);
    EXPECT_NEAR(state.HertzWithoutRounding, test.WithoutRounding, 1e-6);
    EXPECT_EQ(state.GetCountElementsForProcessing(1000), test.SampleCount);
  }
}

TEST_F(CalibrationTest, AccuracyPanelShowsValueAndBadge) {
  OpenCalibration();
  auto& panel = *Part("Walk/Screen/Accuracy").Get<AccuracyPanelController>();
  // Sums up the panel in one string: the value, the names of the visible badges and the colour.
  // The same panel serves all calls, so each value must also undo what the previous one showed.
  const auto describePanelFor = [&](float value) {
    panel.SetAccuracy(value);
    std::string text = panel.Value->Text();
    for (const auto& badge : {panel.GoodAccuracyBadge, panel.AcceptableAccuracyBadge, panel.PoorAccuracyBadge})
      if (badge->IsActiveSelf()) text += " " + badge->Name();
    // Seven characters keep "#" and the six digits of the colour.
    return text + " " + ToText(panel.Value->Tint()).substr(0, 7);
  };
  // A good value shows two badges, because it is acceptable as well.
  EXPECT_EQ(describePanelFor(1), "1º Good Acceptable #00FF00");
  EXPECT_EQ(describePanelFor(2), "2º Acceptable #FFEB04");
  // Badge and colour have different limits: 2.5 is already poor, but keeps the colour of 2.
  EXPECT_EQ(describePanelFor(2.5f), "2.5º Poor #FFEB04");
  EXPECT_EQ(describePanelFor(5), "5º Poor #FF0000");
  // Zero stands for no value: the text of the previous call and all badges must disappear.
  EXPECT_EQ(describePanelFor(0), " #00FF00");
}

}  // namespace
}  // namespace plom

/*
 * Checks that a heading can be derived from a walked path. The line fit is tested first with bare
 * points. The other tests simulate a walk from a scenario text, pass the receiver's fixes to a
 * corrector through Update and then Correct, and compare the remaining heading error with the
 * expected one. The corrector turns the shared scene, so the tests read the result from the rig
 * and not from a return value.
 */
#include "DirectionCorrector.h"
#include "DirectionDetectorMath.h"
#include "WalkRig.h"

namespace plom {
namespace {

using Points = std::vector<Vector2d>;

TEST(DirectionDetectorMath, FitsLineToPath) {
  // Points are east and north, and bearings run clockwise from north. The zigzag has a slope of
  // 0.2, so its bearing is atan2(1, 0.2) = 78.69. Its error equals the RMS distance divided by the
  // distance from first to last point: 0.4385 / sqrt(10) = 0.1387.
  struct Case {
    Points Path;
    double Bearing, DistanceRms, Error;
  };
  for (const auto& [path, expectedBearing, expectedRms, expectedError] : std::vector<Case>{
           {{{0, 0}, {0, 1}}, 0, 0, 0},
           {{{0, 0}, {1, 0}, {2, 0}}, 90, 0, 0},
           {{{0, 0}, {0, -1}, {0, -2}}, -180, 0, 0},
           {{{0, 0}, {-1, 0}}, -90, 0, 0},
           {{{0, 0}, {1, 1}, {2, 0}, {3, 1}}, 78.690067525979785, 0.43852900965351466, 0.13867504905630729}}) {
    const auto result = DirectionDetectorMath::GetEstimatedDirection(path);
    EXPECT_NEAR(result.Value, expectedBearing, 1e-9);
    EXPECT_NEAR(result.DistanceRms, expectedRms, 1e-9);
    EXPECT_NEAR(result.Error, expectedError, 1e-9);
  }
  const auto [lineStart, lineEnd] =
      DirectionDetectorMath::GetEstimatedDirection({{0, 0}, {1, 1}, {2, 0}, {3, 1}}).DirectionSegment;
  // The segment lies on the fitted line north = 0.2 + 0.2 * east, not on the path's own end
  // points.
  EXPECT_TRUE(lineStart.Equals({0, 0.2}) && lineEnd.Equals({3, 0.8}));
  EXPECT_THROW(DirectionDetectorMath::GetEstimatedDirection({{1, 1}}), std::out_of_range);
}

class DirectionCorrectorTest : public WalkTest {
 protected:
  // Rotates the scene by headingError. Then the user walks, and the corrector is called with each fix.
  void WalkAlong(std::string_view scenario, float headingError, double seconds,
                 DirectionCorrectionSeverity severity = DirectionCorrectionSeverity::Strict) {
    BeginWalk(scenario);
    Scene->RotateSceneRootAround(CameraObject->Position(), UP, headingError);
    DirectionCorrector corrector(&*Time, PoseHistory, &*Scene, Antenna);
    const auto subscription = corrector.DirectionCorrected.Subscribe([&](double bearing, const GnssData&) {
      ++CorrectionCount;
      // Bearings that differ by a full turn are equal, so the remainder maps 359.9999 to -0.0001.
      EXPECT_NEAR(std::remainder(bearing - Location->GetUserRotation(), 360), 0, 1e-3);
    });
    for (double lastLatitude = 0; seconds > 0; seconds -= Rig.FRAME_SECONDS) {
      Rig.RunFrames();
      const GnssData fix = Gnss->ReadGnss();
      // A fix whose latitude has not changed counts as already handled. The exchange stores the
      // new latitude in the same step.
      if (!fix.IsValid() || fix.Latitude == std::exchange(lastLatitude, fix.Latitude)) continue;
      corrector.Update(fix);
      corrector.Correct(fix, 1, 3, true, DirectionCorrectionMode::Move, severity);
    }
  }
  // Adds up over all WalkAlong calls of one test.
  int CorrectionCount = 0;
};

TEST_F(DirectionCorrectorTest, WalkCorrectsSceneHeading) {
  Antenna->UpdateAntennaConfiguration(AntennaPlacement::Shoulder, {0.2f, 0.4f, -0.1f});
  // 17.32 m east and 10 m north give a bearing of 60, which matches the viewing direction at the
  // end of the line.
  WalkAlong("site 69.65 18.96 40\nwalk 0 0 0 60\nwalk 20 17.32 10 60\ngnss \"Rover\" 0.02 0.3 10\n", 8, 14);
  EXPECT_GT(CorrectionCount, 2);
  EXPECT_NEAR(HeadingError(), 0, 1);
}

// A report is large, because it contains the paths. So there must not be one for each small correction.
TEST_F(DirectionCorrectorTest, LimitsNumberOfTelemetryReports) {
  const auto countReports = [this](float headingError) {
    WalkAlong("site 51.5 -0.12 40\nwalk 0 0 0 90\nwalk 28 36.4 0 90\ngnss \"Rover\" 0.01 0.2 10\n", headingError, 27);
    const int attemptCount = Rig.LogCount("Direction update is called"),
              reportCount = Rig.LogCount("walk_direction_update_state");
    // Without this, the second count would include the first walk's reports.
    Rig.ClearLog();
    // Shows that few reports do not merely result from few attempts.
    EXPECT_GT(attemptCount, 15);
    return reportCount;
  };
  EXPECT_EQ(countReports(0), 1);
  EXPECT_EQ(countReports(8), 2);
}

// The heading cannot be computed from these walks.
TEST_F(DirectionCorrectorTest, IgnoresUnreliableWalks) {
  const std::string siteAndStartLines = "site 51.5 -0.12 40\nwalk 0 0 0 90\n",
                    receiverLine = "gnss \"Rover\" 0.01 0.2 10\n";
  const std::vector<std::pair<const char*, std::string>> walks{
      {"standing", siteAndStartLines + receiverLine},
      {"turning round", siteAndStartLines + "walk 5 0 5 0\nwalk 7 0 4 270\nwalk 9 0 2 90\n" + receiverLine},
      {"looking to the side", siteAndStartLines + "walk 12 0 14 90\n" + receiverLine},
      {"an inaccurate receiver", siteAndStartLines + "walk 12 14 0 90\ngnss \"Rover\" 0.3 0.2 10\n"}};
  for (const auto& [caseName, scenario] : walks) {
    WalkAlong(scenario, 8, 9);
    EXPECT_EQ(CorrectionCount, 0) << caseName;
    // The full 8 degrees must remain, so a small turn without an event fails too.
    EXPECT_NEAR(HeadingError(), 8, 1e-3) << caseName;
  }
}

// The user moves the antenna while a menu pauses the corrections. Fixes from before the pause must then be ignored.
TEST_F(DirectionCorrectorTest, RestartsPathWhenAntennaIsMoved) {
  BeginWalk("site 51.5 -0.12 40\nwalk 0 0 0 90\nwalk 2 0 0 90\nwalk 10 10 0 90\ngnss \"Rover\" 0.01 0.2 10\n");
  DirectionCorrector corrector(&*Time, PoseHistory, &*Scene, Antenna);
  // Captured by reference, so the later change applies to the second call.
  double southOffsetDegrees = 0;
  const auto correctForSeconds = [&](double seconds) {
    for (; seconds > 0; seconds -= Rig.FRAME_SECONDS) {
      Rig.RunFrames();
      GnssData fix = Gnss->ReadGnss();
      if (!fix.IsValid()) continue;
      fix.Latitude -= southOffsetDegrees;
      corrector.Update(fix);
      corrector.Correct(fix, 0, 0, true, DirectionCorrectionMode::Always, DirectionCorrectionSeverity::Strict);
    }
  };
  correctForSeconds(1.5);
  // The user faces east, so 0.5 m to the right is 0.5 m to the south.
  Antenna->UpdateAntennaConfiguration(AntennaPlacement::Shoulder, {0.5f, 0, 0});
  southOffsetDegrees = 0.5 / 111200;  // 0.5 m: the fixes move with the antenna
  // The user starts walking during this pause. A path that joined old and new fixes would be
  // tilted by about atan(0.5 / 5) = 6 degrees, well above the tolerance of 1.
  Rig.Wait(4);
  correctForSeconds(1);
  EXPECT_NEAR(HeadingError(), 0, 1);
}

}  // namespace
}  // namespace plom

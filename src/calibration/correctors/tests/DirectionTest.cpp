#include "DirectionCorrector.h"
#include "DirectionDetectorMath.h"
#include "WalkRig.h"

namespace plom {
namespace {

using Points = std::vector<Vector2d>;

TEST(DirectionDetectorMath, FitsLineToPath) {
  struct Case {
    Points Track;
    double Bearing, DistanceRms, Error;
  };
  for (const auto& [track, bearing, rms, error] : std::vector<Case>{
           {{{0, 0}, {0, 1}}, 0, 0, 0},
           {{{0, 0}, {1, 0}, {2, 0}}, 90, 0, 0},
           {{{0, 0}, {0, -1}, {0, -2}}, -180, 0, 0},
           {{{0, 0}, {-1, 0}}, -90, 0, 0},
           {{{0, 0}, {1, 1}, {2, 0}, {3, 1}}, 78.690067525979785, 0.43852900965351466, 0.13867504905630729}}) {
    const auto result = DirectionDetectorMath::GetEstimatedDirection(track);
    EXPECT_NEAR(result.Value, bearing, 1e-9);
    EXPECT_NEAR(result.DistanceRms, rms, 1e-9);
    EXPECT_NEAR(result.Error, error, 1e-9);
  }
  const auto [start, end] =
      DirectionDetectorMath::GetEstimatedDirection({{0, 0}, {1, 1}, {2, 0}, {3, 1}}).DirectionSegment;
  EXPECT_TRUE(start.Equals({0, 0.2}) && end.Equals({3, 0.8}));
  EXPECT_THROW(DirectionDetectorMath::GetEstimatedDirection({{1, 1}}), std::out_of_range);
}

class DirectionCorrectorTest : public WalkTest {
 protected:
  // Rotates the scene by headingError. Then the user walks, and the corrector is called with each fix.
  void WalkAlong(std::string_view scenario, float headingError, double seconds,
                 DirectionCorrectionSeverity severity = DirectionCorrectionSeverity::Strict) {
    Begin(scenario);
    Scene->RotateSceneRootAround(CameraObject->Position(), UP, headingError);
    DirectionCorrector corrector(&*Time, Machine, &*Scene, Antenna);
    const auto listening = corrector.DirectionCorrected.Subscribe([&](double bearing, const GnssData&) {
      ++Corrections;
      EXPECT_NEAR(std::remainder(bearing - Location->GetUserRotation(), 360), 0, 1e-3);
    });
    for (double latitude = 0; seconds > 0; seconds -= Rig.FRAME_SECONDS) {
      Rig.RunFrames();
      const GnssData fix = Gnss->ReadGnss();
      if (!fix.IsValid() || fix.Latitude == std::exchange(latitude, fix.Latitude)) continue;
      corrector.Update(fix);
      corrector.Correct(fix, 1, 3, true, DirectionCorrectionMode::Move, severity);
    }
  }
  int Corrections = 0;
};

TEST_F(DirectionCorrectorTest, WalkCorrectsSceneHeading) {
  Antenna->UpdateAntennaConfiguration(AntennaPlacement::Shoulder, {0.2f, 0.4f, -0.1f});
  WalkAlong("site 69.65 18.96 40\nwalk 0 0 0 60\nwalk 20 17.32 10 60\ngnss \"Rover\" 0.02 0.3 10\n", 8, 14);
  EXPECT_GT(Corrections, 2);
  EXPECT_NEAR(HeadingError(), 0, 1);
}

// A report is large, because it contains the paths. So there must not be one for each small correction.
TEST_F(DirectionCorrectorTest, LimitsTelemetryReports) {
  const auto walk = [this](float headingError) {
    WalkAlong("site 51.5 -0.12 40\nwalk 0 0 0 90\nwalk 28 36.4 0 90\ngnss \"Rover\" 0.01 0.2 10\n", headingError, 27);
    const int attempts = Rig.LogCount("Direction update is called"),
              reports = Rig.LogCount("walk_direction_update_state");
    Rig.ClearLog();
    EXPECT_GT(attempts, 15);
    return reports;
  };
  EXPECT_EQ(walk(0), 1);
  EXPECT_EQ(walk(8), 2);
}

// From these walks, the heading cannot be computed.
TEST_F(DirectionCorrectorTest, IgnoresUnreliableWalks) {
  const std::string site = "site 51.5 -0.12 40\nwalk 0 0 0 90\n", receiver = "gnss \"Rover\" 0.01 0.2 10\n";
  const std::vector<std::pair<const char*, std::string>> walks{
      {"standing", site + receiver},
      {"turning round", site + "walk 5 0 5 0\nwalk 7 0 4 270\nwalk 9 0 2 90\n" + receiver},
      {"looking to the side", site + "walk 12 0 14 90\n" + receiver},
      {"an inaccurate receiver", site + "walk 12 14 0 90\ngnss \"Rover\" 0.3 0.2 10\n"}};
  for (const auto& [what, scenario] : walks) {
    WalkAlong(scenario, 8, 9);
    EXPECT_EQ(Corrections, 0) << what;
    EXPECT_NEAR(HeadingError(), 8, 1e-3) << what;
  }
}

// The antenna is moved while a menu pauses the corrections. Fixes from before this must not be used any more.
TEST_F(DirectionCorrectorTest, RestartsPathWhenAntennaIsMoved) {
  Begin("site 51.5 -0.12 40\nwalk 0 0 0 90\nwalk 2 0 0 90\nwalk 10 10 0 90\ngnss \"Rover\" 0.01 0.2 10\n");
  DirectionCorrector corrector(&*Time, Machine, &*Scene, Antenna);
  double degreesSouth = 0;
  const auto correct = [&](double seconds) {
    for (; seconds > 0; seconds -= Rig.FRAME_SECONDS) {
      Rig.RunFrames();
      GnssData fix = Gnss->ReadGnss();
      if (!fix.IsValid()) continue;
      fix.Latitude -= degreesSouth;
      corrector.Update(fix);
      corrector.Correct(fix, 0, 0, true, DirectionCorrectionMode::Always, DirectionCorrectionSeverity::Strict);
    }
  };
  correct(1.5);
  Antenna->UpdateAntennaConfiguration(AntennaPlacement::Shoulder, {0.5f, 0, 0});
  degreesSouth = 0.5 / 111200;  // 0.5 m
  Rig.Wait(4);
  correct(1);
  EXPECT_NEAR(HeadingError(), 0, 1);
}

}  // namespace
}  // namespace plom

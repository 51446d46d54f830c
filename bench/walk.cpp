// Measures how exactly the scene stays in place while tracking drifts: the errors at 5 m from the user for each 100 m
// of a walk, with and without corrections. The receiver sends no data during two periods of the walk. Errors and
// movements are in centimetres, rotations in degrees. Run it with --benchmark_counters_tabular=true.
#include <benchmark/benchmark.h>

#include "GpsUtils.h"
#include "LocationCorrections.h"
#include "RunningApplication.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "SceneManager.h"
#include "Truth.h"
#include "UserLocationManager.h"

namespace plom {
namespace {

// The scenario and the warm-up loop in SceneError share this value, so the user starts to walk
// when the measurement starts.
constexpr double WALK_START_SECONDS = 30;     // the scene is complete by then
constexpr double WALK_SPEED = 1.3;            // metres a second
constexpr double MAX_RECOVERED_ERROR = 0.15;  // metres; after a GNSS gap, a smaller error ends the recovery
// These are scenario times, not times since the start of the walk. The first gap begins about 3 s
// after the turn into the second segment, which starts at about 147 s.
constexpr std::array GNSS_GAPS{std::pair(150, 180), std::pair(270, 310)};  // seconds: start and end

// Returns the scenario's lines for a walk of 500 m along streets, across the edges of several terrain tiles.
std::string WalkScenarioLines() {
  struct WalkSegment {
    double East, North;
  };
  // From 0 s the user stands at the origin with heading 90, until the first segment adds its
  // lines.
  std::string scenarioLines = "walk 0 0 0 90 15\n";
  double elapsedSeconds = WALK_START_SECONDS, east = 0, north = 0;
  for (const auto& [segmentEast, segmentNorth] :
       {WalkSegment{150, 0}, WalkSegment{0, 60}, WalkSegment{150, 0}, WalkSegment{0, -60}, WalkSegment{80, 0}}) {
    // East comes first in atan2, so the angle runs clockwise from north: (150, 0) gives 90, (0,
    // 60) gives 0 and (0, -60) gives 180.
    const double heading = GpsUtils::ConvertToDegrees(std::atan2(segmentEast, segmentNorth));
    // Repeats the current position one second later with the new heading, which leaves a second
    // for the turn. The five segments add 5 s in total, which the end time in SceneError includes.
    scenarioLines += Format("walk {0} {1} {2} {3} 15\n", elapsedSeconds += 1, east, north, heading);
    east += segmentEast, north += segmentNorth;
    // The arrival time follows from length and speed: 150 m take 115.4 s, so the first segment
    // lasts from 31 s to 146.4 s.
    scenarioLines += Format("walk {0} {1} {2} {3} 15\n",
                            elapsedSeconds += std::hypot(segmentEast, segmentNorth) / WALK_SPEED, east, north, heading);
  }
  return scenarioLines;
}

std::string OptionsJson() {
  ApplicationOptionsDto applicationOptions;
  applicationOptions.GnssMode = GnssMode::ExternalOnly;
  applicationOptions.StartState = StartState::Calibration;
  // emplace creates the optional value first, so the offset is present and zero instead of absent.
  applicationOptions.AntennaPositionOffset.emplace().Offset = Vector3(0);
  applicationOptions.IsAutoVerticalDriftAdjustmentEnabled = applicationOptions.IsGnssElevationEnabled =
      applicationOptions.IsLandscapeEnabled = true;
  return ToJson(applicationOptions);
}

// The application on a phone whose tracking drifts, while the user walks or stands still.
struct DriftTest {
  DriftTest(double latitude, bool isWalking)
      : Application(WriteScenarioAndSite(latitude, isWalking), Folder / "walk.scenario", OptionsJson()) {}

  // Writes both files and returns the path of the site file, which the constructor passes on as
  // the application's first argument. Both files therefore exist before the application is
  // constructed.
  std::filesystem::path WriteScenarioAndSite(double latitude, bool isWalking) const {
    std::string scenarioText = Format("site {0} 18.96 46\nslope 0.006 -0.004\n", latitude) +
                               "ar-drift 0.005 0.05 0.003\n" +
                               "location 3 0.4 1\ncompass 0.3 0\ngnss \"Rover 7\" 0.02 0.15 10\n" +
                               (isWalking ? WalkScenarioLines() : "walk 0 0 0 90 15\n");
    // Adds one line for each gap, such as "silence gnss 150 180". The measuring loop excludes the
    // same gaps, so both must use GNSS_GAPS.
    if (isWalking)
      for (const auto& [gapStart, gapEnd] : GNSS_GAPS)
        scenarioText += Format("silence gnss {0} {1}\n", gapStart, gapEnd);
    Folder.Write("walk.scenario", scenarioText);
    return Folder.Write(
        "walk.site",
        "street walk.scenario\nundulation 46\ncompany acme \"Acme\"\nlayer gas \"Gas\" FDD835 absolute\n"
        "team acme north \"North\" gas\nidentity demo acme/north\n"
        "object gas \"Valve\" 90 5 0 Cylinder 0.3 0.3 1 -20 3\n");
  }

  struct SceneErrors {
    double HorizontalError, GroundHeightError, EllipsoidalHeightError;  // metres
  };
  // Returns the mean errors of four points on the ground, each 5 m from the user.
  SceneErrors MeasureSceneErrors() const {
    // The errors compare what the scene shows with what the simulated walk knows to be true. The
    // singletons must exist, so this needs the running application.
    const SceneManager& scene = SingletonOf<SceneManager>();
    const GeoCoordinate sceneOrigin = SingletonOf<UserLocationManager>().GetOriginLocation();
    const SimulatedWalk& walk = *Application.Phone->Walk;
    const TruePose truePose = walk.CurrentPose();
    const TrueSceneTransform trueTransform(walk);
    SceneErrors meanErrors{};
    // Each point adds a quarter of its error, so the sums are means: 2, 2, 4 and 4 cm give 3 cm.
    // The divisor 4 must match the number of points.
    for (const Vector3& offsetFromUser : {Vector3(5, 0, 0), Vector3(-5, 0, 0), Vector3(0, 0, 5), Vector3(0, 0, -5)}) {
      // The user's own height is dropped here, and the height for the true position is added
      // separately below.
      const Vector3 sitePosition = Vector3(truePose.Position.x, 0, truePose.Position.z) + offsetFromUser;
      const Vector3 truePosition = trueTransform.WorldPositionOf(walk.WithHeightAboveOrigin(sitePosition));
      const GeoCoordinate trueCoordinate = walk.ToGeo(sitePosition);
      // Both heights are 0 because just the east and north parts are used; heights are compared
      // separately.
      const Enu offsetFromOrigin = GpsUtils::GeodeticToEnu(trueCoordinate.Latitude, trueCoordinate.Longitude, 0,
                                                           sceneOrigin.Latitude, sceneOrigin.Longitude, 0);
      // East is x and north is z in the scene. ToWorld applies the scene's current position and
      // rotation, so wrong placement of the root shows up as a horizontal error.
      const Vector3 shownPosition =
          scene.GetSceneRootContainer().ToWorld(Vector3(offsetFromOrigin.East, 0, offsetFromOrigin.North));
      meanErrors.HorizontalError += std::hypot(shownPosition.x - truePosition.x, shownPosition.z - truePosition.z) / 4;
      // Looks up the surface at the true position, not at the shown one, so this is the height
      // error a user sees at that place.
      meanErrors.GroundHeightError +=
          std::abs(scene.GetLandscape().GetSurfacePoint(truePosition).y - truePosition.y) / 4;
      // Tests the conversion from a world position back to an altitude, which the ground error
      // does not cover.
      meanErrors.EllipsoidalHeightError +=
          std::abs(scene.GetEllipsoidalHeightOfThePoint(truePosition, 0) - trueCoordinate.Altitude) / 4;
    }
    return meanErrors;
  }

  // Folder must be declared before Application: members are initialised in this order, and the
  // initialiser of Application writes files into Folder. Destruction runs in reverse, so the
  // application ends before its folder does.
  const TemporaryFolder Folder;
  RunningApplication Application;
};

// Returns the processor time of this thread, which does not depend on other programs.
double ReadThreadCpuSeconds() {
  timespec time{};
  // Work on other threads is not counted. The value is useful as a difference between two calls.
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
}

// Takes a copy because nth_element reorders the values. For an even count it returns the upper of
// the two middle values: 1, 2, 3, 4 gives 3. An empty list gives 0.
double Median(std::vector<double> values) {
  if (values.empty()) return 0;
  const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
  std::nth_element(values.begin(), middle, values.end());
  return *middle;
}

// The errors and movements of the scene, except while the receiver sends no data and in the 10 s after this.
struct SceneMeasurements {
  // The three lists get one entry for each counted frame, in metres.
  std::vector<double> HorizontalErrors, GroundHeightErrors, EllipsoidalHeightErrors;
  // The largest change within a single counted frame, in metres and degrees, so slow shifts over
  // many frames stay small here.
  double LargestSceneMovement = 0, LargestSceneRotation = 0;
  double LongestRecoverySeconds = 0;  // from the end of a GNSS gap until the scene is exact again; at most 10
};

// Runs frames until the scenario time reaches endSeconds. onFrame receives the horizontal error in
// metres and the processor time of every frame, including those that the returned measurements
// leave out.
SceneMeasurements MeasureAllFrames(DriftTest& driftTest, bool isWalking, double endSeconds,
                                   const std::function<void(double, double)>& onFrame) {
  constexpr double MAX_RECOVERY_SECONDS = 10;
  const SceneManager& scene = SingletonOf<SceneManager>();
  const SceneObject& sceneRoot = scene.GetSceneRootContainer();
  const SimulatedWalk& simulatedWalk = *driftTest.Application.Phone->Walk;
  SceneMeasurements measurements;
  while (simulatedWalk.ElapsedSeconds() < endSeconds) {
    // Fixes a point 5 m from the camera in scene coordinates. Converting the same coordinates back
    // after the frame shows how far the scene root moved it, independent of the user's own
    // movement.
    const Vector3 positionInScene = sceneRoot.ToLocal(MainCamera().Position() + FORWARD * 5.0f),
                  worldPositionBeforeFrame = sceneRoot.ToWorld(positionInScene);
    const float rotationBeforeFrame = scene.GetSceneRootRotation();
    // The clock is read directly around RunFrames, so the cost of measuring the errors is not
    // included.
    const double cpuSecondsAtStart = ReadThreadCpuSeconds();
    driftTest.Application.Rig.RunFrames();
    const double frameCpuSeconds = ReadThreadCpuSeconds() - cpuSecondsAtStart;
    const DriftTest::SceneErrors sceneErrors = driftTest.MeasureSceneErrors();
    onFrame(sceneErrors.HorizontalError, frameCpuSeconds);

    const double elapsedSeconds = simulatedWalk.ElapsedSeconds();
    // The predicate also records the recovery time. With their recovery periods the gaps cover 150
    // to 190 s and 270 to 320 s, so they do not overlap and stopping at the first match loses
    // nothing.
    const bool isGapOrRecovery = isWalking && std::ranges::any_of(GNSS_GAPS, [&](const auto& gap) {
                                   const auto& [gapStart, gapEnd] = gap;
                                   // An error of 0.2 m at 183 s records 3 s for the gap that ended
                                   // at 180 s. The maximum keeps the last such frame, so a brief
                                   // dip below the limit does not end the recovery.
                                   if (elapsedSeconds >= gapEnd && elapsedSeconds < gapEnd + MAX_RECOVERY_SECONDS &&
                                       sceneErrors.HorizontalError > MAX_RECOVERED_ERROR)
                                     measurements.LongestRecoverySeconds =
                                         std::max(measurements.LongestRecoverySeconds, elapsedSeconds - gapEnd);
                                   return elapsedSeconds >= gapStart && elapsedSeconds < gapEnd + MAX_RECOVERY_SECONDS;
                                 });
    // Skips the movements as well, so a jump that corrects the scene after a gap does not count as
    // the largest movement.
    if (isGapOrRecovery) continue;
    measurements.HorizontalErrors.push_back(sceneErrors.HorizontalError);
    measurements.GroundHeightErrors.push_back(sceneErrors.GroundHeightError);
    measurements.EllipsoidalHeightErrors.push_back(sceneErrors.EllipsoidalHeightError);
    measurements.LargestSceneMovement = std::max<double>(
        measurements.LargestSceneMovement, glm::distance(worldPositionBeforeFrame, sceneRoot.ToWorld(positionInScene)));
    // The remainder handles the step across 360 degrees: from 359 to 1 the difference is -358,
    // which becomes 2.
    measurements.LargestSceneRotation =
        std::max<double>(measurements.LargestSceneRotation,
                         std::abs(std::remainder(scene.GetSceneRootRotation() - rotationBeforeFrame, 360.0f)));
  }
  return measurements;
}

void SceneError(benchmark::State& state, double latitude, bool isWalking, bool isCorrected) {
  constexpr double CENTIMETRES_PER_METRE = 100;
  for (auto _ : state) {
    DriftTest driftTest(latitude, isWalking);
    // Without a loaded scene there is nothing to measure, so the benchmark reports an error and
    // leaves the loop at once.
    if (!driftTest.Application.RunUntilLogged("End load scene")) return state.SkipWithError("The scene did not load.");
    const SimulatedWalk& simulatedWalk = *driftTest.Application.Phone->Walk;
    while (simulatedWalk.ElapsedSeconds() < WALK_START_SECONDS) driftTest.Application.Rig.RunFrames();
    // Pausing comes after loading and warm-up, so both variants get the same start and differ from
    // here on.
    if (!isCorrected) SingletonOf<LocationCorrections>().PauseLocationCorrections();
    // Rotates the scene to its true heading, as after a good calibration.
    SceneManager& scene = SingletonOf<SceneManager>();
    // The camera's rotation minus the true heading is the direction of true north in world
    // coordinates. With a rotation of 100 and a heading of 90, north is at 10; a root at 4 is then
    // turned by 6.
    const float trueNorthDegrees = MainCamera().Euler().y - simulatedWalk.CurrentPose().HeadingDegrees;
    // Turning around the camera leaves the scene in place where the user stands.
    scene.RotateSceneRootAround(MainCamera().Position(), UP, trueNorthDegrees - scene.GetSceneRootRotation());

    double totalCpuSeconds = 0;
    int frameCount = 0;
    std::vector<double> horizontalErrors;
    // A walk takes five turns of 1 s and 384.6 s of walking, so it ends at about 419.6 s. The
    // standing user is measured for 600 s.
    const double endSeconds = WALK_START_SECONDS + (isWalking ? 5 + 500 / WALK_SPEED : 600);
    const SceneMeasurements measurements =
        MeasureAllFrames(driftTest, isWalking, endSeconds, [&](double horizontalError, double frameCpuSeconds) {
          totalCpuSeconds += frameCpuSeconds;
          ++frameCount;
          horizontalErrors.push_back(horizontalError);
          // The turns count as walking here, so the value runs ahead of the real distance by 1.3 m
          // for each turn.
          const double walkedMetres = (simulatedWalk.ElapsedSeconds() - WALK_START_SECONDS) * WALK_SPEED;
          // The number of counters tells which section is running: with two present, the next is
          // "to_300m". No other counter may be set before MeasureAllFrames returns.
          const int sectionNumber = static_cast<int>(state.counters.size()) + 1;
          // exchange empties the list, so each median covers its own 100 m. Frames in GNSS gaps
          // are included, unlike in the medians below.
          if (isWalking && walkedMetres >= 100 * sectionNumber)
            state.counters["to_" + std::to_string(100 * sectionNumber) + "m"] =
                Median(std::exchange(horizontalErrors, {})) * CENTIMETRES_PER_METRE;
        });
    state.counters["horizontal"] = Median(measurements.HorizontalErrors) * CENTIMETRES_PER_METRE;
    state.counters["ground"] = Median(measurements.GroundHeightErrors) * CENTIMETRES_PER_METRE;
    state.counters["ellipsoid"] = Median(measurements.EllipsoidalHeightErrors) * CENTIMETRES_PER_METRE;
    state.counters["largest_move"] = measurements.LargestSceneMovement * CENTIMETRES_PER_METRE;
    state.counters["largest_rotation"] = measurements.LargestSceneRotation;
    state.counters["recovery_seconds"] = measurements.LongestRecoverySeconds;
    // Mean processor time of a frame in microseconds: 2 s over 1,000 frames give 2,000.
    state.counters["frame_us"] = totalCpuSeconds * 1e6 / frameCount;
    // Reports the processor time of the measured frames as the benchmark's time, without loading
    // and warm-up.
    state.SetIterationTime(totalCpuSeconds);
  }
}

// The arguments after the name are latitude, isWalking and isCorrected. One iteration is required
// because the section numbers depend on counters that start empty.
#define SCENE_ERROR(name, ...) \
  BENCHMARK_CAPTURE(SceneError, name, __VA_ARGS__)->Iterations(1)->UseManualTime()->Unit(benchmark::kSecond)
SCENE_ERROR(uncorrected, 51.5, true, false);
SCENE_ERROR(corrected, 51.5, true, true);
SCENE_ERROR(corrected_far_north, 69.65, true, true);
// Standing has no gaps and no sections, so it reports no "to_" counters and its recovery time
// stays 0.
SCENE_ERROR(standing, 51.5, false, true);

}  // namespace
}  // namespace plom

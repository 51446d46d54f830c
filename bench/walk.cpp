// How exactly the scene stays in place while tracking drifts. Measures the error at 5 m from the user for each 100 m of
// a walk, with and without corrections. The receiver sends no data for two periods. Medians and moves are in
// centimetres. Run it with --benchmark_counters_tabular=true.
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

constexpr double WALK_START = 30;  // seconds; the scene is complete by then
constexpr double SPEED = 1.3;      // metres a second
constexpr double RECOVERED_METRES = 0.15;
constexpr std::array GNSS_GAPS{std::pair(150, 180), std::pair(270, 310)};  // seconds: start and end

// Returns a walk of 500 m along streets. It crosses the edges of several terrain tiles.
std::string WalkLines() {
  struct Leg {
    double East, North;
  };
  std::string lines = "walk 0 0 0 90 15\n";
  double seconds = WALK_START, east = 0, north = 0;
  for (const auto& [toEast, toNorth] : {Leg{150, 0}, Leg{0, 60}, Leg{150, 0}, Leg{0, -60}, Leg{80, 0}}) {
    const double heading = GpsUtils::ConvertToDegrees(std::atan2(toEast, toNorth));
    lines += Format("walk {0} {1} {2} {3} 15\n", seconds += 1, east, north, heading);
    east += toEast, north += toNorth;
    lines += Format("walk {0} {1} {2} {3} 15\n", seconds += std::hypot(toEast, toNorth) / SPEED, east, north, heading);
  }
  return lines;
}

std::string Options() {
  ApplicationOptionsDto options;
  options.GnssMode = GnssMode::ExternalOnly;
  options.StartState = StartState::Calibration;
  options.AntennaPositionOffset.emplace().Offset = Vector3(0);
  options.IsAutoVerticalDriftAdjustmentEnabled = options.IsGnssElevationEnabled = options.IsLandscapeEnabled = true;
  return ToJson(options);
}

struct Walk {
  Walk(double latitude, bool isWalking) : Application(Site(latitude, isWalking), Folder / "walk.scenario", Options()) {}

  std::filesystem::path Site(double latitude, bool isWalking) const {
    std::string scenario = Format("site {0} 18.96 46\nslope 0.006 -0.004\n", latitude) + "ar-drift 0.005 0.05 0.003\n" +
                           "location 3 0.4 1\ncompass 0.3 0\ngnss \"Rover 7\" 0.02 0.15 10\n" +
                           (isWalking ? WalkLines() : "walk 0 0 0 90 15\n");
    if (isWalking)
      for (const auto& [from, to] : GNSS_GAPS) scenario += Format("silence gnss {0} {1}\n", from, to);
    Folder.Write("walk.scenario", scenario);
    return Folder.Write(
        "walk.site",
        "street walk.scenario\nundulation 46\ncompany acme \"Acme\"\nlayer gas \"Gas\" FDD835 absolute\n"
        "team acme north \"North\" gas\nidentity demo acme/north\n"
        "object gas \"Valve\" 90 5 0 Cylinder 0.3 0.3 1 -20 3\n");
  }

  struct Errors {
    double Horizontal, Ground, Ellipsoid;  // metres
  };
  // Returns the mean errors of four points on the ground, each 5 m from the user.
  Errors Measure() const {
    const SceneManager& scene = SingletonOf<SceneManager>();
    const GeoCoordinate origin = SingletonOf<UserLocationManager>().GetOriginLocation();
    const SimulatedWalk& walk = *Application.Phone->Walk;
    const TruePose truePose = walk.Now();
    const TrueSceneTransform trueTransform(walk);
    Errors meanErrors{};
    for (const Vector3& direction : {Vector3(5, 0, 0), Vector3(-5, 0, 0), Vector3(0, 0, 5), Vector3(0, 0, -5)}) {
      const Vector3 position = Vector3(truePose.Position.x, 0, truePose.Position.z) + direction;
      const Vector3 truePosition = trueTransform.WorldPositionOf(walk.WithHeightAboveOrigin(position));
      const GeoCoordinate geo = walk.ToGeo(position);
      const Enu offset = GpsUtils::GeodeticToEnu(geo.Latitude, geo.Longitude, 0, origin.Latitude, origin.Longitude, 0);
      const Vector3 shownPosition = scene.GetSceneRootContainer().ToWorld(Vector3(offset.East, 0, offset.North));
      meanErrors.Horizontal += std::hypot(shownPosition.x - truePosition.x, shownPosition.z - truePosition.z) / 4;
      meanErrors.Ground += std::abs(scene.GetLandscape().GetSurfacePoint(truePosition).y - truePosition.y) / 4;
      meanErrors.Ellipsoid += std::abs(scene.GetEllipsoidalHeightOfThePoint(truePosition, 0) - geo.Altitude) / 4;
    }
    return meanErrors;
  }

  const TemporaryFolder Folder;
  RunningApplication Application;
};

// Returns the processor time of this thread, which does not depend on other programs.
double ThreadSeconds() {
  timespec time{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
}

double Median(std::vector<double> values) {
  if (values.empty()) return 0;
  const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
  std::nth_element(values.begin(), middle, values.end());
  return *middle;
}

// The errors and movements of the scene in all frames, except while the receiver sends no data and the scene recovers.
struct Measurements {
  std::vector<double> Horizontal, Ground, Ellipsoid;
  double LargestMove = 0, LargestRotation = 0;
  double SlowestRecovery = 0;  // seconds from the end of a gap until the scene is right again
};

Measurements MeasureWalk(Walk& walk, bool isWalking, double end, const std::function<void(double, double)>& onFrame) {
  constexpr double SECONDS_TO_RECOVER = 10;
  const SceneManager& scene = SingletonOf<SceneManager>();
  const SceneObject& root = scene.GetSceneRootContainer();
  const SimulatedWalk& trueWalk = *walk.Application.Phone->Walk;
  Measurements measurements;
  while (trueWalk.ElapsedSeconds() < end) {
    const Vector3 position = root.ToLocal(MainCamera().Position() + FORWARD * 5.0f),
                  positionBefore = root.ToWorld(position);
    const float rotationBefore = scene.GetSceneRootRotation();
    const double start = ThreadSeconds();
    walk.Application.Rig.RunFrames();
    const double cpuSeconds = ThreadSeconds() - start;
    const Walk::Errors errors = walk.Measure();
    onFrame(errors.Horizontal, cpuSeconds);

    const double now = trueWalk.ElapsedSeconds();
    const bool isInGap = isWalking && std::ranges::any_of(GNSS_GAPS, [&](const auto& gap) {
                           const auto& [from, to] = gap;
                           if (now >= to && now < to + SECONDS_TO_RECOVER && errors.Horizontal > RECOVERED_METRES)
                             measurements.SlowestRecovery = std::max(measurements.SlowestRecovery, now - to);
                           return now >= from && now < to + SECONDS_TO_RECOVER;
                         });
    if (isInGap) continue;
    measurements.Horizontal.push_back(errors.Horizontal);
    measurements.Ground.push_back(errors.Ground);
    measurements.Ellipsoid.push_back(errors.Ellipsoid);
    measurements.LargestMove =
        std::max<double>(measurements.LargestMove, glm::distance(positionBefore, root.ToWorld(position)));
    measurements.LargestRotation = std::max<double>(
        measurements.LargestRotation, std::abs(std::remainder(scene.GetSceneRootRotation() - rotationBefore, 360.0f)));
  }
  return measurements;
}

void SceneError(benchmark::State& state, double latitude, bool isWalking, bool isCorrected) {
  constexpr double CENTIMETRES = 100;
  for (auto _ : state) {
    Walk walk(latitude, isWalking);
    if (!walk.Application.RunUntil("End load scene")) return state.SkipWithError("The scene did not load.");
    const SimulatedWalk& trueWalk = *walk.Application.Phone->Walk;
    while (trueWalk.ElapsedSeconds() < WALK_START) walk.Application.Rig.RunFrames();
    if (!isCorrected) SingletonOf<LocationCorrections>().PauseLocationCorrections();
    // Rotates the scene to its true heading, as after a good calibration.
    SceneManager& scene = SingletonOf<SceneManager>();
    const float heading = MainCamera().Euler().y - trueWalk.Now().HeadingDegrees;
    scene.RotateSceneRootAround(MainCamera().Position(), UP, heading - scene.GetSceneRootRotation());

    double cpuSeconds = 0;
    int frames = 0;
    std::vector<double> errors;
    const double end = WALK_START + (isWalking ? 5 + 500 / SPEED : 600);
    const Measurements measurements = MeasureWalk(walk, isWalking, end, [&](double error, double seconds) {
      cpuSeconds += seconds;
      ++frames;
      errors.push_back(error);
      const double metres = (trueWalk.ElapsedSeconds() - WALK_START) * SPEED;
      const int nextHundred = static_cast<int>(state.counters.size()) + 1;
      if (isWalking && metres >= 100 * nextHundred)
        state.counters["to_" + std::to_string(100 * nextHundred) + "m"] =
            Median(std::exchange(errors, {})) * CENTIMETRES;
    });
    state.counters["horizontal"] = Median(measurements.Horizontal) * CENTIMETRES;
    state.counters["ground"] = Median(measurements.Ground) * CENTIMETRES;
    state.counters["ellipsoid"] = Median(measurements.Ellipsoid) * CENTIMETRES;
    state.counters["largest_move"] = measurements.LargestMove * CENTIMETRES;
    state.counters["largest_rotation"] = measurements.LargestRotation;
    state.counters["recovery_seconds"] = measurements.SlowestRecovery;
    state.counters["frame_us"] = cpuSeconds * 1e6 / frames;
    state.SetIterationTime(cpuSeconds);
  }
}

#define SCENE_ERROR(name, ...) \
  BENCHMARK_CAPTURE(SceneError, name, __VA_ARGS__)->Iterations(1)->UseManualTime()->Unit(benchmark::kSecond)
SCENE_ERROR(uncorrected, 51.5, true, false);
SCENE_ERROR(corrected, 51.5, true, true);
SCENE_ERROR(corrected_far_north, 69.65, true, true);
SCENE_ERROR(standing, 51.5, false, true);

}  // namespace
}  // namespace plom

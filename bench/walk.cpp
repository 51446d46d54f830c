// How well the scene keeps its place while tracking drifts: how far off what stands 5 m from the user is, for each
// hundred metres of a walk with two drop-outs of the receiver, with and without the correctors. Medians and moves in
// centimetres; run it with --benchmark_counters_tabular=true.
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

constexpr double WALK_STARTS = 30;                                        // seconds: the scene stands by then
constexpr double SPEED = 1.3;                                             // metres a second
constexpr double GOOD_AGAIN = 0.15;                                       // metres
constexpr std::array SILENCES{std::pair(150, 180), std::pair(270, 310)};  // seconds

// 500 m along streets, across the edges of several terrain tiles.
std::string WalkLines() {
  struct Leg {
    double East, North;
  };
  std::string lines = "walk 0 0 0 90 15\n";
  double seconds = WALK_STARTS, east = 0, north = 0;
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
      for (const auto& [from, to] : SILENCES) scenario += Format("silence gnss {0} {1}\n", from, to);
    Folder.Write("walk.scenario", scenario);
    return Folder.Write(
        "walk.site",
        "street walk.scenario\nundulation 46\ncompany acme \"Acme\"\nlayer gas \"Gas\" FDD835 absolute\n"
        "team acme north \"North\" gas\nidentity demo acme/north\n"
        "object gas \"Valve\" 90 5 0 Cylinder 0.3 0.3 1 -20 3\n");
  }

  struct Errors {
    double Sideways, Ground, Ellipsoid;  // metres
  };
  // Of four places on the ground round the user.
  Errors Measure() const {
    const SceneManager& scene = SingletonOf<SceneManager>();
    const GeoCoordinate origin = SingletonOf<UserLocationManager>().GetOriginLocation();
    const SimulatedWalk& walk = *Application.Phone->Walk;
    const TruePose truth = walk.Now();
    const TrueSceneTransform sight(walk);
    Errors mean{};
    for (const Vector3& way : {Vector3(5, 0, 0), Vector3(-5, 0, 0), Vector3(0, 0, 5), Vector3(0, 0, -5)}) {
      const Vector3 place = Vector3(truth.Position.x, 0, truth.Position.z) + way;
      const Vector3 seen = sight.WorldOf(walk.WithHeightAboveOrigin(place));
      const GeoCoordinate geo = walk.ToGeo(place);
      const Enu offset = GpsUtils::GeodeticToEnu(geo.Latitude, geo.Longitude, 0, origin.Latitude, origin.Longitude, 0);
      const Vector3 stands = scene.GetSceneRootContainer().ToWorld(Vector3(offset.East, 0, offset.North));
      mean.Sideways += std::hypot(stands.x - seen.x, stands.z - seen.z) / 4;
      mean.Ground += std::abs(scene.GetLandscape().GetSurfacePoint(seen).y - seen.y) / 4;
      mean.Ellipsoid += std::abs(scene.GetEllipsoidalHeightOfThePoint(seen, 0) - geo.Altitude) / 4;
    }
    return mean;
  }

  const TemporaryFolder Folder;
  RunningApplication Application;
};

// Of this thread's own work, whatever else the machine does.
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

// What the scene did in each frame of a walk, apart from the drop-outs and the time to recover from them.
struct Record {
  std::vector<double> Sideways, Ground, Ellipsoid;
  double LargestMove = 0, LargestTurn = 0;
  double SlowestReturn = 0;  // seconds from a drop-out's end until the scene stands right again
};

Record Follow(Walk& walk, bool isWalking, double end, const std::function<void(double, double)>& onFrame) {
  constexpr double SECONDS_TO_RECOVER = 10;
  const SceneManager& scene = SingletonOf<SceneManager>();
  const SceneObject& root = scene.GetSceneRootContainer();
  const SimulatedWalk& truth = *walk.Application.Phone->Walk;
  Record record;
  while (truth.ElapsedSeconds() < end) {
    const Vector3 place = root.ToLocal(MainCamera().Position() + FORWARD * 5.0f), before = root.ToWorld(place);
    const float yaw = scene.GetSceneRootRotation();
    const double start = ThreadSeconds();
    walk.Application.Rig.RunFrames();
    const double busy = ThreadSeconds() - start;
    const Walk::Errors errors = walk.Measure();
    onFrame(errors.Sideways, busy);

    const double now = truth.ElapsedSeconds();
    const bool isDisturbed = isWalking && std::ranges::any_of(SILENCES, [&](const auto& silence) {
                               const auto& [from, to] = silence;
                               if (now >= to && now < to + SECONDS_TO_RECOVER && errors.Sideways > GOOD_AGAIN)
                                 record.SlowestReturn = std::max(record.SlowestReturn, now - to);
                               return now >= from && now < to + SECONDS_TO_RECOVER;
                             });
    if (isDisturbed) continue;
    record.Sideways.push_back(errors.Sideways);
    record.Ground.push_back(errors.Ground);
    record.Ellipsoid.push_back(errors.Ellipsoid);
    record.LargestMove = std::max<double>(record.LargestMove, glm::distance(before, root.ToWorld(place)));
    record.LargestTurn =
        std::max<double>(record.LargestTurn, std::abs(std::remainder(scene.GetSceneRootRotation() - yaw, 360.0f)));
  }
  return record;
}

void KeepTheScene(benchmark::State& state, double latitude, bool isWalking, bool isCorrected) {
  constexpr double CENTIMETRES = 100;
  for (auto _ : state) {
    Walk walk(latitude, isWalking);
    if (!walk.Application.RunUntil("End load scene")) return state.SkipWithError("The scene did not load.");
    const SimulatedWalk& truth = *walk.Application.Phone->Walk;
    while (truth.ElapsedSeconds() < WALK_STARTS) walk.Application.Rig.RunFrames();
    if (!isCorrected) SingletonOf<LocationCorrections>().PauseLocationCorrections();
    // As after a good calibration.
    SceneManager& scene = SingletonOf<SceneManager>();
    const float heading = MainCamera().Euler().y - truth.Now().HeadingDegrees;
    scene.RotateSceneRootAround(MainCamera().Position(), UP, heading - scene.GetSceneRootRotation());

    double busy = 0;
    int frames = 0;
    std::vector<double> hundred;
    const double end = WALK_STARTS + (isWalking ? 5 + 500 / SPEED : 600);
    const Record record = Follow(walk, isWalking, end, [&](double error, double seconds) {
      busy += seconds;
      ++frames;
      hundred.push_back(error);
      const double metres = (truth.ElapsedSeconds() - WALK_STARTS) * SPEED;
      const int hundreds = static_cast<int>(state.counters.size()) + 1;
      if (isWalking && metres >= 100 * hundreds)
        state.counters["to_" + std::to_string(100 * hundreds) + "m"] = Median(std::exchange(hundred, {})) * CENTIMETRES;
    });
    state.counters["sideways"] = Median(record.Sideways) * CENTIMETRES;
    state.counters["ground"] = Median(record.Ground) * CENTIMETRES;
    state.counters["ellipsoid"] = Median(record.Ellipsoid) * CENTIMETRES;
    state.counters["largest_move"] = record.LargestMove * CENTIMETRES;
    state.counters["largest_turn"] = record.LargestTurn;
    state.counters["return_seconds"] = record.SlowestReturn;
    state.counters["frame_us"] = busy * 1e6 / frames;
    state.SetIterationTime(busy);
  }
}

#define KEEP(name, ...) \
  BENCHMARK_CAPTURE(KeepTheScene, name, __VA_ARGS__)->Iterations(1)->UseManualTime()->Unit(benchmark::kSecond)
KEEP(left_alone, 51.5, true, false);
KEEP(corrected, 51.5, true, true);
KEEP(corrected_far_north, 69.65, true, true);
KEEP(standing, 51.5, false, true);

}  // namespace
}  // namespace plom

// 5,000 placemarks: how long they take to build, and what a frame costs once they stand. Outside drawing.
#include <benchmark/benchmark.h>

#include <ctime>
#include <filesystem>
#include <fstream>
#include <numbers>

#include "AppSettings.h"
#include "Application.h"
#include "DemoServer.h"
#include "Gestures.h"
#include "Graphics.h"
#include "Http.h"
#include "Localisation.h"
#include "MobileMainSceneManager.h"
#include "Scene.h"
#include "SimulatedPhone.h"
#include "SimulatedPositioning.h"
#include "TemporaryFolder.h"
#include "TestRig.h"

namespace plom {
namespace {

double WorkMilliseconds() {
  timespec time{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) / 1e6;
}
struct Clock { using time_point = double; static double now() { return WorkMilliseconds(); } };

double MillisecondsSince(Clock::time_point start) { return WorkMilliseconds() - start; }

constexpr int SWITCHING_FRAMES = 400;  // until all placemarks show another mode

// The demo site with a crowd of objects on it.
std::filesystem::path CrowdedSite(const TemporaryFolder& folder) {
  const auto path = folder / "crowded.site";
  std::ofstream site(path);
  site << "street " << ResourceFolder().parent_path().string()
       << "/scenarios/site.scenario\nslope 0.006 -0.004\nundulation 45.8\n"
       << "company acme \"Acme Utilities\"\nlayer water \"Water\" 1E88E5 relative\nteam acme north \"North\" water\n"
       << "identity demo acme/north\n"
       << "pipe water \"Pipe\" 2000 0 0.08 0.2 1.2 -80 -80 80 -80\n"
       << "object water \"Valve\" 2000 0.08 0 Cylinder 0.3 0.3 1 -80 10\n"
       << "manhole water \"Manhole\" 1000 0.16 0 ManholeSymmetric 0.8 1.8 -80 20\n";
  return path;
}

struct Application {
  explicit Application(const std::filesystem::path& site = {}) : Server({.Site = site}) {
    LoadLocalisation(ResourceFolder() / "Localisation");
    SetScreenSize(540, 1140);
    AppSettings::Instance().MoveToServer(Server.Url());
    Phone = std::make_unique<SimulatedPhone>(
        Scenario(ResourceFolder().parent_path() / "scenarios/site.scenario"), Folder.Path,
        "dranokplom://open?action=signin&token=demo&company-slug=acme&team-slug=north", false);
    SimulatedPositioning::AddTo(*Phone);
    Phone->Install(false);
    Rig.TheEngine().SetFrameHandlers({.ReadPhone = [this] { Phone->Update(); }, .HandleInput = HandleTouches});
    BuildApplication();
  }
  bool RunUntil(std::string_view log) {
    return Rig.RunUntil([&] { return Rig.Logged(log) > 0; }, 300);
  }

  const TemporaryFolder Folder;
  DemoServer Server;
  TestRig Rig{20};
  std::unique_ptr<SimulatedPhone> Phone;
};

// Milliseconds of the main thread's own work, without what it waits for.
double WorkOfFrames(Application& application, int frames = 1) {
  const auto now = [] {
    timespec time{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) / 1e6;
  };
  const double before = now();
  application.Rig.RunFrames(frames);
  return now() - before;
}

void BuildFiveThousand(benchmark::State& state) {
  for (auto _ : state) {
    const TemporaryFolder folder;
    Application application(CrowdedSite(folder));
    if (!application.RunUntil("placemarks from server")) return state.SkipWithError("The placemarks did not come.");
    double longest = 0, all = 0;
    while (application.Rig.Logged("End load scene") == 0) {
      const double milliseconds = WorkOfFrames(application);
      longest = std::max(longest, milliseconds);
      all += milliseconds;
    }
    state.SetIterationTime(all / 1000);
    state.counters["longest_frame_ms"] = longest;
    state.counters["us_per_placemark"] = all * 1000 / 5000;

    application.Rig.RunFrames(getenv("PAUSE") ? 40000 : 30);
    if (getenv("PAUSE")) { constexpr int N = 60000; application.Rig.RunFrames(N); }
    constexpr int FRAMES = 300;
    state.counters["standing_frame_ms"] = WorkOfFrames(application, FRAMES) / FRAMES;

    auto& scene = SingletonOf<ISceneManager>();
    double longestSwitching = 0;
    for (const SceneMode mode : {SceneMode::Projections, SceneMode::ProjectionsOnly, SceneMode::SmartProjections}) {
      scene.ChangeProjectionMode(mode);
      for (int i = 0; i < SWITCHING_FRAMES; ++i)
        longestSwitching = std::max(longestSwitching, WorkOfFrames(application));
    }
    state.counters["longest_frame_switching_ms"] = longestSwitching;

    // On to the next placemarks.
    TruePose pose = application.Phone->Walk->Now();
    pose.Position += Vector3(50, 0, 0);
    application.Phone->Walk->Place(pose);
    double longestWalking = 0;
    while (application.Rig.Logged("Scene preload end") == 0)
      longestWalking = std::max(longestWalking, WorkOfFrames(application));
    state.counters["longest_frame_walking_ms"] = longestWalking;
  }
}
BENCHMARK(BuildFiveThousand)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

// A shore that crosses the loaded square's edge 5,000 times, and a lake of 8,000 corners.
void LoadShore(benchmark::State& state) {
  for (auto _ : state) {
    const TemporaryFolder folder;
    const auto path = CrowdedSite(folder);
    std::ofstream site(path, std::ios::app);
    site << "area water \"Shore\" 1 0 0 0.1 -110 200";
    for (int i = 0; i < 2500; ++i) site << ' ' << -110 + i * 0.088 << " 125 " << -110 + (i + 0.5) * 0.088 << " 115";
    site << " 110 200\narea water \"Lake\" 1 0 0 0.1";
    for (int i = 0; i < 8000; ++i) {
      const double angle = i * 2 * std::numbers::pi / 8000, radius = i % 2 == 0 ? 50 : 50.05;
      site << ' ' << radius * std::sin(angle) << ' ' << radius * std::cos(angle);
    }
    site << '\n';
    site.close();
    Application application(path);
    if (!application.RunUntil("Start load scene")) return state.SkipWithError("The scene does not load.");
    double longest = 0, all = 0;
    for (int left = 60; left > 0; left -= application.Rig.Logged("End load scene") > 0) {
      const double milliseconds = WorkOfFrames(application);
      longest = std::max(longest, milliseconds);
      all += milliseconds;
    }
    state.SetIterationTime(all / 1000);
    state.counters["longest_frame_ms"] = longest;
  }
}
BENCHMARK(LoadShore)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

// From the start of the process to the first placemark, in its parts.
void StartToFirstPlacemark(benchmark::State& state) {
  for (auto _ : state) {
    const auto start = Clock::now();
    Application application;
    const double built = MillisecondsSince(start);
    application.RunUntil("Transit to state LocalAuthentication");
    const double signedIn = MillisecondsSince(start);
    application.RunUntil("Start load scene");
    const double calibrated = MillisecondsSince(start);
    application.RunUntil("placemarks from server");
    const double loaded = MillisecondsSince(start);
    state.SetIterationTime(loaded / 1000);
    state.counters["start_ms"] = built;
    state.counters["sign_in_ms"] = signedIn - built;
    state.counters["calibration_ms"] = calibrated - signedIn;
    state.counters["load_ms"] = loaded - calibrated;
  }
}
BENCHMARK(StartToFirstPlacemark)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace plom

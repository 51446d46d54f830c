// 5,000 placemarks: how long they take to build, and what a frame costs once they stand. Outside drawing,
// but for the frames under a map.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <filesystem>
#include <fstream>
#include <numbers>
#include <numeric>

#include "Canvas.h"
#include "ISceneManager.h"
#include "MobileMainSceneManager.h"
#include "OffscreenContext.h"
#include "PlacemarksManager.h"
#include "RunningApplication.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "VertexRenderer.h"
#include "Widgets.h"

namespace plom {
namespace {

using Clock = std::chrono::steady_clock;

double MillisecondsSince(Clock::time_point start) {
  return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

constexpr int SWITCHING_FRAMES = 400;  // until all placemarks show another mode

// The demo site with a crowd of objects on it.
std::filesystem::path CrowdedSite(const TemporaryFolder& folder, int emptyLayers = 0) {
  const auto path = folder / "crowded.site";
  std::ofstream site(path);
  site << "street " << ResourceFolder().parent_path().string() << "/scenarios/site.scenario\nundulation 45.8\n"
       << "company acme \"Acme Utilities\"\nlayer water \"Water\" 1E88E5 relative\n";
  std::string layers;
  for (int i = 0; i < emptyLayers; ++i) {
    site << "layer l" << i << " \"Layer " << i << "\" 1E88E5 relative\n";
    layers += " l" + std::to_string(i);
  }
  site << "team acme north \"North\" water" << layers << "\nidentity demo acme/north\n"
       << "pipe water \"Pipe\" 2000 0 0.08 0.2 1.2 -80 -80 80 -80\n"
       << "object water \"Valve\" 2000 0.08 0 Cylinder 0.3 0.3 1 -80 10\n"
       << "manhole water \"Manhole\" 1000 0.16 0 ManholeSymmetric 0.8 1.8 -80 20\n";
  return path;
}

void BuildFiveThousand(benchmark::State& state) {
  for (auto _ : state) {
    const TemporaryFolder folder;
    RunningApplication application(CrowdedSite(folder));
    if (!application.RunUntil("placemarks from server")) return state.SkipWithError("The placemarks did not come.");
    const FramesWork building = WorkUntil(application, "End load scene");
    state.SetIterationTime(building.All / 1000);
    state.counters["longest_frame_ms"] = building.Longest;
    state.counters["us_per_placemark"] = building.All * 1000 / 5000;

    application.Rig.RunFrames(30);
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
    state.counters["longest_frame_walking_ms"] = WorkUntil(application, "Scene preload end").Longest;
  }
}
BENCHMARK(BuildFiveThousand)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

// Whether a pipe stands within 12 m of the walker.
bool IsPipeNear() {
  constexpr float NEAR_BY = 12;
  const Vector3 eye = MainCamera().Position();
  return std::ranges::any_of(SingletonOf<PlacemarksManager>().GetAllPlacemasks(), [&](const PlacemarkRefPtr& one) {
    const SceneObject& body = one->Placemark();
    const auto* pipe = body.Get<AbstractLineRenderer>();
    return pipe && pipe->IsBuilt() && std::ranges::any_of(pipe->Vertices(), [&](const Vector3& vertex) {
             const Vector3 away = body.ToWorld(vertex) - eye;
             return std::hypot(away.x, away.z) <= NEAR_BY;
           });
  });
}

double HeapKilobytes() {
  const auto heap = mallinfo2();
  return static_cast<double>(heap.uordblks + heap.hblkhd) / 1024;
}

// 200 m along a dense street, 10,000 placemarks about the walker all the time, at so many frames a second.
void WalkDenseStreet(benchmark::State& state) {
  constexpr double WALK_STARTS = 100, WALK_ENDS = 254;  // as dense-street.scenario says
  const double FRAME_SECONDS = 1.0 / static_cast<double>(state.range(0));
  for (auto _ : state) {
    const auto scenarios = ResourceFolder().parent_path() / "scenarios";
    RunningApplication application(scenarios / "dense-street.site", scenarios / "dense-street.scenario",
                                   R"({"GnssMode": 2, "StartState": 1})");
    if (!application.RunUntil("Start load scene")) return state.SkipWithError("The scene does not load.");
    const SimulatedWalk& walk = *application.Phone->Walk;
    const double heapBefore = HeapKilobytes();
    double placemarkKilobytes = 0;
    double firstPipe = 0, missing = 0, longest = 0, lately = 0, work = 0;
    std::size_t fewest = SIZE_MAX;
    while (walk.ElapsedSeconds() < WALK_ENDS) {
      const double frame = WorkOf([&] { application.Rig.RunFrames(1, FRAME_SECONDS); });
      const bool isNear = IsPipeNear();
      if (firstPipe == 0 && isNear) firstPipe = walk.ElapsedSeconds();
      if (walk.ElapsedSeconds() < WALK_STARTS) continue;
      if (placemarkKilobytes == 0)
        placemarkKilobytes = (HeapKilobytes() - heapBefore) /
                             static_cast<double>(SingletonOf<PlacemarksManager>().GetAllPlacemasks().size());
      work += frame;
      lately = isNear ? 0 : lately + FRAME_SECONDS;
      missing += isNear ? 0 : FRAME_SECONDS;
      longest = std::max(longest, lately);
      fewest = std::min(fewest, SingletonOf<PlacemarksManager>().GetAllPlacemasks().size());
    }
    state.SetIterationTime(work / 1000);
    state.counters["first_pipe_s"] = firstPipe;
    state.counters["without_pipe_s"] = missing;
    state.counters["longest_without_pipe_s"] = longest;
    state.counters["fewest_standing"] = static_cast<double>(fewest);
    state.counters["kb_per_placemark"] = placemarkKilobytes;
  }
}
BENCHMARK(WalkDenseStreet)
    ->ArgName("fps")
    ->Arg(15)
    ->Arg(5)
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

// The dense street's, with so many about the walker.
std::filesystem::path DenseSite(const TemporaryFolder& folder, int placemarks) {
  const auto scenarios = ResourceFolder().parent_path() / "scenarios";
  const double spacing = 0.95 * 10000 / placemarks;  // metres
  std::string site = ReadFile(scenarios / "dense-street.site");
  site = Replace(site, "street dense", "street " + (scenarios / "dense").string());
  return folder.Write("dense.site", Replace(site, " 505 0.95 ", Format(" {0} {1} ", int(480 / spacing), spacing)));
}

// Frames, drawing included, of a walker whose receiver tells his place once a second: with all standing, and while the
// next load comes. GALLIUM_NOOP=1 leaves out what the software driver draws.
void WalkWithReceiver(benchmark::State& state) {
  constexpr double FRAME_SECONDS = 1.0 / 30;
  for (auto _ : state) {
    const TemporaryFolder folder;
    const auto scenario = folder.Write("walk.scenario",
                                       "site 51.50070 -0.12460 46.0\nslope 0.03 -0.004\nwalk 0 -100 0 90 20\n"
                                       "walk 150 -100 0 90 20\nwalk 210 -22 0 90 20\nar-drift 0.0005 0.005\n"
                                       "location 0.03 0.4 1\ncompass 0.3 0\ngnss \"Rover 7\" 0.02 0.15 10\n");
    RunningApplication application(DenseSite(folder, static_cast<int>(state.range(0))), scenario,
                                   R"({"GnssMode": 2, "StartState": 1})");
    const OffscreenContext context(540, 1140);
    if (!application.RunUntil("End load scene")) return state.SkipWithError("The scene does not load.");
    SimulatedWalk& walk = *application.Phone->Walk;
    while (walk.ElapsedSeconds() < 145) application.Rig.RunFrames(1, 0.3);
    std::vector<double> standing, loading;
    while (walk.ElapsedSeconds() < 210) {
      const double frame = WorkOf([&] {
        application.Rig.RunFrames(1, FRAME_SECONDS);
        DrawFrame(PaintCanvases());
      });
      if (walk.ElapsedSeconds() > 150)
        (application.Rig.LogCount("Scene preload start") > 0 ? loading : standing).push_back(frame);
    }
    const auto report = [&](const std::string& name, std::vector<double>& frames) {
      if (frames.empty()) return state.SkipWithError("There were no frames.");
      std::ranges::sort(frames);
      state.counters[name + "_median_ms"] = frames[frames.size() / 2];
      state.counters[name + "_99th_ms"] = frames[frames.size() * 99 / 100];
      state.counters[name + "_longest_ms"] = frames.back();
    };
    report("standing", standing);
    report("loading", loading);
    state.counters["placemarks"] = static_cast<double>(SingletonOf<PlacemarksManager>().GetAllPlacemasks().size());
    state.SetIterationTime(std::reduce(standing.begin(), standing.end()) / 1000);
  }
}
BENCHMARK(WalkWithReceiver)->Arg(5000)->Arg(20000)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

// Frames with 5,000 placemarks, drawing included: in the scene, and while the map lies over it.
void DrawUnderMap(benchmark::State& state) {
  for (auto _ : state) {
    const TemporaryFolder folder;
    RunningApplication application(CrowdedSite(folder));
    const OffscreenContext context(540, 1140);
    if (!application.RunUntil("End load scene")) return state.SkipWithError("The scene does not load.");
    const auto drawnFrame = [&] {
      constexpr int FRAMES = 100;
      const auto draw = [&] {
        for (int i = 0; i < FRAMES; ++i) {
          application.Rig.RunFrames();
          DrawFrame(PaintCanvases());
        }
      };
      draw();  // what is new has been handed over then
      return WorkOf(draw) / FRAMES;
    };
    const double scene = drawnFrame();
    SingletonOf<MobileMainSceneManager>().TriggerEvent(MainSceneEvent::OpenMapRequested);
    if (!application.RunUntil("Transit to state Map")) return state.SkipWithError("The map does not open.");
    const double map = drawnFrame();
    state.SetIterationTime((scene + map) / 1000);
    state.counters["scene_frame_ms"] = scene;
    state.counters["map_frame_ms"] = map;
  }
}
BENCHMARK(DrawUnderMap)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

// A menu of 200 layers opens, scrolls, and switches the layer of all 5,000 off and on again.
void SwitchLayers(benchmark::State& state) {
  for (auto _ : state) {
    const TemporaryFolder folder;
    RunningApplication application(CrowdedSite(folder, 199));
    if (!application.RunUntil("End load scene")) return state.SkipWithError("The scene does not load.");
    application.Rig.RunFrames(60);
    double opening = 0, scrolling = 0, switching = 0;
    const auto run = [&](double& longest, int frames, const std::function<void(float)>& change = {}) {
      for (int i = 0; i < frames; ++i) {
        if (change) change(static_cast<float>(i) / static_cast<float>(frames));
        longest = std::max(longest, WorkOf([&] {
                             application.Rig.RunFrames();
                             PaintCanvases();
                           }));
      }
    };
    for (int i = 0; i < 2; ++i) {
      SingletonOf<MobileMainSceneManager>().TriggerEvent(MainSceneEvent::SceneLayersMenuRequested);
      run(opening, 10);
      const std::string panel = "/DynamicObjects/SceneLayersMenu/Screen/Panel/";
      auto& list = *FindObject(panel + "Layers")->Get<ScrollView>();
      run(scrolling, 60, [&](float share) { list.SetNormalisedPosition({0, share}); });
      auto& water = *FindObject(panel + "Layers/Content/Water")->Get<Toggle>();
      water.SetOn(!water.IsOn());
      FindObject(panel + "Close")->Get<Button>()->Click();
      run(switching, 400);
    }
    state.SetIterationTime((opening + scrolling + switching) / 1000);
    state.counters["longest_frame_opening_ms"] = opening;
    state.counters["longest_frame_scrolling_ms"] = scrolling;
    state.counters["longest_frame_switching_ms"] = switching;
  }
}
BENCHMARK(SwitchLayers)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

// The longest frame while each tool opens among so many placemarks, for the first time since the start and again.
void OpenTools(benchmark::State& state) {
  using enum MainSceneEvent;
  constexpr double SECONDS = 2;  // until a tool stands or is gone
  constexpr struct {
    const char* Name;
    MainSceneEvent Open, Close;
  } tools[]{{"note", ReportRequested, ExitReport},
            {"tag", TagCreationRequested, CloseTagCreationRequested},
            {"object", DataCollectionRequested, CloseDataCollectionRequested},
            {"pit", PitViewRequested, DestroyPitViewRequested},
            {"menu", ShowMainMenuRequested, HideMainMenuRequested}};
  for (auto _ : state) {
    const TemporaryFolder folder;
    const auto scenario = folder.Write("stand.scenario", "site 51.50070 -0.12460 46.0\nwalk 0 -100 0 90 20\n");
    RunningApplication application(DenseSite(folder, static_cast<int>(state.range(0))), scenario,
                                   R"({"GnssMode": 2, "StartState": 1})");
    if (!application.RunUntil("End load scene")) return state.SkipWithError("The scene does not load.");
    application.Rig.RunFrames(100);
    double all = 0;
    for (const char* time : {"first_", "again_"})
      for (const auto& [name, open, close] : tools) {
        double longest = 0;
        for (const MainSceneEvent event : {open, close}) {
          SingletonOf<MobileMainSceneManager>().TriggerEvent(event);
          const double end = application.Rig.Clock().MonotonicSeconds() + SECONDS;
          while (application.Rig.Clock().MonotonicSeconds() < end)
            longest = std::max(longest, WorkOfFrames(application));
        }
        state.counters[time + std::string(name) + "_ms"] = longest;
        all += longest;
      }
    state.SetIterationTime(all / 1000);
    state.counters["placemarks"] = static_cast<double>(SingletonOf<PlacemarksManager>().GetAllPlacemasks().size());
  }
}
BENCHMARK(OpenTools)->Arg(5000)->Arg(20000)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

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
    RunningApplication application(path);
    if (!application.RunUntil("Start load scene")) return state.SkipWithError("The scene does not load.");
    double longest = 0, all = 0;
    for (int left = 60; left > 0; left -= application.Rig.LogCount("End load scene") > 0) {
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
    RunningApplication application;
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

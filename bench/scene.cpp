// The complete application with thousands of placemarks: how long it takes to build them, and how long frames take
// afterwards. Drawing is included only where the comment of a benchmark says so.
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

// Each benchmark starts the application with a stored or generated site, waits for log texts that
// show its progress, and then measures selected frames. StartToFirstPlacemark uses this function
// and so measures elapsed time, while the others add up processor time of this thread. The result
// goes to SetIterationTime(), and the details become counters. Where a temporary folder is used,
// it is declared before the application, so that its files exist until the application is gone.
// The log texts, object paths and layer names must agree with those of the application and the
// site.
double MillisecondsSince(Clock::time_point start) {
  return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

constexpr int MODE_CHANGE_FRAME_COUNT = 400;  // enough for all placemarks to change to another display mode

// Creates a site with 5,000 placemarks round the user, and with additional layers that are empty.
std::filesystem::path CreateSiteWith5000Placemarks(const TemporaryFolder& folder, int emptyLayerCount = 0) {
  const auto sitePath = folder / "crowded.site";
  std::ofstream siteFile(sitePath);
  siteFile << "street " << ResourceFolder().parent_path().string() << "/scenarios/site.scenario\nundulation 45.8\n"
           << "company acme \"Acme Utilities\"\nlayer water \"Water\" 1E88E5 relative\n";
  // Each id gets a space in front, so that the list can follow "water" directly in the team's
  // line. Two empty layers give " l0 l1".
  std::string emptyLayerIds;
  for (int i = 0; i < emptyLayerCount; ++i) {
    siteFile << "layer l" << i << " \"Layer " << i << "\" 1E88E5 relative\n";
    emptyLayerIds += " l" + std::to_string(i);
  }
  // The last three lines add 2,000 pipes, 2,000 valves and 1,000 manholes, all in the layer
  // "water". Build5000Placemarks divides by their sum, and SwitchLayers finds the layer by its
  // title "Water", so a change here affects both.
  siteFile << "team acme north \"North\" water" << emptyLayerIds << "\nidentity demo acme/north\n"
           << "pipe water \"Pipe\" 2000 0 0.08 0.2 1.2 -80 -80 80 -80\n"
           << "object water \"Valve\" 2000 0.08 0 Cylinder 0.3 0.3 1 -80 10\n"
           << "manhole water \"Manhole\" 1000 0.16 0 ManholeSymmetric 0.8 1.8 -80 20\n";
  return sitePath;
}

// Uses one application for four measurements in a row: building the placemarks, idle frames,
// changes of the display mode, and a move of the user. Only the building counts as the iteration
// time.
void Build5000Placemarks(benchmark::State& state) {
  for (auto _ : state) {
    const TemporaryFolder folder;
    RunningApplication application(CreateSiteWith5000Placemarks(folder));
    if (!application.RunUntilLogged("placemarks from server"))
      return state.SkipWithError("The placemarks did not come.");
    // Starts when the placemarks have been received, so the sign-in and the wait for the server
    // are not included. The function has no time limit and relies on the text to appear.
    const FrameTimes buildTimes = MeasureFramesUntilLogged(application, "End load scene");
    state.SetIterationTime(buildTimes.TotalMilliseconds / 1000);
    state.counters["longest_frame_ms"] = buildTimes.LongestMilliseconds;
    state.counters["us_per_placemark"] = buildTimes.TotalMilliseconds * 1000 / 5000;

    // These frames directly after the loading are not part of the idle time.
    application.Rig.RunFrames(30);
    constexpr int FRAME_COUNT = 300;
    state.counters["idle_frame_ms"] = MeasureFrameCpuMilliseconds(application, FRAME_COUNT) / FRAME_COUNT;

    auto& scene = SingletonOf<ISceneManager>();
    double longestModeChangeFrame = 0;
    // Each mode gets its own 400 frames, and the counter shows the longest of all 1,200.
    for (const SceneMode mode : {SceneMode::Projections, SceneMode::ProjectionsOnly, SceneMode::SmartProjections}) {
      scene.ChangeProjectionMode(mode);
      for (int i = 0; i < MODE_CHANGE_FRAME_COUNT; ++i)
        longestModeChangeFrame = std::max(longestModeChangeFrame, MeasureFrameCpuMilliseconds(application));
    }
    state.counters["longest_frame_mode_change_ms"] = longestModeChangeFrame;

    // Moves the user by 50 m, so that the next placemarks are loaded.
    TruePose phonePose = application.Phone->Walk->CurrentPose();
    phonePose.Position += Vector3(50, 0, 0);
    application.Phone->Walk->PlacePhone(phonePose);
    // This text must not be in the log before the move. Otherwise the loop in
    // MeasureFramesUntilLogged() would not run at all, and the result would be 0.
    state.counters["longest_frame_walking_ms"] =
        MeasureFramesUntilLogged(application, "Scene preload end").LongestMilliseconds;
  }
}
// With UseManualTime(), the value of SetIterationTime() is reported. The time of the whole loop
// body would include the start of the application.
BENCHMARK(Build5000Placemarks)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

// Returns true if a pipe has a vertex within 12 m of the user.
bool IsPipeNearUser() {
  constexpr float MAX_PIPE_DISTANCE = 12;
  const Vector3 cameraPosition = MainCamera().Position();
  return std::ranges::any_of(
      SingletonOf<PlacemarksManager>().GetAllPlacemasks(), [&](const PlacemarkRefPtr& placemark) {
        const SceneObject& placemarkObject = placemark->Placemark();
        const auto* pipe = placemarkObject.Get<AbstractLineRenderer>();
        // A placemark without a line renderer gives a null pointer here and is skipped. The
        // vertices are read only after the pipe is built.
        return pipe && pipe->IsBuilt() && std::ranges::any_of(pipe->Vertices(), [&](const Vector3& vertex) {
                 const Vector3 offsetFromCamera = placemarkObject.ToWorld(vertex) - cameraPosition;
                 // Only the horizontal distance counts, so the depth of the pipe and the height of
                 // the phone do not matter. A vertex that is 9 m away in x and 7 m in z has a
                 // distance of 11.4 m and is near.
                 return std::hypot(offsetFromCamera.x, offsetFromCamera.z) <= MAX_PIPE_DISTANCE;
               });
      });
}

// Returns the memory that the program has allocated and not yet freed. glibc counts large blocks
// with their own memory mapping separately in hblkhd, so uordblks alone would miss them.
double HeapKilobytes() {
  const auto heapStatistics = mallinfo2();
  return static_cast<double>(heapStatistics.uordblks + heapStatistics.hblkhd) / 1024;
}

// The user walks 200 m along a street. There are always 10,000 placemarks round the user. The argument is the number of
// frames a second.
void WalkDenseStreet(benchmark::State& state) {
  constexpr double WALK_START_SECONDS = 100, WALK_END_SECONDS = 254;  // as in dense-street.scenario
  // Time that passes on the virtual clock in each frame. The measured 154 s of the walk are about
  // 2,310 frames at 15 frames a second and 770 at 5.
  const double FRAME_SECONDS = 1.0 / static_cast<double>(state.range(0));
  for (auto _ : state) {
    const auto scenarioFolder = ResourceFolder().parent_path() / "scenarios";
    RunningApplication application(scenarioFolder / "dense-street.site", scenarioFolder / "dense-street.scenario",
                                   R"({"GnssMode": 2, "StartState": 1})");
    if (!application.RunUntilLogged("Start load scene")) return state.SkipWithError("The scene does not load.");
    const SimulatedWalk& walk = *application.Phone->Walk;
    // The memory in use when the loading starts. It is subtracted later, so that only the growth
    // is divided among the placemarks.
    const double heapKilobytesBefore = HeapKilobytes();
    double kilobytesPerPlacemark = 0;
    double firstPipeShownAt = 0, secondsWithoutPipe = 0, longestSecondsWithoutPipe = 0, secondsSinceLastPipe = 0,
           totalMilliseconds = 0;
    std::size_t minPlacemarkCount = SIZE_MAX;
    // All frames are searched for the first pipe, but those before WALK_START_SECONDS do not count
    // for the other results.
    while (walk.ElapsedSeconds() < WALK_END_SECONDS) {
      const double frameMilliseconds = MeasureCpuMilliseconds([&] { application.Rig.RunFrames(1, FRAME_SECONDS); });
      const bool isPipeNear = IsPipeNearUser();
      if (firstPipeShownAt == 0 && isPipeNear) firstPipeShownAt = walk.ElapsedSeconds();
      if (walk.ElapsedSeconds() < WALK_START_SECONDS) continue;
      // Measured only once, in the first counted frame, as 0 means that there is no value yet. The
      // result includes everything that was allocated since the loading started, not just the
      // placemarks themselves.
      if (kilobytesPerPlacemark == 0)
        kilobytesPerPlacemark = (HeapKilobytes() - heapKilobytesBefore) /
                                static_cast<double>(SingletonOf<PlacemarksManager>().GetAllPlacemasks().size());
      totalMilliseconds += frameMilliseconds;
      // Length of the current gap, which a frame with a pipe near the user sets back to 0. At 5
      // frames a second, three such frames without a pipe make a gap of 0.6 s. The next line adds
      // up all gaps, and the one after it keeps the longest.
      secondsSinceLastPipe = isPipeNear ? 0 : secondsSinceLastPipe + FRAME_SECONDS;
      secondsWithoutPipe += isPipeNear ? 0 : FRAME_SECONDS;
      longestSecondsWithoutPipe = std::max(longestSecondsWithoutPipe, secondsSinceLastPipe);
      minPlacemarkCount = std::min(minPlacemarkCount, SingletonOf<PlacemarksManager>().GetAllPlacemasks().size());
    }
    state.SetIterationTime(totalMilliseconds / 1000);
    state.counters["first_pipe_s"] = firstPipeShownAt;
    state.counters["without_pipe_s"] = secondsWithoutPipe;
    state.counters["longest_without_pipe_s"] = longestSecondsWithoutPipe;
    state.counters["fewest_placemarks"] = static_cast<double>(minPlacemarkCount);
    state.counters["kb_per_placemark"] = kilobytesPerPlacemark;
  }
}
BENCHMARK(WalkDenseStreet)
    ->ArgName("fps")
    ->Arg(15)
    ->Arg(5)
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

// Creates the site of the dense street with placemarkCount placemarks round the user.
std::filesystem::path CreateDenseSite(const TemporaryFolder& folder, int placemarkCount) {
  const auto scenarioFolder = ResourceFolder().parent_path() / "scenarios";
  // The spacing and the number of positions change in opposite directions, so the street keeps its
  // length of about 480 m. For 5,000 placemarks the spacing is 1.9 m with 252 positions, and for
  // 20,000 it is 0.475 m with 1,010. For 10,000 the result is 505 and 0.95, as in the original
  // text.
  const double placemarkSpacing = 0.95 * 10000 / placemarkCount;  // metres; 0.95 m for 10,000 placemarks
  std::string siteDescription = ReadFile(scenarioFolder / "dense-street.site");
  // The new site file is in another folder, so the name of the street is replaced by its path in
  // the scenario folder.
  siteDescription = Replace(siteDescription, "street dense", "street " + (scenarioFolder / "dense").string());
  // The text to replace must match the numbers in dense-street.site exactly, including the spaces.
  return folder.Write("dense.site", Replace(siteDescription, " 505 0.95 ",
                                            Format(" {0} {1} ", int(480 / placemarkSpacing), placemarkSpacing)));
}

// The user walks with a receiver. Measures frames, including drawing: first while all placemarks are complete, then
// while the next placemarks are loaded. The environment variable GALLIUM_NOOP=1 skips the work of the software driver.
void WalkWithReceiver(benchmark::State& state) {
  constexpr double FRAME_SECONDS = 1.0 / 30;
  for (auto _ : state) {
    const TemporaryFolder folder;
    // The user stands still until 150 s and then moves from -100 to -22 by 210 s, which is 78 m at
    // 1.3 m/s. The limits in the loops below depend on these times.
    const auto scenarioPath = folder.Write("walk.scenario",
                                           "site 51.50070 -0.12460 46.0\nslope 0.03 -0.004\nwalk 0 -100 0 90 20\n"
                                           "walk 150 -100 0 90 20\nwalk 210 -22 0 90 20\nar-drift 0.0005 0.005\n"
                                           "location 0.03 0.4 1\ncompass 0.3 0\ngnss \"Rover 7\" 0.02 0.15 10\n");
    RunningApplication application(CreateDenseSite(folder, static_cast<int>(state.range(0))), scenarioPath,
                                   R"({"GnssMode": 2, "StartState": 1})");
    const OffscreenContext offscreenContext(540, 1140);
    if (!application.RunUntilLogged("End load scene")) return state.SkipWithError("The scene does not load.");
    // Passes the time until 145 s in large steps of 0.3 s, without drawing or measuring.
    SimulatedWalk& walk = *application.Phone->Walk;
    while (walk.ElapsedSeconds() < 145) application.Rig.RunFrames(1, 0.3);
    std::vector<double> idleFrameMilliseconds, loadingFrameMilliseconds;
    while (walk.ElapsedSeconds() < 210) {
      const double frameMilliseconds = MeasureCpuMilliseconds([&] {
        application.Rig.RunFrames(1, FRAME_SECONDS);
        DrawFrame(PaintCanvases());
      });
      // The frames between 145 s and 150 s are drawn but not counted, so the first drawing of the
      // scene does not distort the results. After that, frames count as idle until the first
      // preload starts, and as loading from then until the end of the walk.
      if (walk.ElapsedSeconds() > 150)
        (application.Rig.LogCount("Scene preload start") > 0 ? loadingFrameMilliseconds : idleFrameMilliseconds)
            .push_back(frameMilliseconds);
    }
    const auto reportFrameTimes = [&](const std::string& counterPrefix, std::vector<double>& frameMilliseconds) {
      // The lines below read elements by index and the last element, which an empty list does not
      // have.
      if (frameMilliseconds.empty()) return state.SkipWithError("There were no frames.");
      std::ranges::sort(frameMilliseconds);
      // The list is sorted, so a position in it is a rank. Of 200 frames, the median is at index
      // 100 and the 99th percentile at index 198.
      state.counters[counterPrefix + "_median_ms"] = frameMilliseconds[frameMilliseconds.size() / 2];
      state.counters[counterPrefix + "_99th_ms"] = frameMilliseconds[frameMilliseconds.size() * 99 / 100];
      state.counters[counterPrefix + "_longest_ms"] = frameMilliseconds.back();
    };
    reportFrameTimes("idle", idleFrameMilliseconds);
    reportFrameTimes("loading", loadingFrameMilliseconds);
    state.counters["placemarks"] = static_cast<double>(SingletonOf<PlacemarksManager>().GetAllPlacemasks().size());
    // Only the idle frames count as the iteration time. Their order has changed by the sorting,
    // but this does not matter for the sum.
    state.SetIterationTime(std::reduce(idleFrameMilliseconds.begin(), idleFrameMilliseconds.end()) / 1000);
  }
}
BENCHMARK(WalkWithReceiver)->Arg(5000)->Arg(20000)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

// Measures frames with 5,000 placemarks, including drawing: first in the scene, then while the map covers the scene.
void DrawBehindMap(benchmark::State& state) {
  for (auto _ : state) {
    const TemporaryFolder folder;
    RunningApplication application(CreateSiteWith5000Placemarks(folder));
    const OffscreenContext offscreenContext(540, 1140);
    if (!application.RunUntilLogged("End load scene")) return state.SkipWithError("The scene does not load.");
    // Runs the same 100 frames twice and returns the mean of the second run. It is called once for
    // the scene and once for the map, so each view has its own unmeasured run first.
    const auto measureMeanFrameMilliseconds = [&] {
      constexpr int FRAME_COUNT = 100;
      const auto runAndDrawFrames = [&] {
        for (int i = 0; i < FRAME_COUNT; ++i) {
          application.Rig.RunFrames();
          DrawFrame(PaintCanvases());
        }
      };
      runAndDrawFrames();  // not measured, because it also uploads new meshes and textures
      return MeasureCpuMilliseconds(runAndDrawFrames) / FRAME_COUNT;
    };
    const double sceneFrameMilliseconds = measureMeanFrameMilliseconds();
    SingletonOf<MobileMainSceneManager>().TriggerEvent(MainSceneEvent::OpenMapRequested);
    // The event only requests the map. Without this wait, frames of the change between the views
    // would be measured too.
    if (!application.RunUntilLogged("Transit to state Map")) return state.SkipWithError("The map does not open.");
    const double mapFrameMilliseconds = measureMeanFrameMilliseconds();
    // The sum of one average frame of each view, not the total of the 200 measured frames.
    state.SetIterationTime((sceneFrameMilliseconds + mapFrameMilliseconds) / 1000);
    state.counters["scene_frame_ms"] = sceneFrameMilliseconds;
    state.counters["map_frame_ms"] = mapFrameMilliseconds;
  }
}
BENCHMARK(DrawBehindMap)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

// Opens a menu of 200 layers, scrolls it, and switches the layer with all 5,000 placemarks off and on again.
void SwitchLayers(benchmark::State& state) {
  for (auto _ : state) {
    const TemporaryFolder folder;
    // The 199 empty layers and the water layer together make the 200 entries of the menu.
    RunningApplication application(CreateSiteWith5000Placemarks(folder, 199));
    if (!application.RunUntilLogged("End load scene")) return state.SkipWithError("The scene does not load.");
    application.Rig.RunFrames(60);
    double longestOpeningFrame = 0, longestScrollingFrame = 0, longestSwitchingFrame = 0;
    // Raises the given maximum if one of the frames takes longer. The value is not reset, so it
    // covers both passes of the loop below. prepareFrame runs before the measurement of each frame
    // and gets the progress from 0 to just below 1: frame 30 of 60 gets 0.5.
    const auto measureLongestFrame = [&](double& longestFrameMilliseconds, int frameCount,
                                         const std::function<void(float)>& prepareFrame = {}) {
      for (int i = 0; i < frameCount; ++i) {
        if (prepareFrame) prepareFrame(static_cast<float>(i) / static_cast<float>(frameCount));
        longestFrameMilliseconds = std::max(longestFrameMilliseconds, MeasureCpuMilliseconds([&] {
                                              application.Rig.RunFrames();
                                              PaintCanvases();
                                            }));
      }
    };
    // Each pass inverts the toggle, so the second pass restores the state from before the first.
    for (int i = 0; i < 2; ++i) {
      SingletonOf<MobileMainSceneManager>().TriggerEvent(MainSceneEvent::SceneLayersMenuRequested);
      measureLongestFrame(longestOpeningFrame, 10);
      // The menu must be open before its objects are looked up, so this comes after the opening
      // frames.
      const std::string panelPath = "/DynamicObjects/SceneLayersMenu/Screen/Panel/";
      auto& layerList = *FindObject(panelPath + "Layers")->Get<ScrollView>();
      measureLongestFrame(longestScrollingFrame, 60, [&](float scrollRatio) {
        layerList.SetNormalisedPosition({0, scrollRatio});
      });
      auto& waterToggle = *FindObject(panelPath + "Layers/Content/Water")->Get<Toggle>();
      waterToggle.SetOn(!waterToggle.IsOn());
      FindObject(panelPath + "Close")->Get<Button>()->Click();
      // The toggle and the click on the close button are handled outside the measurement. What
      // they cause in the following 400 frames is measured.
      measureLongestFrame(longestSwitchingFrame, 400);
    }
    // The sum of the three longest frames. It is a value for comparison and not the duration of
    // the test.
    state.SetIterationTime((longestOpeningFrame + longestScrollingFrame + longestSwitchingFrame) / 1000);
    state.counters["longest_frame_opening_ms"] = longestOpeningFrame;
    state.counters["longest_frame_scrolling_ms"] = longestScrollingFrame;
    state.counters["longest_frame_switching_ms"] = longestSwitchingFrame;
  }
}
BENCHMARK(SwitchLayers)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

// Measures the longest frame while each tool opens and closes, for the first and for the second time. The argument is
// the number of placemarks.
void OpenTools(benchmark::State& state) {
  using enum MainSceneEvent;
  constexpr double TOOL_CHANGE_SECONDS = 2;  // enough for a tool to open or close
  // Each tool has the event that opens it and the event that closes it. The name becomes a part of
  // the counter's name, such as "first_note_ms".
  constexpr struct {
    const char* Name;
    MainSceneEvent OpeningEvent, ClosingEvent;
  } tools[]{{"note", ReportRequested, ExitReport},
            {"tag", TagCreationRequested, CloseTagCreationRequested},
            {"object", DataCollectionRequested, CloseDataCollectionRequested},
            {"pit", PitViewRequested, DestroyPitViewRequested},
            {"menu", ShowMainMenuRequested, HideMainMenuRequested}};
  for (auto _ : state) {
    const TemporaryFolder folder;
    const auto scenarioPath = folder.Write("stand.scenario", "site 51.50070 -0.12460 46.0\nwalk 0 -100 0 90 20\n");
    RunningApplication application(CreateDenseSite(folder, static_cast<int>(state.range(0))), scenarioPath,
                                   R"({"GnssMode": 2, "StartState": 1})");
    if (!application.RunUntilLogged("End load scene")) return state.SkipWithError("The scene does not load.");
    application.Rig.RunFrames(100);
    double totalMilliseconds = 0;
    // Both rounds use the same application. Work that a tool needs only once therefore appears in
    // the first round, and the second round shows what remains.
    for (const char* counterPrefix : {"first_", "again_"})
      for (const auto& [toolName, openingEvent, closingEvent] : tools) {
        // One maximum for opening and closing together, so the counter does not show which of them
        // took longer.
        double longestFrameMilliseconds = 0;
        for (const MainSceneEvent event : {openingEvent, closingEvent}) {
          SingletonOf<MobileMainSceneManager>().TriggerEvent(event);
          // The limit is on the virtual clock, so the number of frames does not depend on the
          // speed of the computer.
          const double endSeconds = application.Rig.Clock().MonotonicSeconds() + TOOL_CHANGE_SECONDS;
          while (application.Rig.Clock().MonotonicSeconds() < endSeconds)
            longestFrameMilliseconds = std::max(longestFrameMilliseconds, MeasureFrameCpuMilliseconds(application));
        }
        state.counters[counterPrefix + std::string(toolName) + "_ms"] = longestFrameMilliseconds;
        totalMilliseconds += longestFrameMilliseconds;
      }
    state.SetIterationTime(totalMilliseconds / 1000);
    state.counters["placemarks"] = static_cast<double>(SingletonOf<PlacemarksManager>().GetAllPlacemasks().size());
  }
}
BENCHMARK(OpenTools)->Arg(5000)->Arg(20000)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

// Placemarks are clipped to a square round the user. Loads a shore that crosses the edge of this square 5,000 times,
// and a lake with 8,000 vertices.
void LoadShore(benchmark::State& state) {
  for (auto _ : state) {
    const TemporaryFolder folder;
    const auto sitePath = CreateSiteWith5000Placemarks(folder);
    std::ofstream siteFile(sitePath, std::ios::app);
    // The file is still without these two areas, so they are appended. The first points of the
    // shore are followed by a zigzag, and the last point is at 110 200.
    siteFile << "area water \"Shore\" 1 0 0 0.1 -110 200";
    // Each step adds one point at 125 and one at 115, on both sides of the square's edge. The
    // first pair is -110 125 and -109.956 115. The 2,500 steps of 0.088 m cover the 220 m from
    // -110 to 110.
    for (int i = 0; i < 2500; ++i) siteFile << ' ' << -110 + i * 0.088 << " 125 " << -110 + (i + 0.5) * 0.088 << " 115";
    siteFile << " 110 200\narea water \"Lake\" 1 0 0 0.1";
    for (int i = 0; i < 8000; ++i) {
      // The radius alternates between 50 and 50.05, so the outline is a fine zigzag instead of a
      // smooth circle. Neighbouring vertices are about 0.04 m apart along the circle.
      const double angle = i * 2 * std::numbers::pi / 8000, radius = i % 2 == 0 ? 50 : 50.05;
      siteFile << ' ' << radius * std::sin(angle) << ' ' << radius * std::cos(angle);
    }
    siteFile << '\n';
    // Writes the buffered text to the file before the application reads it.
    siteFile.close();
    RunningApplication application(sitePath);
    if (!application.RunUntilLogged("Start load scene")) return state.SkipWithError("The scene does not load.");
    double longestFrameMilliseconds = 0, totalMilliseconds = 0;
    // The comparison gives 0 or 1, so the counter stays at 60 until the loading ends and then
    // falls by one for each frame. The last measured frames are the one in which the text appears
    // and the 59 after it. So late work for the two areas is included.
    for (int remainingFrames = 60; remainingFrames > 0;
         remainingFrames -= application.Rig.LogCount("End load scene") > 0) {
      const double frameMilliseconds = MeasureFrameCpuMilliseconds(application);
      longestFrameMilliseconds = std::max(longestFrameMilliseconds, frameMilliseconds);
      totalMilliseconds += frameMilliseconds;
    }
    state.SetIterationTime(totalMilliseconds / 1000);
    state.counters["longest_frame_ms"] = longestFrameMilliseconds;
  }
}
BENCHMARK(LoadShore)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

// Measures the time from the start of the application until it has received the first placemarks. Also measures each
// step: the start, the sign-in, the calibration and the loading.
void StartToFirstPlacemark(benchmark::State& state) {
  for (auto _ : state) {
    // The clock starts before the application is created, because its constructor already does a
    // part of the work. Elapsed time also includes waiting and the work of other threads, which
    // processor time of this thread would leave out.
    const auto startTime = Clock::now();
    RunningApplication application;
    const double startedAt = MillisecondsSince(startTime);
    // Each text marks the end of one step, so the waits must stay in the order in which the
    // application logs them.
    application.RunUntilLogged("Transit to state LocalAuthentication");
    const double signedInAt = MillisecondsSince(startTime);
    application.RunUntilLogged("Start load scene");
    const double calibratedAt = MillisecondsSince(startTime);
    application.RunUntilLogged("placemarks from server");
    const double placemarksLoadedAt = MillisecondsSince(startTime);
    state.SetIterationTime(placemarksLoadedAt / 1000);
    // All times are measured from the same start, so each step is the difference from the time
    // before it. Times of 100, 250, 400 and 700 ms give steps of 100, 150, 150 and 300 ms, which
    // add up to the total.
    state.counters["start_ms"] = startedAt;
    state.counters["sign_in_ms"] = signedInAt - startedAt;
    state.counters["calibration_ms"] = calibratedAt - signedInAt;
    state.counters["load_ms"] = placemarksLoadedAt - calibratedAt;
  }
}
BENCHMARK(StartToFirstPlacemark)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace plom

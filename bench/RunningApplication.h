// The complete application on a simulated phone with a virtual clock. The user is signed in to a demo organisation.
#pragma once

#include <ctime>

#include "StartApplication.h"
#include "TemporaryFolder.h"

namespace plom {

struct RunningApplication {
  // If a path is empty, the demo's own site or scenario is used. `options` is the content of the file options.json.
  explicit RunningApplication(const std::filesystem::path& site = {}, const std::filesystem::path& scenario = {},
                              const std::string& options = {})
      : Server({.Site = site}) {
    if (!options.empty()) Folder.Write("options.json", options);
    PhoneSetup setup{.DataFolder = Folder.Path,
                     .StartLink = "dranokplom://open?action=signin&token=demo&company-slug=acme&team-slug=north"};
    if (!scenario.empty()) setup.ScenarioPath = scenario;
    PrepareApplication(Server, TimeServer);
    StartApplication(Rig, Phone, setup);
  }
  // Runs frames until the log has this text. Returns false if that takes more than 300 s on the virtual clock.
  bool RunUntilLogged(std::string_view logText) {
    return Rig.RunUntil([&] { return Rig.LogCount(logText) > 0; }, 300);
  }

  const TemporaryFolder Folder;
  DemoServer Server;
  const SimulatedTimeServer TimeServer;
  TestRig Rig{20};
  std::unique_ptr<SimulatedPhone> Phone;
};

// Returns the processor time that this thread needs for the action, without waiting times.
template <class Action>
double CpuMillisecondsOf(Action&& action) {
  const auto cpuMilliseconds = [] {
    timespec time{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) / 1e6;
  };
  const double start = cpuMilliseconds();
  action();
  return cpuMilliseconds() - start;
}
inline double CpuMillisecondsOfFrames(RunningApplication& application, int frameCount = 1) {
  return CpuMillisecondsOf([&] { application.Rig.RunFrames(frameCount); });
}

// Milliseconds of processor time: for the longest frame, and for all frames until the log has a given text.
struct FrameTimes {
  double Longest = 0, Total = 0;
};
inline FrameTimes MeasureFramesUntilLogged(RunningApplication& application, std::string_view logText) {
  FrameTimes times;
  while (application.Rig.LogCount(logText) == 0) {
    const double milliseconds = CpuMillisecondsOfFrames(application);
    times.Longest = std::max(times.Longest, milliseconds);
    times.Total += milliseconds;
  }
  return times;
}

}  // namespace plom

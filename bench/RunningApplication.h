// The complete application on a simulated phone with a virtual clock. The user is signed in to a demo organisation.
#pragma once

#include <ctime>

#include "StartApplication.h"
#include "TemporaryFolder.h"

namespace plom {

struct RunningApplication {
  // If a path is empty, the demo's own site or scenario is used. optionsJson is the content of options.json.
  explicit RunningApplication(const std::filesystem::path& sitePath = {},
                              const std::filesystem::path& scenarioPath = {}, const std::string& optionsJson = {})
      : Server({.SitePath = sitePath}) {
    if (!optionsJson.empty()) Folder.Write("options.json", optionsJson);
    PhoneSetup phoneSetup{.DataFolder = Folder.Path,
                          .StartLink = "dranokplom://open?action=signin&token=demo&company-slug=acme&team-slug=north"};
    if (!scenarioPath.empty()) phoneSetup.ScenarioPath = scenarioPath;
    PrepareApplication(Server, TimeServer);
    StartApplication(Rig, Phone, phoneSetup);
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
double MeasureCpuMilliseconds(Action&& action) {
  const auto readCpuMilliseconds = [] {
    timespec time{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) / 1e6;
  };
  const double cpuMillisecondsAtStart = readCpuMilliseconds();
  action();
  return readCpuMilliseconds() - cpuMillisecondsAtStart;
}
inline double MeasureFrameCpuMilliseconds(RunningApplication& application, int frameCount = 1) {
  return MeasureCpuMilliseconds([&] { application.Rig.RunFrames(frameCount); });
}

// Processor time of the longest frame, and of all frames together.
struct FrameTimes {
  double LongestMilliseconds = 0, TotalMilliseconds = 0;
};
inline FrameTimes MeasureFramesUntilLogged(RunningApplication& application, std::string_view logText) {
  FrameTimes frameTimes;
  while (application.Rig.LogCount(logText) == 0) {
    const double frameMilliseconds = MeasureFrameCpuMilliseconds(application);
    frameTimes.LongestMilliseconds = std::max(frameTimes.LongestMilliseconds, frameMilliseconds);
    frameTimes.TotalMilliseconds += frameMilliseconds;
  }
  return frameTimes;
}

}  // namespace plom

// The whole application on the simulated phone and a virtual clock, signed in to a demo organisation.
#pragma once

#include <ctime>

#include "StartApplication.h"
#include "TemporaryFolder.h"

namespace plom {

struct RunningApplication {
  // Without a site or a scenario, those of the demo; the options are the text of their file.
  explicit RunningApplication(const std::filesystem::path& site = {}, const std::filesystem::path& scenario = {},
                              const std::string& options = {})
      : Server({.Site = site}) {
    if (!options.empty()) Folder.Write("options.json", options);
    PhoneSetup setup{.Data = Folder.Path,
                     .Link = "dranokplom://open?action=signin&token=demo&company-slug=acme&team-slug=north"};
    if (!scenario.empty()) setup.Site = scenario;
    UseOrganisation(Server, TimeServer);
    StartApplication(Rig, Phone, setup);
  }
  bool RunUntil(std::string_view log) {
    return Rig.RunUntil([&] { return Rig.LogCount(log) > 0; }, 300);
  }

  const TemporaryFolder Folder;
  DemoServer Server;
  const SimulatedTimeServer TimeServer;
  TestRig Rig{20};
  std::unique_ptr<SimulatedPhone> Phone;
};

// Milliseconds of the main thread's own work, without what it waits for.
template <class Work>
double WorkOf(Work&& work) {
  const auto now = [] {
    timespec time{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) / 1e6;
  };
  const double before = now();
  work();
  return now() - before;
}
inline double WorkOfFrames(RunningApplication& application, int frames = 1) {
  return WorkOf([&] { application.Rig.RunFrames(frames); });
}

// The same of the longest frame and of all, until the log has the text.
struct FramesWork {
  double Longest = 0, All = 0;
};
inline FramesWork WorkUntil(RunningApplication& application, std::string_view log) {
  FramesWork work;
  while (application.Rig.LogCount(log) == 0) {
    const double milliseconds = WorkOfFrames(application);
    work.Longest = std::max(work.Longest, milliseconds);
    work.All += milliseconds;
  }
  return work;
}

}  // namespace plom

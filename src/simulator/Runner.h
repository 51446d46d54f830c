// Runs an application on the simulated phone: in a window, or as a script without a display.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "Script.h"

namespace plom {

struct RunnerOptions {
  bool IsHeadless = false;  // no window
  bool IsFast = false;      // on the virtual clock
  std::filesystem::path Scenario, Script;
  std::filesystem::path Out = "out";
  std::filesystem::path Data;  // the phone's data folder; empty: the user's own
  std::string Server;          // the organisation's address; empty: as configured
  std::string Link;            // the deep link that starts the application
  std::string Page;            // one of the program's pages, or empty
  double FramesPerSecond = 30;
  std::optional<unsigned> FrameTimeSeed;  // of frames of 8 to 100 ms, in place of even ones
  std::vector<std::string> Switches;      // those of the program's own that are set
};

struct PhoneProgram {
  std::string Purpose;                                        // a sentence for --help
  std::vector<std::string> Pages;                             // the command line may name one
  std::vector<std::pair<std::string, std::string>> Switches;  // options of its own, such as --calibrated, explained
  std::function<void(const RunnerOptions&)> BuildScene;
  // Gives the phone further sensors, which read their own lines of its scenario.
  std::function<void(SimulatedPhone&)> AddSensors;
  std::vector<ScriptCommand> Commands;  // of its scripts
};

// Makes the phone and the engine, lets the program build its scene, and runs until it quits or the script ends. The
// result is the process's exit code: 0, 1 when the script fails, 2 for a mistake on the command line or in a file.
int RunOnPhone(int argumentCount, char** arguments, const PhoneProgram& program);

}  // namespace plom

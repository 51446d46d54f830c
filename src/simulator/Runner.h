// Runs an application on the simulated phone, in a window or controlled by a script.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "Script.h"

namespace plom {

struct RunnerOptions {
  bool IsHeadless = false;
  bool UsesVirtualClock = false;  // runs as fast as possible
  std::filesystem::path ScenarioPath, ScriptPath;
  std::filesystem::path OutputFolder = "out";
  std::filesystem::path DataFolder;  // the phone's data folder. Empty: a folder in the user's home
  std::string ServerUrl;             // the organisation's address. Empty: the configured one
  std::string StartLink;             // the deep link that starts the application
  std::string PageName;              // one of PhoneProgram::PageNames. Empty: the program chooses one
  double FramesPerSecond = 30;
  std::optional<unsigned> FrameTimeSeed;  // if set, frames take random times of 8 to 100 ms
  std::vector<std::string> Switches;      // program switches from the command line, such as --calibrated
};

struct PhoneProgram {
  std::string Purpose;                 // one sentence for --help
  std::vector<std::string> PageNames;  // the command line may contain one of these names, to open that page
  // Names and descriptions of the program's own options, such as --calibrated.
  std::vector<std::pair<std::string, std::string>> Switches;
  std::function<void(const RunnerOptions&)> BuildScene;
  // Adds sensors to the phone. They read their own lines of the scenario.
  std::function<void(SimulatedPhone&)> AddSensors;
  std::vector<ScriptCommand> ScriptCommands;  // the program's own commands for scripts
};

// Creates the phone and the engine, builds the program's scene, and runs until the application quits, the script ends
// or the window is closed. Returns the exit code of the process: 0, 1 if the script fails, or 2 for an error on the
// command line or in a file.
int RunOnPhone(int argumentCount, char** arguments, const PhoneProgram& program);

}  // namespace plom

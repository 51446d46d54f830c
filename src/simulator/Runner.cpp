/*
 * Turns the command line into options, builds the simulated phone with its script, window and
 * engine, and drives them frame by frame. RunOnPhone() calls ReadOptions() and then Run(), whose
 * loop advances the clock, handles window events, steps the script, runs one engine frame and
 * shows it. FrameTimeGenerator decides how much time each frame takes, and LogFile records the log
 * during the whole run. Errors travel as exceptions to RunOnPhone(), which turns them into a
 * message and an exit code.
 */
#include "Runner.h"

#include <cmath>
#include <cstdio>
#include <map>
#include <random>
#include <thread>

#include "Clock.h"
#include "Engine.h"
#include "EngineLog.h"
#include "Files.h"
#include "Gestures.h"
#include "Graphics.h"
#include "Http.h"
#include "Localisation.h"
#include "ScreenPictures.h"
#include "Script.h"
#include "SimulatedPhone.h"
#include "SoftKeyboard.h"
#include "Text.h"
#include "Widgets.h"
#include "Window.h"

namespace plom {
namespace {

constexpr double MAX_CLOCK_PAUSE_SECONDS = 20;  // real seconds for which one request can pause the virtual clock
constexpr const char* OPTIONS_HELP = R"(  --scenario FILE   the site, the walk and the sensors (default: an empty site)
  --script FILE     commands that control the phone
  --headless        no window
  --fast            use a virtual clock, and run as fast as possible
  --out DIR         folder for pictures, dumps and log.txt (default: out)
  --rate N          frames per second (default: 30)
  --uneven SEED     random frame times of 8 to 100 ms, the same for the same seed
  --data DIR        the phone's data folder (default: in your home folder)
  --server URL      the organisation's address
  --link URL        the deep link that starts the application
In the window, the left mouse button touches the screen. With Ctrl, a second touch mirrors the first one. The right
button turns the camera. W A S D walk, Q E tilt the phone, R rotates it by 90 degrees.
Commands of a script, one per line:
)";

// Pads the names of the program's switches to 18 characters, so that their descriptions line up
// with those in OPTIONS_HELP. For example, "--calibrated" has 12 characters and gets 6 spaces. A
// longer name still gets one space.
std::string Usage(const char* path, const PhoneProgram& program) {
  std::string usage = std::filesystem::path(path).filename().string() + (program.PageNames.empty() ? "" : " [PAGE]") +
                      " [OPTIONS]\n" + program.Purpose + "\n";
  if (!program.PageNames.empty()) usage += "Pages: " + Join(program.PageNames, ", ") + "\n";
  for (const auto& [name, description] : program.Switches)
    usage += "  " + name + std::string(std::max(1, 18 - static_cast<int>(name.size())), ' ') + description + "\n";
  return usage + OPTIONS_HELP + Script::Usage(program.ScriptCommands);
}

std::filesystem::path UserDataFolder() {
  const char* dataHome = std::getenv("XDG_DATA_HOME");
  const char* home = std::getenv("HOME");
  return dataHome ? std::filesystem::path(dataHome) / "plom"
                  : std::filesystem::path(home ? home : ".") / ".local/share/plom";
}

// Succeeds if the folder exists already. Missing parent folders are created too.
void CreateFolder(const std::filesystem::path& folder) {
  std::error_code error;
  std::filesystem::create_directories(folder, error);
  if (error) throw std::runtime_error("Cannot create the folder " + folder.string() + ": " + error.message() + ".");
}

// Both limits are allowed. Text that is not a number and a number outside the limits give the same
// error, which names the option.
double ReadNumberOption(const std::string& option, const std::string& text, double minimum, double maximum) {
  const auto number = ParseDouble(text);
  if (number && *number >= minimum && *number <= maximum) return *number;
  throw std::invalid_argument(
      Format("{0} needs a number from {1} to {2}, not \"{3}\".", option, minimum, maximum, text));
}

// Compares each argument with the built-in options first, then with the program's switches, then
// with its page names, so a switch or page with the name of a built-in option could not be
// reached. If an option or page is given twice, the last one counts.
RunnerOptions ReadOptions(int argumentCount, char** arguments, const PhoneProgram& program) {
  const std::vector<std::string>& pageNames = program.PageNames;
  RunnerOptions options;
  const std::map<std::string, std::filesystem::path*> pathOptions{{"--scenario", &options.ScenarioPath},
                                                                  {"--script", &options.ScriptPath},
                                                                  {"--out", &options.OutputFolder},
                                                                  {"--data", &options.DataFolder}};
  const std::map<std::string, std::string*> textOptions{{"--server", &options.ServerUrl},
                                                        {"--link", &options.StartLink}};
  for (int i = 1; i < argumentCount; ++i) {
    const std::string argument = arguments[i];
    // Moves i to the value, so that the loop does not read the value as an option. The next
    // argument is taken whatever it looks like: "--out --fast" writes to a folder named "--fast".
    const auto readValue = [&] {
      if (++i >= argumentCount) throw std::invalid_argument(argument + " needs a value.");
      return std::string(arguments[i]);
    };
    if (argument == "--headless")
      options.IsHeadless = true;
    else if (argument == "--fast")
      options.UsesVirtualClock = true;
    else if (argument == "--rate")
      options.FramesPerSecond = ReadNumberOption(argument, readValue(), 1, 1000);
    else if (argument == "--uneven")
      options.FrameTimeSeed = static_cast<unsigned>(ReadNumberOption(argument, readValue(), 0, 1e9));
    else if (const auto pathOption = pathOptions.find(argument); pathOption != pathOptions.end())
      *pathOption->second = readValue();
    else if (const auto textOption = textOptions.find(argument); textOption != textOptions.end())
      *textOption->second = readValue();
    else if (std::ranges::any_of(program.Switches,
                                 [&](const auto& programSwitch) { return programSwitch.first == argument; }))
      options.Switches.push_back(argument);
    else if (std::find(pageNames.begin(), pageNames.end(), argument) != pageNames.end())
      options.PageName = argument;
    else
      throw std::invalid_argument("There is no option " + (pageNames.empty() ? "" : std::string("or page ")) +
                                  argument + "; --help lists them.");
  }
  if (options.DataFolder.empty()) options.DataFolder = UserDataFolder();
  return options;
}

// Chooses how long each frame takes.
class FrameTimeGenerator {
 public:
  explicit FrameTimeGenerator(const RunnerOptions& options)
      : _evenFrameSeconds(1 / options.FramesPerSecond), _frameTimeSeed(options.FrameTimeSeed) {
    if (_frameTimeSeed) _randomGenerator.seed(*_frameTimeSeed);
  }
  // Returns the duration of the next frame in seconds. Without a seed, all frames are equally long. With a seed,
  // durations are random as on a busy phone: most frames are short, and a few are long.
  double NextFrameSeconds() {
    constexpr double MIN_FRAME_SECONDS = 0.008, MAX_FRAME_SECONDS = 0.1;
    if (!_frameTimeSeed) return _evenFrameSeconds;
    // Divides the generator's output directly, because the C++ standard fixes the sequence of
    // std::mt19937_64 for a seed, but not the results of its distributions. The ratio is from 0 to
    // 1.
    const double randomRatio = static_cast<double>(_randomGenerator()) / static_cast<double>(std::mt19937_64::max());
    // Spreads the durations evenly on a logarithmic scale. Ratio 0 gives 8 ms, 0.5 gives about 28
    // ms and 1 gives 100 ms, so half of the frames take less than 28 ms.
    return MIN_FRAME_SECONDS * std::pow(MAX_FRAME_SECONDS / MIN_FRAME_SECONDS, randomRatio);
  }

 private:
  double _evenFrameSeconds;
  std::optional<unsigned> _frameTimeSeed;
  std::mt19937_64 _randomGenerator;
};

// Writes all log entries to a file. If showsProblems is set, also prints warnings and errors in the terminal.
class LogFile {
 public:
  LogFile(std::filesystem::path path, bool showsProblems) : _logPath(std::move(path)) {
    SetConsoleLogEnabled(false);
    // Empties the log of an earlier run, because the handler below only appends.
    ReplaceFile(_logPath, "");
    _logSubscription = ListenToLog([this, showsProblems](const LogEntry& entry) {
      // Indexed by the value of LogKind, so the order must match that enum, and a new kind needs a
      // name here. The names have equal lengths to align the texts.
      constexpr std::array LOG_KIND_NAMES{"info   ", "WARNING", "ERROR  ", "FAILURE", "ASSERT "};
      const std::string logLine = FormatTime(entry.Time, "HH:mm:ss.fff ") +
                                  LOG_KIND_NAMES[static_cast<std::size_t>(entry.Kind)] + " " + entry.Text + "\n" +
                                  (entry.Kind == LogKind::Exception ? entry.Stack : "");
      const std::lock_guard lock(_mutex);
      AppendToFile(_logPath, logLine);
      if (showsProblems && entry.Kind != LogKind::Info) std::fputs(logLine.c_str(), stderr);
    });
  }

 private:
  std::filesystem::path _logPath;
  std::mutex _mutex;
  // Declared last, so that it is destroyed first, while the path and the mutex that the handler
  // uses still exist.
  Subscription _logSubscription;
};

// The order of these steps matters. The log comes first to record the setup, and the virtual clock
// comes before the phone, because a PhoneClock binds to the true clock in its constructor. Script,
// window and engine use the phone and are declared after it, so they are destroyed before it.
void Run(const RunnerOptions& options, const PhoneProgram& program, const std::function<void()>& onReady) {
  CreateFolder(options.OutputFolder);
  CreateFolder(options.DataFolder);
  const LogFile logFile(options.OutputFolder / "log.txt", !options.UsesVirtualClock);
  std::shared_ptr<VirtualClock> virtualClock;
  if (options.UsesVirtualClock)
    SetCurrentClock(virtualClock = std::make_shared<VirtualClock>(CurrentClock().UtcNow(), MAX_CLOCK_PAUSE_SECONDS));
  LoadLocalisation(ResourceFolder() / "Localisation");

  const Scenario scenario = options.ScenarioPath.empty() ? Scenario() : Scenario(options.ScenarioPath);
  SimulatedPhone phone(scenario, options.DataFolder, options.StartLink, !options.IsHeadless);
  if (program.AddSensors) program.AddSensors(phone);
  // Creating the script checks all its lines, so a mistake in the last line is reported before the
  // scene is built.
  std::unique_ptr<Script> script;
  if (!options.ScriptPath.empty())
    script = std::make_unique<Script>(options.ScriptPath, phone, options.OutputFolder, program.ScriptCommands,
                                      options.ServerUrl);
  Window window(options.IsHeadless, phone.Screen, phone.Touches, phone.Walk);
  if (!HasGraphics())
    std::fputs("This computer cannot draw, so there will be no pictures. The reason is in log.txt.\n", stderr);
  // Without a window and a script, nothing would control the phone or end the loop.
  if (!window.IsShown() && !script)
    throw std::runtime_error("There is no window, so the phone needs a script: add --script FILE, or use a display.");
  if (!script)
    // Stops the scenario's walk, because the user moves the phone.
    phone.Walk->PlacePhone(phone.Walk->CurrentSteadyPose());
  phone.Install(window.IsShown());

  Engine engine;
  // The handlers refer to local variables of Run(), which are declared before the engine and
  // therefore outlive it.
  engine.SetFrameHandlers({
      .ReadPhone = [&] { phone.Update(); },
      .HandleInput = HandleTouches,
      .LayOutAndDraw =
          [&] {
            const auto paintedCanvases = PaintCanvases();
            const bool needsFramePicture = script && script->WantsFramePicture() && HasGraphics();
            // Skips the drawing if no window shows this frame and no picture is needed. PaintCanvases() must run
            // anyway, because taps need the layout.
            if (!window.IsShown() && !needsFramePicture && !IsDrawingRequested()) return;
            if (!window.IsShown()) window.ResizeToPhoneScreen();
            phone.CameraFeed->DrawCameraImage();
            DrawFrame(paintedCanvases);
            if (needsFramePicture) script->SetFramePicture(CaptureScreen());
          },
  });
  phone.CameraFeed->Build(scenario);
  BuildSoftKeyboard(phone.Screen);
  program.BuildScene(options);
  // From here on, RunOnPhone() counts an exception as a failure of the script, not as bad input.
  onReady();

  FrameTimeGenerator frameTimeGenerator(options);
  bool isRunning = true;
  while (isRunning && !phone.System->HasQuit()) {
    const double frameStartedAt = CurrentClock().MonotonicSeconds(),
                 frameSeconds = frameTimeGenerator.NextFrameSeconds();
    // Advances the virtual clock. Waits while running requests and jobs pause this clock. Otherwise, the number of
    // frames during a request would depend on the computer's speed, and so would the pictures of a script.
    while (virtualClock && virtualClock->Advance(frameSeconds) == 0) {
    }
    // The script steps before the engine's frame, so the touches and states it sets are there when
    // this frame reads them. After the script's last step or the closing of the window, this frame
    // still runs to its end. If the window has been closed, the script does not step again.
    isRunning = window.HandleEvents() && (!script || script->Step());
    const glm::vec2 screenSizeBeforeFrame = phone.Screen->Size();
    engine.RunFrame();
    window.ShowFrame();  // after RunFrame, because photos are taken at the end of the frame
    if (phone.Screen->Size() != screenSizeBeforeFrame) window.ResizeToPhoneScreen();
    // Counts from the start of the frame, so the time spent on its work shortens the wait: at 30
    // frames per second, 10 ms of work leave about 23 ms.
    if (!virtualClock) CurrentClock().SleepUntil(frameStartedAt + frameSeconds);
  }
  engine.NotifyQuit();
  engine.RunFrame();  // runs actions that components have posted in OnQuit()
  // Checked after the last frame, so that components can finish their work in OnQuit() even if the
  // script is incomplete.
  if (script) script->ThrowIfNotCompleted();
}

}  // namespace

int RunOnPhone(int argumentCount, char** arguments, const PhoneProgram& program) {
  constexpr int SUCCESS = 0, SCRIPT_FAILED = 1, BAD_INPUT = 2;
  if (argumentCount > 1 && std::string_view(arguments[1]) == "--help") {
    std::fputs(Usage(arguments[0], program).c_str(), stdout);
    return SUCCESS;
  }
  // Holds the result if an exception comes now. It is BAD_INPUT while options, files and scene are
  // set up, SCRIPT_FAILED once Run() calls onReady, and SUCCESS only after Run() has returned.
  int exitCode = BAD_INPUT;
  RunnerOptions options;
  try {
    options = ReadOptions(argumentCount, arguments, program);
    Run(options, program, [&] { exitCode = SCRIPT_FAILED; });
    exitCode = SUCCESS;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    if (exitCode == SCRIPT_FAILED)
      std::fprintf(stderr, "The log is in %s.\n", (options.OutputFolder / "log.txt").c_str());
  }
  // Reached after success and failure alike. By now, Run() has destroyed its engine, script and
  // phone.
  StopHttp();
  SetCurrentClock(nullptr);
  return exitCode;
}

}  // namespace plom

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

constexpr double MAX_CLOCK_PAUSE_SECONDS = 20;  // real seconds for which the virtual clock waits for each request
constexpr const char* OPTIONS = R"(  --scenario FILE   the site, the walk and the sensors (default: an empty site)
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

std::string Usage(const char* path, const PhoneProgram& program) {
  std::string usage = std::filesystem::path(path).filename().string() + (program.Pages.empty() ? "" : " [PAGE]") +
                      " [OPTIONS]\n" + program.Purpose + "\n";
  if (!program.Pages.empty()) usage += "Pages: " + Join(program.Pages, ", ") + "\n";
  for (const auto& [name, description] : program.Switches)
    usage += "  " + name + std::string(std::max(1, 18 - static_cast<int>(name.size())), ' ') + description + "\n";
  return usage + OPTIONS + Script::Usage(program.Commands);
}

std::filesystem::path UserDataFolder() {
  const char* data = std::getenv("XDG_DATA_HOME");
  const char* home = std::getenv("HOME");
  return data ? std::filesystem::path(data) / "plom" : std::filesystem::path(home ? home : ".") / ".local/share/plom";
}

void CreateFolder(const std::filesystem::path& folder) {
  std::error_code error;
  std::filesystem::create_directories(folder, error);
  if (error) throw std::runtime_error("Cannot create the folder " + folder.string() + ": " + error.message() + ".");
}

double ReadNumber(const std::string& option, const std::string& text, double minimum, double maximum) {
  const auto number = ParseDouble(text);
  if (number && *number >= minimum && *number <= maximum) return *number;
  throw std::invalid_argument(
      Format("{0} needs a number from {1} to {2}, not \"{3}\".", option, minimum, maximum, text));
}

RunnerOptions ReadOptions(int count, char** arguments, const PhoneProgram& program) {
  const std::vector<std::string>& pages = program.Pages;
  RunnerOptions options;
  const std::map<std::string, std::filesystem::path*> paths{{"--scenario", &options.Scenario},
                                                            {"--script", &options.Script},
                                                            {"--out", &options.Out},
                                                            {"--data", &options.Data}};
  const std::map<std::string, std::string*> texts{{"--server", &options.Server}, {"--link", &options.Link}};
  for (int i = 1; i < count; ++i) {
    const std::string option = arguments[i];
    const auto value = [&] {
      if (++i >= count) throw std::invalid_argument(option + " needs a value.");
      return std::string(arguments[i]);
    };
    if (option == "--headless")
      options.IsHeadless = true;
    else if (option == "--fast")
      options.IsFast = true;
    else if (option == "--rate")
      options.FramesPerSecond = ReadNumber(option, value(), 1, 1000);
    else if (option == "--uneven")
      options.FrameTimeSeed = static_cast<unsigned>(ReadNumber(option, value(), 0, 1e9));
    else if (const auto path = paths.find(option); path != paths.end())
      *path->second = value();
    else if (const auto text = texts.find(option); text != texts.end())
      *text->second = value();
    else if (std::ranges::any_of(program.Switches,
                                 [&](const auto& programSwitch) { return programSwitch.first == option; }))
      options.Switches.push_back(option);
    else if (std::find(pages.begin(), pages.end(), option) != pages.end())
      options.Page = option;
    else
      throw std::invalid_argument("There is no option " + (pages.empty() ? "" : std::string("or page ")) + option +
                                  "; --help lists them.");
  }
  if (options.Data.empty()) options.Data = UserDataFolder();
  return options;
}

// Returns the duration of each frame in seconds.
class FrameTimes {
 public:
  explicit FrameTimes(const RunnerOptions& options)
      : _regularSeconds(1 / options.FramesPerSecond), _seed(options.FrameTimeSeed) {
    if (_seed) _random.seed(*_seed);
  }
  // Returns equal times or, if there is a seed, random ones as on a busy phone: many short ones and a few long ones.
  double Next() {
    constexpr double MIN_SECONDS = 0.008, MAX_SECONDS = 0.1;
    if (!_seed) return _regularSeconds;
    const double ratio = static_cast<double>(_random()) / static_cast<double>(std::mt19937_64::max());
    return MIN_SECONDS * std::pow(MAX_SECONDS / MIN_SECONDS, ratio);
  }

 private:
  double _regularSeconds;
  std::optional<unsigned> _seed;
  std::mt19937_64 _random;
};

// Writes all log entries to a file. The terminal shows only warnings and errors, or nothing.
class LogFile {
 public:
  LogFile(std::filesystem::path path, bool showsProblems) : _path(std::move(path)) {
    SetConsoleLog(false);
    ReplaceFile(_path, "");
    _logSubscription = ListenToLog([this, showsProblems](const LogEntry& entry) {
      constexpr std::array NAMES{"info   ", "WARNING", "ERROR  ", "FAILURE", "ASSERT "};
      const std::string text = FormatTime(entry.Time, "HH:mm:ss.fff ") + NAMES[static_cast<std::size_t>(entry.Kind)] +
                               " " + entry.Text + "\n" + (entry.Kind == LogKind::Exception ? entry.Stack : "");
      const std::lock_guard lock(_mutex);
      AppendToFile(_path, text);
      if (showsProblems && entry.Kind != LogKind::Info) std::fputs(text.c_str(), stderr);
    });
  }

 private:
  std::filesystem::path _path;
  std::mutex _mutex;
  Subscription _logSubscription;
};

void Run(const RunnerOptions& options, const PhoneProgram& program, const std::function<void()>& onReady) {
  CreateFolder(options.Out);
  CreateFolder(options.Data);
  const LogFile log(options.Out / "log.txt", !options.IsFast);
  std::shared_ptr<VirtualClock> clock;
  if (options.IsFast)
    SetCurrentClock(clock = std::make_shared<VirtualClock>(CurrentClock().UtcNow(), MAX_CLOCK_PAUSE_SECONDS));
  LoadLocalisation(ResourceFolder() / "Localisation");

  const Scenario scenario = options.Scenario.empty() ? Scenario() : Scenario(options.Scenario);
  SimulatedPhone phone(scenario, options.Data, options.Link, !options.IsHeadless);
  if (program.AddSensors) program.AddSensors(phone);
  std::unique_ptr<Script> script;
  if (!options.Script.empty())
    script = std::make_unique<Script>(options.Script, phone, options.Out, program.Commands, options.Server);
  Window window(options.IsHeadless, phone.Screen, phone.Touches, phone.Walk);
  if (!HasGraphics())
    std::fputs("This computer cannot draw, so there will be no pictures. The reason is in log.txt.\n", stderr);
  if (!window.IsShown() && !script)
    throw std::runtime_error("There is no window, so the phone needs a script: add --script FILE, or use a display.");
  if (!script) phone.Walk->Place(phone.Walk->SteadyPose());  // stops the scenario's walk: the user moves the phone
  phone.Install(window.IsShown());

  Engine engine;
  engine.SetFrameHandlers({
      .ReadPhone = [&] { phone.Update(); },
      .HandleInput = HandleTouches,
      .LayOutAndDraw =
          [&] {
            const auto canvases = PaintCanvases();
            const bool needsPicture = script && script->WantsPicture() && HasGraphics();
            // Skips the drawing if no window shows this frame and no picture is needed. The layout is already computed.
            if (!window.IsShown() && !needsPicture && !IsDrawingRequested()) return;
            if (!window.IsShown()) window.FitToScreen();
            phone.CameraFeed->Draw();
            DrawFrame(canvases);
            if (needsPicture) script->TakePicture(CaptureScreen());
          },
  });
  phone.CameraFeed->Build(scenario);
  BuildSoftKeyboard(phone.Screen);
  program.BuildScene(options);
  onReady();

  FrameTimes frameTimes(options);
  bool isRunning = true;
  while (isRunning && !phone.System->HasQuit()) {
    const double start = CurrentClock().MonotonicSeconds(), seconds = frameTimes.Next();
    // Running requests and jobs pause the virtual clock, and the frames wait too. Otherwise a slow computer would run
    // more frames in the same time, and scripts would take other pictures.
    while (clock && clock->Advance(seconds) == 0) {
    }
    isRunning = window.HandleEvents() && (!script || script->Step());
    const glm::vec2 size = phone.Screen->Size();
    engine.RunFrame();
    window.Show();  // after RunFrame, because photos are taken at the end of the frame
    if (phone.Screen->Size() != size) window.FitToScreen();
    if (!clock) CurrentClock().SleepUntil(start + seconds);
  }
  engine.NotifyQuit();
  engine.RunFrame();  // completes what NotifyQuit has started
  if (script) script->CheckEnd();
}

}  // namespace

int RunOnPhone(int argumentCount, char** arguments, const PhoneProgram& program) {
  constexpr int SUCCESS = 0, SCRIPT_FAILED = 1, BAD_INPUT = 2;
  if (argumentCount > 1 && std::string_view(arguments[1]) == "--help") {
    std::fputs(Usage(arguments[0], program).c_str(), stdout);
    return SUCCESS;
  }
  int result = BAD_INPUT;
  RunnerOptions options;
  try {
    options = ReadOptions(argumentCount, arguments, program);
    Run(options, program, [&] { result = SCRIPT_FAILED; });
    result = SUCCESS;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    if (result == SCRIPT_FAILED) std::fprintf(stderr, "The log is in %s.\n", (options.Out / "log.txt").c_str());
  }
  StopHttp();
  SetCurrentClock(nullptr);
  return result;
}

}  // namespace plom

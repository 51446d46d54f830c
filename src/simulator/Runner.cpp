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

constexpr double LONGEST_HOLD_SECONDS = 20;  // real time that a request may take before the virtual clock goes on
constexpr const char* OPTIONS = R"(  --scenario FILE   the site, the walk and the sensors (default: an empty site)
  --script FILE     commands to play
  --headless        draw off-screen
  --fast            run on a virtual clock, as fast as it goes
  --out DIR         where pictures, dumps and log.txt go (default: out)
  --rate N          frames a second (default: 30)
  --uneven SEED     frames of 8 to 100 ms, the same for the same seed
  --data DIR        the phone's data folder (default: your own)
  --server URL      the organisation's address
  --link URL        the deep link that starts the application
In the window, the left mouse button is a finger (with Ctrl a second one mirrors it), the right one looks around,
W A S D walk, Q E lean the phone, R turns it.
Commands of a script, one a line:
)";

std::string Usage(const char* path, const PhoneProgram& program) {
  std::string usage = std::filesystem::path(path).filename().string() + (program.Pages.empty() ? "" : " [PAGE]") +
                      " [OPTIONS]\n" + program.Purpose + "\n";
  if (!program.Pages.empty()) usage += "Pages: " + Join(program.Pages, ", ") + "\n";
  for (const auto& [name, meaning] : program.Switches)
    usage += "  " + name + std::string(std::max(1, 18 - static_cast<int>(name.size())), ' ') + meaning + "\n";
  return usage + OPTIONS + Script::Usage(program.Commands);
}

std::filesystem::path UserDataFolder() {
  const char* data = std::getenv("XDG_DATA_HOME");
  const char* home = std::getenv("HOME");
  return data ? std::filesystem::path(data) / "plom" : std::filesystem::path(home ? home : ".") / ".local/share/plom";
}

void MakeFolder(const std::filesystem::path& folder) {
  std::error_code error;
  std::filesystem::create_directories(folder, error);
  if (error) throw std::runtime_error("Cannot make the folder " + folder.string() + ": " + error.message() + ".");
}

double ReadNumber(const std::string& option, const std::string& text, double least, double most) {
  const auto number = ParseDouble(text);
  if (number && *number >= least && *number <= most) return *number;
  throw std::invalid_argument(Format("{0} needs a number from {1} to {2}, not \"{3}\".", option, least, most, text));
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
    else if (std::ranges::any_of(program.Switches, [&](const auto& known) { return known.first == option; }))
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

// How long each frame takes.
class FrameTimes {
 public:
  explicit FrameTimes(const RunnerOptions& options) : _even(1 / options.FramesPerSecond), _seed(options.FrameTimeSeed) {
    if (_seed) _random.seed(*_seed);
  }
  // A phone that is at work has many short frames and a few long ones.
  double Next() {
    constexpr double SHORTEST = 0.008, LONGEST = 0.1;  // seconds
    if (!_seed) return _even;
    const double share = static_cast<double>(_random()) / static_cast<double>(std::mt19937_64::max());
    return SHORTEST * std::pow(LONGEST / SHORTEST, share);
  }

 private:
  double _even;
  std::optional<unsigned> _seed;
  std::mt19937_64 _random;
};

// Every entry of the log as a person reads it. A terminal shows only what went wrong.
class LogFile {
 public:
  LogFile(std::filesystem::path path, bool showsFaults) : _path(std::move(path)) {
    SetConsoleLog(false);
    ReplaceFile(_path, "");
    _listening = ListenToLog([this, showsFaults](const LogEntry& entry) {
      constexpr std::array NAMES{"info   ", "WARNING", "ERROR  ", "FAILURE", "ASSERT "};
      const std::string text = FormatTime(entry.Time, "HH:mm:ss.fff ") + NAMES[static_cast<std::size_t>(entry.Kind)] +
                               " " + entry.Text + "\n" + (entry.Kind == LogKind::Exception ? entry.Stack : "");
      const std::lock_guard lock(_mutex);
      AppendToFile(_path, text);
      if (showsFaults && entry.Kind != LogKind::Info) std::fputs(text.c_str(), stderr);
    });
  }

 private:
  std::filesystem::path _path;
  std::mutex _mutex;
  Subscription _listening;
};

void Run(const RunnerOptions& options, const PhoneProgram& program, const std::function<void()>& onReady) {
  MakeFolder(options.Out);
  MakeFolder(options.Data);
  const LogFile log(options.Out / "log.txt", !options.IsFast);
  std::shared_ptr<VirtualClock> clock;
  if (options.IsFast)
    SetCurrentClock(clock = std::make_shared<VirtualClock>(CurrentClock().UtcNow(), LONGEST_HOLD_SECONDS));
  LoadLocalisation(ResourceFolder() / "Localisation");

  const Scenario scenario = options.Scenario.empty() ? Scenario() : Scenario(options.Scenario);
  SimulatedPhone phone(scenario, options.Data, options.Link, !options.IsHeadless);
  if (program.AddSensors) program.AddSensors(phone);
  std::unique_ptr<Script> script;
  if (!options.Script.empty())
    script = std::make_unique<Script>(options.Script, phone, options.Out, program.Commands, options.Server);
  Window window(options.IsHeadless, phone.Screen, phone.Touches, phone.Walk);
  if (!HasGraphics())
    std::fputs("Nothing can be drawn on this machine, so pictures are left out; log.txt says why.\n", stderr);
  if (!window.IsShown() && !script)
    throw std::runtime_error("Without a window nobody can use the phone: add --script FILE, or start it on a display.");
  if (!script) phone.Walk->Place(phone.Walk->Held());  // its user walks it by hand
  phone.Install(window.IsShown());

  Engine engine;
  engine.SetFrameHandlers({
      .ReadPhone = [&] { phone.Update(); },
      .HandleInput = HandleTouches,
      .LayOutAndDraw =
          [&] {
            const auto canvases = PaintCanvases();
            const bool isPictured = script && script->WantsPicture() && HasGraphics();
            if (!window.IsShown() && !isPictured && !IsDrawingRequested()) return;  // nobody looks: it is only laid out
            if (!window.IsShown()) window.FitToScreen();
            phone.CameraFeed->Draw();
            DrawFrame(canvases);
            if (isPictured) script->TakePicture(CaptureScreen());
          },
  });
  phone.CameraFeed->Build(scenario);
  BuildSoftKeyboard(phone.Screen);
  program.BuildScene(options);
  onReady();

  FrameTimes times(options);
  bool isRunning = true;
  while (isRunning && !phone.System->HasQuit()) {
    const double start = CurrentClock().MonotonicSeconds(), seconds = times.Next();
    // Work under way holds the clock, and frames wait with it: else a slower machine would fit more of them into the
    // same time, and a script would find another picture there.
    while (clock && clock->Advance(seconds) == 0) {
    }
    isRunning = window.HandleEvents() && (!script || script->Step());
    const glm::vec2 size = phone.Screen->Size();
    engine.RunFrame();
    window.Show();  // no sooner: photos are taken at the end of the frame
    if (phone.Screen->Size() != size) window.FitToScreen();
    if (!clock) CurrentClock().SleepUntil(start + seconds);
  }
  engine.NotifyQuit();
  engine.RunFrame();  // what was said at the end still goes out
  if (script) script->CheckEnd();
}

}  // namespace

int RunOnPhone(int argumentCount, char** arguments, const PhoneProgram& program) {
  constexpr int DONE = 0, SCRIPT_FAILED = 1, BAD_INPUT = 2;
  if (argumentCount > 1 && std::string_view(arguments[1]) == "--help") {
    std::fputs(Usage(arguments[0], program).c_str(), stdout);
    return DONE;
  }
  int result = BAD_INPUT;
  RunnerOptions options;
  try {
    options = ReadOptions(argumentCount, arguments, program);
    Run(options, program, [&] { result = SCRIPT_FAILED; });
    result = DONE;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    if (result == SCRIPT_FAILED) std::fprintf(stderr, "What led to it is in %s.\n", (options.Out / "log.txt").c_str());
  }
  StopHttp();
  SetCurrentClock(nullptr);
  return result;
}

}  // namespace plom

#include "Runner.h"

#include <cstdio>
#include <map>
#include <thread>

#include "Clock.h"
#include "Engine.h"
#include "EngineLog.h"
#include "Files.h"
#include "Gestures.h"
#include "Graphics.h"
#include "Http.h"
#include "Jobs.h"
#include "Localisation.h"
#include "Script.h"
#include "SimulatedPhone.h"
#include "Text.h"
#include "Widgets.h"
#include "Window.h"

namespace plom {
namespace {

constexpr double FRAME_SECONDS = 1.0 / 30;
constexpr const char* USAGE = R"(Options:
  --headless        draw off-screen
  --fast            run on a virtual clock, as fast as it goes
  --scenario FILE   the site, the walk and the sensors
  --script FILE     commands to play
  --out DIR         where pictures, dumps and log.txt go (default: out)
  --data DIR        the phone's data folder (default: your own)
  --server URL      the organisation's address
  --link URL        the deep link that starts the application
)";

class UsageError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

std::filesystem::path UserDataFolder() {
  const char* data = std::getenv("XDG_DATA_HOME");
  const char* home = std::getenv("HOME");
  return data ? std::filesystem::path(data) / "plom" : std::filesystem::path(home ? home : ".") / ".local/share/plom";
}

RunnerOptions ReadOptions(int count, char** arguments) {
  RunnerOptions options;
  const std::map<std::string, std::filesystem::path*> paths{{"--scenario", &options.Scenario},
                                                            {"--script", &options.Script},
                                                            {"--out", &options.Out},
                                                            {"--data", &options.Data}};
  const std::map<std::string, std::string*> texts{{"--server", &options.Server}, {"--link", &options.Link}};
  for (int i = 1; i < count; ++i) {
    const std::string option = arguments[i];
    const auto value = [&] {
      if (++i >= count) throw UsageError(option + " needs a value.");
      return std::string(arguments[i]);
    };
    if (option == "--headless")
      options.IsHeadless = true;
    else if (option == "--fast")
      options.IsFast = true;
    else if (const auto path = paths.find(option); path != paths.end())
      *path->second = value();
    else if (const auto text = texts.find(option); text != texts.end())
      *text->second = value();
    else if (!option.starts_with('-') && options.Page.empty())
      options.Page = option;
    else
      throw UsageError("There is no option " + option + ".");
  }
  if (options.Data.empty()) options.Data = UserDataFolder();
  return options;
}

// Every line of the log as a person reads it.
class LogFile {
 public:
  explicit LogFile(std::filesystem::path path) : _path(std::move(path)) {
    ReplaceFile(_path, "");
    _listening = ListenToLog([this](const LogEntry& entry) {
      constexpr std::array NAMES{"info   ", "WARNING", "ERROR  ", "FAILURE", "ASSERT "};
      const std::lock_guard lock(_mutex);
      AppendToFile(_path, FormatTime(entry.Time, "HH:mm:ss.fff ") + NAMES[static_cast<std::size_t>(entry.Kind)] + " " +
                              entry.Text + "\n" + (entry.Kind == LogKind::Exception ? entry.Stack : ""));
    });
  }

 private:
  std::filesystem::path _path;
  std::mutex _mutex;
  Subscription _listening;
};

int Run(const RunnerOptions& options, const std::function<void(const RunnerOptions&)>& buildScene,
        const std::function<void(SimulatedPhone&)>& addSensors) {
  std::filesystem::create_directories(options.Out);
  const LogFile log(options.Out / "log.txt");
  SetConsoleLog(!options.IsFast);
  std::shared_ptr<VirtualClock> clock;
  if (options.IsFast)
    SetCurrentClock(clock = std::make_shared<VirtualClock>(
                        std::chrono::floor<std::chrono::microseconds>(std::chrono::system_clock::now())));
  LoadLocalisation(ResourceFolder() / "Localisation");

  const Scenario scenario = options.Scenario.empty() ? Scenario() : Scenario(options.Scenario);
  SimulatedPhone phone(scenario, options.Data, options.Link, !options.IsHeadless);
  if (addSensors) addSensors(phone);
  std::unique_ptr<Script> script;
  if (!options.Script.empty()) script = std::make_unique<Script>(options.Script, phone, options.Out);
  Window window(options.IsHeadless, phone.Screen, phone.Touches, phone.Walk);
  phone.Install(window.IsShown());

  Engine engine;
  engine.SetFrameHandlers({
      .ReadPhone = [&] { phone.Update(); },
      .HandleInput = HandleTouches,
      .LayOutAndDraw =
          [&] {
            const auto canvases = PaintCanvases();
            const bool isSeen = window.IsShown() || (script && script->WantsPictures());
            if (!isSeen) return;  // nobody looks: the frame is only laid out
            phone.Lens->Draw();
            DrawFrame(canvases);
            if (script)
              for (const auto& path : script->TakePictureRequests()) ReplaceFile(path, EncodePng(CaptureScreen()));
            window.Show();
          },
  });
  phone.Lens->Build(scenario);
  buildScene(options);

  bool isRunning = true;
  while (isRunning && !phone.System->HasQuit()) {
    const double start = CurrentClock().MonotonicSeconds();
    if (clock) clock->Advance(FRAME_SECONDS);
    isRunning = window.HandleEvents() && (!script || script->Step());
    const glm::vec2 size = phone.Screen->Size();
    engine.RunFrame();
    if (phone.Screen->Size() != size) window.FitToScreen();
    if (!clock) CurrentClock().SleepUntil(start + FRAME_SECONDS);
  }
  engine.NotifyQuit();
  engine.RunFrame();  // what was said at the end still goes out
  return 0;
}

}  // namespace

int RunOnPhone(int argumentCount, char** arguments, const std::function<void(const RunnerOptions&)>& buildScene,
               const std::function<void(SimulatedPhone&)>& addSensors) {
  constexpr int SCRIPT_FAILED = 1, BAD_INPUT = 2;
  int result = SCRIPT_FAILED;
  bool isStarted = false;
  try {
    const RunnerOptions options = ReadOptions(argumentCount, arguments);
    result = Run(
        options,
        [&](const RunnerOptions& given) {
          isStarted = true;
          buildScene(given);
        },
        addSensors);
  } catch (const UsageError& error) {
    std::fprintf(stderr, "%s\n%s", error.what(), USAGE);
    result = BAD_INPUT;
  } catch (const LineError& error) {
    std::fprintf(stderr, "%s\n", error.what());
    result = isStarted ? SCRIPT_FAILED : BAD_INPUT;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    result = isStarted ? SCRIPT_FAILED : BAD_INPUT;
  }
  StopHttp();
  StopPool();
  SetCurrentClock(nullptr);
  return result;
}

}  // namespace plom

// Shows on the console what the sources of positions on the simulated phone say, and how far that is from the truth.
#include <cstdio>
#include <filesystem>
#include <map>

#include "ApplicationOptionsManager.h"
#include "Clock.h"
#include "Engine.h"
#include "EngineLog.h"
#include "ExecutionContext.h"
#include "FirstActiveGnssDeviceSelectionStrategy.h"
#include "GnssDataExtensions.h"
#include "GnssManager.h"
#include "Graphics.h"
#include "Http.h"
#include "Jobs.h"
#include "Localisation.h"
#include "LogManager.h"
#include "MainGnssProviderFactory.h"
#include "NtpProvider.h"
#include "SimulatedPositioning.h"
#include "SpareGnssProviderFactory.h"
#include "TemporaryFolder.h"

namespace {

using namespace plom;

constexpr const char* USAGE = R"(plom-gnss-monitor [OPTIONS] [SOURCE…]
Sources, one after the other (default: all): internal bluetooth extras direct
  --scenario FILE   the site, the walk and the receivers (default: scenarios/receivers.scenario)
  --seconds N       how long to stay with each source (default: 40)
  --fast            run on a virtual clock, as fast as it goes
  --log             write the log to standard error
)";

const std::map<std::string, std::pair<GnssMode, ExternalGnssProviderDetails>> SOURCES{
    {"internal", {GnssMode::Internal, ExternalGnssProviderDetails::Bluetooth}},
    {"bluetooth", {GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth}},
    {"extras", {GnssMode::ExternalOnly, ExternalGnssProviderDetails::MockIntegration}},
    {"direct", {GnssMode::ExternalOnly, ExternalGnssProviderDetails::GnssDirect}}};

struct Options {
  std::filesystem::path Scenario = ResourceFolder().parent_path() / "scenarios/receivers.scenario";
  int Seconds = 40;
  bool IsFast = false;
  bool HasLog = false;
  std::vector<std::string> Sources;
};

Options ReadOptions(const std::vector<std::string>& arguments) {
  Options options;
  for (std::size_t i = 0; i < arguments.size(); ++i) {
    const std::string& option = arguments[i];
    const auto value = [&] {
      if (++i == arguments.size()) throw std::invalid_argument(option + " needs a value.");
      return arguments[i];
    };
    if (option == "--scenario")
      options.Scenario = value();
    else if (option == "--seconds")
      options.Seconds = static_cast<int>(ParseInteger(value()).value_or(0));
    else if (option == "--fast")
      options.IsFast = true;
    else if (option == "--log")
      options.HasLog = true;
    else if (SOURCES.contains(option))
      options.Sources.push_back(option);
    else
      throw std::invalid_argument("There is no option or source " + option + ".");
  }
  if (options.Seconds <= 0) throw std::invalid_argument("--seconds needs a whole number above 0.");
  if (options.Sources.empty()) options.Sources = {"internal", "bluetooth", "extras", "direct"};
  return options;
}

struct ConsoleNotifications : Component, INotificationManager {
  void ShowNotification(NotificationType, const std::string& text) override {
    std::printf("          * %s\n", text.c_str());
  }
  Guid ShowNotificationPermanent(NotificationType, const std::string&) override { return {}; }
  Guid ShowCustomNotificationPermanent(const Ref<SceneObject>&, const std::string&) override { return {}; }
  void HideNotification(const Guid&) override {}
};
struct NoOptions : IApplicationOptionsStore {
  void Save(const ApplicationOptionsDto&) override {}
  std::optional<ApplicationOptionsDto> Load() override { return {}; }
};
// There is no backend to ask.
struct FixedUndulation : IGeoidUndulationDetector {
  Routine DetectUndulation(const GeoCoordinate&) override { return Answer(); }
  static Routine Answer() { co_yield 46.0; }
};

void Print(const std::string& source, GnssManager& manager, const SimulatedWalk& walk) {
  const GnssData fix = manager.ReadGnss();
  std::printf("%7.1f s  %-9s  %-17s  ", walk.SecondsNow(), source.c_str(), ToText(manager.GetStatus()).c_str());
  if (!fix.IsValid()) {
    std::puts("no fix");
    return;
  }
  const GeoCoordinate truth = walk.ToGeo(walk.Now().Position);
  std::printf("%-15s  %11.7f %11.7f %7.2f m  ± %5.2f m  %6.2f m from the truth\n",
              manager.GetConnectedDevice().Name.c_str(), fix.Latitude, fix.Longitude, fix.Altitude.value_or(0),
              fix.MetaInfo.HorizontalAccuracy, GeoCoordinate::Distance(ToGeoCoordinate(fix), truth));
}

void Run(const Options& options) {
  constexpr double FRAME_SECONDS = 1.0 / 30;
  SetConsoleLog(options.HasLog);
  LogManager::SetFactory(std::make_shared<CustomLogFactory>());
  LoadLocalisation(ResourceFolder() / "Localisation");
  std::shared_ptr<VirtualClock> clock;
  if (options.IsFast) SetCurrentClock(clock = std::make_shared<VirtualClock>(CurrentClock().UtcNow()));

  const TemporaryFolder folder;
  SimulatedPhone phone(Scenario(options.Scenario), folder.Path, "", false);
  phone.Install(false);
  SimulatedPositioning::AddTo(phone);
  phone.Permissions->Request("ACCESS_FINE_LOCATION", [](bool) {});

  StringEvent links;
  Engine engine;
  engine.SetFrameHandlers({.ReadPhone = [&] { phone.Update(); }});
  const auto services = SceneObject::Create("Services");
  services->Add<ExecutionContext>();
  auto& networkTime = services->Add<NtpProvider>();
  auto& manager = services->Add<GnssManager>();
  manager.Init(&services->Add<ConsoleNotifications>(), std::make_shared<FirstActiveGnssDeviceSelectionStrategy>(),
               std::make_shared<MainGnssProviderFactory>(
                   std::make_shared<FixedUndulation>(), &links,
                   std::make_shared<ApplicationOptionsManager>(std::make_shared<NoOptions>()), &networkTime,
                   std::make_shared<GnssBridgeMessagesDispatcher>()),
               std::make_shared<SpareGnssProviderFactory>());

  const double start = CurrentClock().MonotonicSeconds();
  int printed = 0;
  for (const std::string& source : options.Sources) {
    const auto& [mode, details] = SOURCES.at(source);
    manager.ChangeGnssMode(mode, details);
    for (const int until = printed + options.Seconds; printed < until;) {
      const double frameStart = CurrentClock().MonotonicSeconds();
      if (clock) clock->Advance(FRAME_SECONDS);
      engine.RunFrame();
      if (CurrentClock().MonotonicSeconds() - start >= printed + 1) {
        Print(source, manager, *phone.Walk);
        ++printed;
      }
      if (!clock) CurrentClock().SleepUntil(frameStart + FRAME_SECONDS);
    }
  }
}

}  // namespace

int main(int count, char** arguments) {
  std::setvbuf(stdout, nullptr, _IOLBF, BUFSIZ);  // in step with the log, into a pipe too
  int result = 0;
  try {
    const std::vector<std::string> words(arguments + 1, arguments + count);
    if (words == std::vector<std::string>{"--help"})
      std::fputs(USAGE, stdout);
    else
      Run(ReadOptions(words));
  } catch (const std::invalid_argument& error) {
    std::fprintf(stderr, "%s\n%s", error.what(), USAGE);
    result = 2;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    result = 2;
  }
  StopHttp();
  StopPool();
  SetCurrentClock(nullptr);
  return result;
}

// Prints the fixes of all sources on the simulated phone, and their distances from the true position.
#include <cstdio>
#include <deque>
#include <filesystem>
#include <map>

#include "AppSettings.h"
#include "ApplicationOptionsManager.h"
#include "BridgeGnssProvider.h"
#include "Clock.h"
#include "Engine.h"
#include "EngineLog.h"
#include "ExecutionContext.h"
#include "ExternalAccessoryGnssProvider.h"
#include "FirstActiveGnssDeviceSelectionStrategy.h"
#include "GnssDataExtensions.h"
#include "GnssManager.h"
#include "GnssMessages.h"
#include "GnssProviderStub.h"
#include "Graphics.h"
#include "Http.h"
#include "IdentityApiClient.h"
#include "Localisation.h"
#include "LogManager.h"
#include "MainGnssProviderFactory.h"
#include "NtpProvider.h"
#include "Positioning.h"
#include "RelayPeer.h"
#include "SimulatedPositioning.h"
#include "SpareGnssProviderFactory.h"
#include "TemporaryFolder.h"

namespace {

using namespace plom;

constexpr const char* USAGE = R"(plom-gnss-monitor [OPTIONS] [SOURCE…]
Sources, one after the other (default: the first four): internal bluetooth extras direct accessory stub relay
  --scenario FILE   the site, the walk and the receivers (default: scenarios/receivers.scenario)
  --seconds N       time for each source (default: 40)
  --fast            run on a virtual clock, as fast as possible
  --log             write the log to standard error
  --share PORT      send each fix to other monitors, as a relay on this machine
  --delay SECONDS   with --share: send each fix later by this time
  --cut SECONDS     with --share: close the connections at this interval, in the middle of a message
  --relay PORT      port of a monitor that runs with --share, for the source "relay"
  --server URL      organisation that issues the access token for the relay (for example plom-demoserver)
)";

const std::map<std::string, std::pair<GnssMode, ExternalGnssProviderDetails>> SOURCES{
    {"internal", {GnssMode::Internal, ExternalGnssProviderDetails::Bluetooth}},
    {"bluetooth", {GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth}},
    {"extras", {GnssMode::ExternalOnly, ExternalGnssProviderDetails::MockIntegration}},
    {"direct", {GnssMode::ExternalOnly, ExternalGnssProviderDetails::GnssDirect}}};

// Sources of fixes that the application's options cannot select.
const std::vector<std::string> SOURCES_WITHOUT_OPTION{"accessory", "stub", "relay"};

struct Options {
  std::filesystem::path Scenario = ResourceFolder().parent_path() / "scenarios/receivers.scenario";
  int Seconds = 40;
  bool IsFast = false;
  bool HasLog = false;
  std::uint16_t SharePort = 0, RelayPort = 0;
  double DelaySeconds = 0, CutSeconds = 0;  // delay of each fix; time between two cuts of the connection, 0: no cuts
  std::string Server;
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
    const auto port = [&] {
      const auto number = ParseInteger(value()).value_or(0);
      if (number <= 0 || !std::in_range<std::uint16_t>(number)) throw std::invalid_argument(option + " needs a port.");
      return static_cast<std::uint16_t>(number);
    };
    const auto seconds = [&] {
      const double number = ParseDouble(value()).value_or(0);
      if (!(number > 0)) throw std::invalid_argument(option + " needs a number above 0.");
      return number;
    };
    if (option == "--scenario")
      options.Scenario = value();
    else if (option == "--seconds")
      options.Seconds = static_cast<int>(ParseInteger(value()).value_or(0));
    else if (option == "--fast")
      options.IsFast = true;
    else if (option == "--log")
      options.HasLog = true;
    else if (option == "--share")
      options.SharePort = port();
    else if (option == "--delay")
      options.DelaySeconds = seconds();
    else if (option == "--cut")
      options.CutSeconds = seconds();
    else if (option == "--relay")
      options.RelayPort = port();
    else if (option == "--server")
      options.Server = value();
    else if (SOURCES.contains(option) || std::ranges::count(SOURCES_WITHOUT_OPTION, option) > 0)
      options.Sources.push_back(option);
    else
      throw std::invalid_argument("There is no option or source " + option + ".");
  }
  if (options.Seconds <= 0) throw std::invalid_argument("--seconds needs a whole number above 0.");
  if (std::ranges::count(options.Sources, "relay") > 0 && (options.RelayPort == 0 || options.Server.empty()))
    throw std::invalid_argument("The source relay needs --relay and --server.");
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
struct EmptyOptionsStore : IApplicationOptionsStore {
  void Save(const ApplicationOptionsDto&) override {}
  std::optional<ApplicationOptionsDto> Load() override { return {}; }
};
// Always returns a geoid height of 46 m, instead of a request to the backend.
struct FixedUndulation : IGeoidUndulationDetector {
  RoutineOf<double> DetectUndulation(const GeoCoordinate&) override { return Answer(); }
  static RoutineOf<double> Answer() { co_yield 46.0; }
};

// Passes all calls to a provider that belongs to a scene object.
struct ProviderReference : IGnssProvider {
  explicit ProviderReference(IGnssProvider& source) : Source(source) {}
  void GetGnssDevicesAsync(const std::string& pattern, GnssDevicesCallback success, GnssErrorCallback error) override {
    Source.GetGnssDevicesAsync(pattern, std::move(success), std::move(error));
  }
  void StartListenDeviceAsync(const std::string& id, GnssConnectedCallback success, GnssErrorCallback error,
                              GnssDataCallback data) override {
    Source.StartListenDeviceAsync(id, std::move(success), std::move(error), std::move(data));
  }
  void StopListenDevice() override { Source.StopListenDevice(); }
  IGnssProvider& Source;
};

// Creates the application's providers, and those of the sources that its options cannot select.
class AllProvidersFactory : public IGnssProviderFactory {
 public:
  AllProvidersFactory(std::shared_ptr<IGnssProviderFactory> mainFactory, SceneObject& services, INtpProvider* time,
                      const Options& options)
      : _mainFactory(std::move(mainFactory)), _services(&services), _networkTime(time), _options(options) {}

  void SelectSource(const std::string& source) { _sourceName = source; }

  std::unique_ptr<IGnssProvider> CreateGnssProvider(GnssMode mode, ExternalGnssProviderDetails details,
                                                    Component* host) override {
    if (_sourceName == "accessory")
      return std::make_unique<ExternalAccessoryGnssProvider>(CurrentPositioning().Accessory);
    if (_sourceName == "stub") return std::make_unique<ProviderReference>(*_services->Get<GnssProviderStub>());
    if (_sourceName == "relay")
      return std::make_unique<BridgeGnssProvider>(host, &_services->GetOrAdd<ExecuteOnMainThread>(), "demo",
                                                  "Shared receiver", _networkTime, "127.0.0.1", _options.RelayPort,
                                                  std::make_shared<GnssBridgeMessagesDispatcher>());
    return _mainFactory->CreateGnssProvider(mode, details, host);
  }
  bool HasProvider(GnssMode mode, ExternalGnssProviderDetails details) const override {
    return _mainFactory->HasProvider(mode, details);
  }

 private:
  const std::shared_ptr<IGnssProviderFactory> _mainFactory;
  const Ref<SceneObject> _services;
  INtpProvider* const _networkTime;
  const Options& _options;
  std::string _sourceName;
};

// Sends the fixes to other monitors, as a relay does, with the delays and interruptions from the options.
class RelaySimulation {
 public:
  explicit RelaySimulation(const Options& options)
      : _relayPeer(options.SharePort),
        _delaySeconds(options.DelaySeconds),
        _cutSeconds(options.CutSeconds),
        _nextCutAt(CurrentClock().MonotonicSeconds() + _cutSeconds) {}

  void Add(const GnssData& fix) {
    _delayedMessages.emplace_back(CurrentClock().MonotonicSeconds() + _delaySeconds, WriteGnssMessage(fix));
  }
  void Update() {
    const double now = CurrentClock().MonotonicSeconds();
    while (!_delayedMessages.empty() && _delayedMessages.front().first <= now) {
      const std::string text = std::move(_delayedMessages.front().second);
      _delayedMessages.pop_front();
      if (_cutSeconds <= 0 || now < _nextCutAt) {
        _relayPeer.SendToConsumers(text);
        continue;
      }
      const std::string frame = SerializeMessage(DataContent{text});
      _relayPeer.SendRaw(frame.substr(0, frame.size() / 2));
      _relayPeer.CloseConnections();
      _nextCutAt = now + _cutSeconds;
    }
  }

 private:
  RelayPeer _relayPeer;
  const double _delaySeconds, _cutSeconds;
  double _nextCutAt;
  std::deque<std::pair<double, std::string>> _delayedMessages;  // monotonic seconds at which they are sent
};

Routine SignIn(std::string server) {
  AppSettings::Instance().ReplaceBackendServer(server);
  const SessionPtr session = SessionProperties();
  const IdentityApiClient client(server, session);
  const auto signingIn = AsTask(client.SignInSuperDeviceByDeviceId(
      DeviceType::Android, session->GetProperty<std::string>("DeviceId"), ExecutionContext::GetDeviceName()));
  co_yield signingIn.Run();
  session->SetProperty("IdentityData", signingIn.Result());
}

// Makes the stub report the phone's current position in the simulated walk.
void MoveStubToPhone(GnssProviderStub& stub, const SimulatedWalk& walk) {
  const GeoCoordinate place = walk.ToGeo(walk.Now().Position);
  stub.Latitude = place.Latitude;
  stub.Longitude = place.Longitude;
  stub.OrthometricAltitude = place.Altitude - *stub.GeoidHeight;
}

void AddStub(SceneObject& services, INtpProvider* time) {
  auto& stub = services.Add<GnssProviderStub>();
  stub.Init(std::make_shared<ApplicationOptionsManager>(std::make_shared<EmptyOptionsStore>()), time);
  stub.FixMode = GnssProviderStub::Mode::Explicit;
  stub.GeoidHeight = 46;
  stub.StubGnssDevices = std::vector<GnssDeviceInfo>{{"stub", "Stub"}};
  stub.StubConnectedGnssDevice = "Stub";
}

void Print(const std::string& source, GnssManager& manager, const SimulatedWalk& walk) {
  const GnssData fix = manager.ReadGnss();
  std::printf("%7.1f s  %-9s  %-17s  ", walk.ElapsedSeconds(), source.c_str(), ToText(manager.GetStatus()).c_str());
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
  AddStub(*services, &networkTime);
  const auto factory = std::make_shared<AllProvidersFactory>(
      std::make_shared<MainGnssProviderFactory>(
          std::make_shared<FixedUndulation>(), &links,
          std::make_shared<ApplicationOptionsManager>(std::make_shared<EmptyOptionsStore>()), &networkTime,
          std::make_shared<GnssBridgeMessagesDispatcher>()),
      *services, &networkTime, options);
  manager.Init(&services->Add<ConsoleNotifications>(), std::make_shared<FirstActiveGnssDeviceSelectionStrategy>(),
               factory, std::make_shared<SpareGnssProviderFactory>());
  if (!options.Server.empty()) manager.StartRoutine(SignIn(options.Server));
  std::optional<RelaySimulation> relay;
  if (options.SharePort != 0) {
    relay.emplace(options);
    manager.OnNewGnss.AddListener(&manager, [&](const GnssData& fix) { relay->Add(fix); });
  }

  const double startSeconds = CurrentClock().MonotonicSeconds();
  int printedLines = 0;
  for (const std::string& source : options.Sources) {
    const auto option = SOURCES.find(source);
    const auto& [mode, details] = option == SOURCES.end() ? SOURCES.at("bluetooth") : option->second;
    factory->SelectSource(source);
    manager.ChangeGnssMode(mode, details);
    for (const int until = printedLines + options.Seconds; printedLines < until;) {
      const double frameStart = CurrentClock().MonotonicSeconds();
      if (clock) clock->Advance(FRAME_SECONDS);
      MoveStubToPhone(*services->Get<GnssProviderStub>(), *phone.Walk);
      engine.RunFrame();
      if (relay) relay->Update();
      if (CurrentClock().MonotonicSeconds() - startSeconds >= printedLines + 1) {
        Print(source, manager, *phone.Walk);
        ++printedLines;
      }
      if (!clock) CurrentClock().SleepUntil(frameStart + FRAME_SECONDS);
    }
  }
}

}  // namespace

int main(int count, char** arguments) {
  std::setvbuf(stdout, nullptr, _IOLBF, BUFSIZ);  // keeps the order of output and log, in a pipe, too
  int result = 0;
  try {
    const std::vector<std::string> options(arguments + 1, arguments + count);
    if (options == std::vector<std::string>{"--help"})
      std::fputs(USAGE, stdout);
    else
      Run(ReadOptions(options));
  } catch (const std::invalid_argument& error) {
    std::fprintf(stderr, "%s\n%s", error.what(), USAGE);
    result = 2;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    result = 2;
  }
  StopHttp();
  SetCurrentClock(nullptr);
  return result;
}

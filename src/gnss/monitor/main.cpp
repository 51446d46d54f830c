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

// Printed for --help and after each invalid argument. The defaults in this text are set in Options
// and at the end of ReadOptions, so they have to change together.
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

// The keys are also the source names that ReadOptions accepts, and Run looks up the mode for the
// manager here. A new entry therefore becomes a valid source without other changes, but it belongs
// in USAGE too.
const std::map<std::string, std::pair<GnssMode, ExternalGnssProviderDetails>> MODES_BY_SOURCE{
    {"internal", {GnssMode::Internal, ExternalGnssProviderDetails::Bluetooth}},
    {"bluetooth", {GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth}},
    {"extras", {GnssMode::ExternalOnly, ExternalGnssProviderDetails::MockIntegration}},
    {"direct", {GnssMode::ExternalOnly, ExternalGnssProviderDetails::GnssDirect}}};

// Sources of fixes that the application's options cannot select.
const std::vector<std::string> SOURCES_WITHOUT_MODE{"accessory", "stub", "relay"};

struct Options {
  std::filesystem::path ScenarioPath = ResourceFolder().parent_path() / "scenarios/receivers.scenario";
  int SecondsPerSource = 40;
  bool UsesVirtualClock = false;
  bool WritesLog = false;
  // 0 means that the option was not given. readPort refuses 0, so the two cases cannot be
  // confused.
  std::uint16_t OwnRelayPort = 0, SourceRelayPort = 0;
  double FixDelaySeconds = 0, SecondsBetweenDisconnects = 0;  // 0: no delay, no disconnects
  std::string ServerUrl;
  std::vector<std::string> Sources;
};

// Goes through the arguments once and throws std::invalid_argument for the first one that it
// cannot use; main then prints the message and the usage. If an option is repeated, its last value
// counts, whereas sources add up and may occur more than once.
Options ReadOptions(const std::vector<std::string>& arguments) {
  Options options;
  for (std::size_t i = 0; i < arguments.size(); ++i) {
    const std::string& option = arguments[i];
    // Moves the loop's own index on to the value, so that the loop does not read the value as an
    // option. The reference "option" still points to the earlier element, so the error names the
    // option: a final "--relay" gives "--relay needs a value."
    const auto readValue = [&] {
      if (++i == arguments.size()) throw std::invalid_argument(option + " needs a value.");
      return arguments[i];
    };
    const auto readPort = [&] {
      // Text that is no number becomes 0 and fails together with real zeros and negative numbers.
      // The range check comes before the cast, which would otherwise turn 65537 into port 1.
      const auto number = ParseInteger(readValue()).value_or(0);
      if (number <= 0 || !std::in_range<std::uint16_t>(number)) throw std::invalid_argument(option + " needs a port.");
      return static_cast<std::uint16_t>(number);
    };
    const auto readSeconds = [&] {
      const double number = ParseDouble(readValue()).value_or(0);
      // Written as a negation so that NaN is refused too, since each comparison with NaN is false.
      if (!(number > 0)) throw std::invalid_argument(option + " needs a number above 0.");
      return number;
    };
    if (option == "--scenario")
      options.ScenarioPath = readValue();
    else if (option == "--seconds")
      options.SecondsPerSource = static_cast<int>(ParseInteger(readValue()).value_or(0));
    else if (option == "--fast")
      options.UsesVirtualClock = true;
    else if (option == "--log")
      options.WritesLog = true;
    else if (option == "--share")
      options.OwnRelayPort = readPort();
    else if (option == "--delay")
      options.FixDelaySeconds = readSeconds();
    else if (option == "--cut")
      options.SecondsBetweenDisconnects = readSeconds();
    else if (option == "--relay")
      options.SourceRelayPort = readPort();
    else if (option == "--server")
      options.ServerUrl = readValue();
    else if (MODES_BY_SOURCE.contains(option) || std::ranges::count(SOURCES_WITHOUT_MODE, option) > 0)
      options.Sources.push_back(option);
    else
      throw std::invalid_argument("There is no option or source " + option + ".");
  }
  // Also catches a value that is no number, because the loop stores 0 for it.
  if (options.SecondsPerSource <= 0) throw std::invalid_argument("--seconds needs a whole number above 0.");
  // Checked after the loop, because the options may follow the source that needs them.
  if (std::ranges::count(options.Sources, "relay") > 0 && (options.SourceRelayPort == 0 || options.ServerUrl.empty()))
    throw std::invalid_argument("The source relay needs --relay and --server.");
  if (options.Sources.empty()) options.Sources = {"internal", "bluetooth", "extras", "direct"};
  return options;
}

// Prints short notifications between the lines of fixes and drops the permanent ones. It is a
// Component because Run adds it to the services object.
struct ConsoleNotifications : Component, INotificationManager {
  void ShowNotification(NotificationType, const std::string& text) override {
    std::printf("          * %s\n", text.c_str());
  }
  // Nothing is shown, so there is nothing to identify: the caller gets a default Guid, and
  // HideNotification ignores it.
  Guid ShowNotificationPermanent(NotificationType, const std::string&) override { return {}; }
  Guid ShowCustomNotificationPermanent(const Ref<SceneObject>&, const std::string&) override { return {}; }
  void HideNotification(const Guid&) override {}
};
// Keeps runs independent of each other: nothing is saved, and loading finds no options. The stub
// and the main factory each get a manager with such a store.
struct EmptyOptionsStore : IApplicationOptionsStore {
  void Save(const ApplicationOptionsDto&) override {}
  std::optional<ApplicationOptionsDto> Load() override { return {}; }
};
// Always yields a geoid height of 46 m, without a request to the backend.
struct FixedUndulationDetector : IGeoidUndulationDetector {
  RoutineOf<double> DetectUndulation(const GeoCoordinate&) override { return YieldUndulation(); }
  // Static, so the coroutine holds no pointer to the detector and can finish even if the detector
  // is gone.
  static RoutineOf<double> YieldUndulation() { co_yield 46.0; }
};

// Passes all calls to another provider, which belongs to a scene object.
struct ForwardingProvider : IGnssProvider {
  explicit ForwardingProvider(IGnssProvider& provider) : WrappedProvider(provider) {}
  void GetGnssDevicesAsync(const std::string& pattern, GnssDevicesCallback success, GnssErrorCallback error) override {
    WrappedProvider.GetGnssDevicesAsync(pattern, std::move(success), std::move(error));
  }
  void StartListenDeviceAsync(const std::string& id, GnssConnectedCallback success, GnssErrorCallback error,
                              GnssDataCallback data) override {
    WrappedProvider.StartListenDeviceAsync(id, std::move(success), std::move(error), std::move(data));
  }
  void StopListenDevice() override { WrappedProvider.StopListenDevice(); }
  // Not owned. The factory has to hand out a unique_ptr, and destroying this wrapper leaves the
  // wrapped provider alive. The wrapped provider must outlive the wrapper.
  IGnssProvider& WrappedProvider;
};

// Creates the providers of all sources, also of those that the application's options cannot select.
class AllProvidersFactory : public IGnssProviderFactory {
 public:
  // Keeps a reference to the options, not a copy, so they must outlive the factory. In Run they
  // do, because the caller holds them until Run returns.
  AllProvidersFactory(std::shared_ptr<IGnssProviderFactory> mainFactory, SceneObject& services,
                      INtpProvider* ntpProvider, const Options& options)
      : _mainFactory(std::move(mainFactory)), _services(&services), _ntpProvider(ntpProvider), _options(options) {}

  // Has to be called before the manager asks for a provider, because CreateGnssProvider reads the
  // name at that moment. Providers that already exist do not change.
  void SelectSource(const std::string& source) { _sourceName = source; }

  std::unique_ptr<IGnssProvider> CreateGnssProvider(GnssMode mode, ExternalGnssProviderDetails details,
                                                    Component* host) override {
    // The three sources without a mode are chosen by name alone, and mode and details are ignored
    // for them. Any other name goes to the main factory, which decides by mode and details.
    if (_sourceName == "accessory")
      return std::make_unique<ExternalAccessoryGnssProvider>(CurrentPositioning().Accessory);
    if (_sourceName == "stub") return std::make_unique<ForwardingProvider>(*_services->Get<GnssProviderStub>());
    if (_sourceName == "relay")
      return std::make_unique<BridgeGnssProvider>(
          host, &_services->GetOrAdd<ExecuteOnMainThread>(), "demo", "Shared receiver", _ntpProvider, "127.0.0.1",
          _options.SourceRelayPort, std::make_shared<GnssBridgeMessagesDispatcher>());
    return _mainFactory->CreateGnssProvider(mode, details, host);
  }
  // Answers for the mode only, whatever source is selected. For "accessory", "stub" and "relay",
  // Run passes the mode of "bluetooth", so the main factory is asked about that one.
  bool HasProvider(GnssMode mode, ExternalGnssProviderDetails details) const override {
    return _mainFactory->HasProvider(mode, details);
  }

 private:
  const std::shared_ptr<IGnssProviderFactory> _mainFactory;
  const Ref<SceneObject> _services;
  INtpProvider* const _ntpProvider;
  const Options& _options;
  // Empty until the first SelectSource; the main factory then creates the provider.
  std::string _sourceName;
};

// Sends the fixes to other monitors, as a relay does, with the delays and interruptions from the options.
class RelaySimulation {
 public:
  // The time of the first disconnect is computed from the member _secondsBetweenDisconnects.
  // Members are initialised in the order of their declaration, so that member has to stay declared
  // before _nextDisconnectAt.
  explicit RelaySimulation(const Options& options)
      : _relayPeer(options.OwnRelayPort),
        _fixDelaySeconds(options.FixDelaySeconds),
        _secondsBetweenDisconnects(options.SecondsBetweenDisconnects),
        _nextDisconnectAt(CurrentClock().MonotonicSeconds() + _secondsBetweenDisconnects) {}

  // Writes the message now and only sends it later, so a delayed fix keeps the content it had on
  // arrival. With a delay of 1.5 s, a fix added at 10.0 is due at 11.5. The delay is the same for
  // all fixes, so the queue stays sorted by time.
  void Add(const GnssData& fix) {
    _delayedMessages.emplace_back(CurrentClock().MonotonicSeconds() + _fixDelaySeconds, WriteGnssMessage(fix));
  }
  // Has to be called regularly, since nothing is sent between calls. Because the queue is sorted,
  // it can stop at the first message that is not due yet.
  void SendDueMessages() {
    const double now = CurrentClock().MonotonicSeconds();
    while (!_delayedMessages.empty() && _delayedMessages.front().first <= now) {
      // Moved out first, because pop_front destroys the element.
      const std::string message = std::move(_delayedMessages.front().second);
      _delayedMessages.pop_front();
      // An interval of 0 turns disconnects off. Otherwise, the first message that is due at or
      // after the planned time is cut. With an interval of 5 s and a start at 100, a message sent
      // at 104.9 goes out whole, and one sent at 105.2 is cut. The next cut then follows at 110.2
      // or later.
      if (_secondsBetweenDisconnects <= 0 || now < _nextDisconnectAt) {
        _relayPeer.SendToConsumers(message);
        continue;
      }
      // The frame is built here because only its first half is sent before the connections close.
      // Consumers are left with an incomplete message, and this fix is not sent again, as it has
      // already left the queue.
      const std::string messageFrame = SerializeMessage(DataContent{message});
      _relayPeer.SendRaw(messageFrame.substr(0, messageFrame.size() / 2));
      _relayPeer.CloseConnections();
      _nextDisconnectAt = now + _secondsBetweenDisconnects;
    }
  }

 private:
  RelayPeer _relayPeer;
  const double _fixDelaySeconds, _secondsBetweenDisconnects;
  double _nextDisconnectAt;
  // Filled at the back by Add and emptied from the front by SendDueMessages.
  std::deque<std::pair<double, std::string>> _delayedMessages;  // each with its time to send, in monotonic seconds
};

// Points the application to the given server, signs in there with the session's device id and
// stores the answer in the session as "IdentityData". The URL is passed by value because the
// coroutine keeps running after the caller's expression has ended; a reference could dangle.
Routine SignIn(std::string serverUrl) {
  AppSettings::Instance().ReplaceBackendServer(serverUrl);
  const SessionPtr sessionProperties = SessionProperties();
  const IdentityApiClient client(serverUrl, sessionProperties);
  const auto signInTask = AsTask(client.SignInSuperDeviceByDeviceId(
      DeviceType::Android, sessionProperties->GetProperty<std::string>("DeviceId"), ExecutionContext::GetDeviceName()));
  // Hands control back until the request has ended. The result may be read only after that.
  co_yield signInTask.Run();
  sessionProperties->SetProperty("IdentityData", signInTask.Result());
}

// Makes the stub report the phone's current position in the simulated walk.
void MoveStubToPhone(GnssProviderStub& stub, const SimulatedWalk& walk) {
  const GeoCoordinate phoneLocation = walk.ToGeo(walk.CurrentPose().Position);
  stub.Latitude = phoneLocation.Latitude;
  stub.Longitude = phoneLocation.Longitude;
  // The walk's altitude includes the geoid height, while the stub expects the altitude without it:
  // 100 m with a geoid height of 46 m gives 54 m. GeoidHeight must be set before, which
  // AddStubProvider does.
  stub.OrthometricAltitude = phoneLocation.Altitude - *stub.GeoidHeight;
}

// Prepares the stub completely before the manager can use it: the position is given explicitly,
// one device can be found, and that device is already named as connected. MoveStubToPhone supplies
// the position before each frame.
void AddStubProvider(SceneObject& services, INtpProvider* ntpProvider) {
  auto& stub = services.Add<GnssProviderStub>();
  stub.Init(std::make_shared<ApplicationOptionsManager>(std::make_shared<EmptyOptionsStore>()), ntpProvider);
  stub.FixMode = GnssProviderStub::Mode::Explicit;
  // The same height as in FixedUndulationDetector, so that the sources agree on altitudes.
  stub.GeoidHeight = 46;
  stub.StubGnssDevices = std::vector<GnssDeviceInfo>{{"stub", "Stub"}};
  stub.StubConnectedGnssDevice = "Stub";
}

void PrintFix(const std::string& source, GnssManager& manager, const SimulatedWalk& walk) {
  // Read once, so that all columns of the line describe the same fix.
  const GnssData fix = manager.ReadGnss();
  std::printf("%7.1f s  %-9s  %-17s  ", walk.ElapsedSeconds(), source.c_str(), ToText(manager.GetStatus()).c_str());
  // Time, source and status are already printed, so a line without a fix still shows why one may
  // be absent. "no fix" completes that line.
  if (!fix.IsValid()) {
    std::puts("no fix");
    return;
  }
  // The truth is the position at the time of printing, not at the time of the fix. The distance of
  // an old fix therefore includes the way walked since.
  const GeoCoordinate truePosition = walk.ToGeo(walk.CurrentPose().Position);
  std::printf("%-15s  %11.7f %11.7f %7.2f m  ± %5.2f m  %6.2f m from the truth\n",
              manager.GetConnectedDevice().Name.c_str(), fix.Latitude, fix.Longitude, fix.Altitude.value_or(0),
              fix.MetaInfo.HorizontalAccuracy, GeoCoordinate::Distance(ToGeoCoordinate(fix), truePosition));
}

// Builds the simulated phone and the application's services, then runs the sources one after the
// other in a single frame loop. The order of the setup matters: the clock comes first because
// later objects read the time, and locals that others point to are declared before them, since
// destruction runs in reverse.
void Run(const Options& options) {
  constexpr double FRAME_SECONDS = 1.0 / 30;
  SetConsoleLogEnabled(options.WritesLog);
  LogManager::SetFactory(std::make_shared<CustomLogFactory>());
  LoadLocalisation(ResourceFolder() / "Localisation");
  std::shared_ptr<VirtualClock> virtualClock;
  // Starts at the present UTC time and from then on moves only when the frame loop advances it.
  if (options.UsesVirtualClock) SetCurrentClock(virtualClock = std::make_shared<VirtualClock>(CurrentClock().UtcNow()));

  // Declared before the phone, which uses its path, so the folder is removed only after the phone
  // is gone.
  const TemporaryFolder folder;
  SimulatedPhone phone(Scenario(options.ScenarioPath), folder.Path, "", false);
  phone.Install(false);
  SimulatedPositioning::AddTo(phone);
  phone.Permissions->Request("ACCESS_FINE_LOCATION", [](bool) {});

  // The main factory gets its address. It is declared before the engine and the services and is
  // therefore destroyed after them.
  StringEvent deepLinkEvent;
  Engine engine;
  engine.SetFrameHandlers({.ReadPhone = [&] { phone.Update(); }});
  const auto services = SceneObject::Create("Services");
  services->Add<ExecutionContext>();
  auto& ntpProvider = services->Add<NtpProvider>();
  auto& manager = services->Add<GnssManager>();
  // Has to precede the frame loop, which fetches the stub in each frame, whatever source is
  // selected.
  AddStubProvider(*services, &ntpProvider);
  const auto providerFactory = std::make_shared<AllProvidersFactory>(
      std::make_shared<MainGnssProviderFactory>(
          std::make_shared<FixedUndulationDetector>(), &deepLinkEvent,
          std::make_shared<ApplicationOptionsManager>(std::make_shared<EmptyOptionsStore>()), &ntpProvider,
          std::make_shared<GnssBridgeMessagesDispatcher>()),
      *services, &ntpProvider, options);
  manager.Init(&services->Add<ConsoleNotifications>(), std::make_shared<FirstActiveGnssDeviceSelectionStrategy>(),
               providerFactory, std::make_shared<SpareGnssProviderFactory>());
  // Nothing waits for the end of the sign-in, so the first source starts while it may still be
  // running.
  if (!options.ServerUrl.empty()) manager.StartRoutine(SignIn(options.ServerUrl));
  std::optional<RelaySimulation> relaySimulation;
  if (options.OwnRelayPort != 0) {
    relaySimulation.emplace(options);
    // Queues the fixes of whatever source is active, so other monitors see the changes between
    // sources too.
    manager.OnNewGnss.AddListener(&manager, [&](const GnssData& fix) { relaySimulation->Add(fix); });
  }

  const double startedAt = CurrentClock().MonotonicSeconds();
  // Counts lines over the whole run and is not reset for each source. One line is due per second,
  // so it also tells how many seconds have been handled.
  int printedLineCount = 0;
  for (const std::string& sourceName : options.Sources) {
    const auto sourceAndMode = MODES_BY_SOURCE.find(sourceName);
    // Sources without a mode borrow the one of "bluetooth", because the manager needs a mode.
    // SelectSource makes sure that the factory still creates the right provider.
    const auto& [mode, details] =
        sourceAndMode == MODES_BY_SOURCE.end() ? MODES_BY_SOURCE.at("bluetooth") : sourceAndMode->second;
    // Before the change of mode, so that the factory already knows the name when the manager asks
    // for a provider.
    providerFactory->SelectSource(sourceName);
    manager.ChangeGnssMode(mode, details);
    for (const int lineCountAtEnd = printedLineCount + options.SecondsPerSource; printedLineCount < lineCountAtEnd;) {
      const double frameStartedAt = CurrentClock().MonotonicSeconds();
      // Each frame adds a thirtieth of a second, so about 30 frames make one printed line, however
      // long they really take.
      if (virtualClock) virtualClock->Advance(FRAME_SECONDS);
      MoveStubToPhone(*services->Get<GnssProviderStub>(), *phone.Walk);
      engine.RunFrame();
      // After the frame, so that a fix that arrived in it without a delay is sent at once.
      if (relaySimulation) relaySimulation->SendDueMessages();
      // Prints at most one line per frame. If a frame takes several seconds, the next frames print
      // the lines that are behind, so the count stays in step with the time.
      if (CurrentClock().MonotonicSeconds() - startedAt >= printedLineCount + 1) {
        PrintFix(sourceName, manager, *phone.Walk);
        ++printedLineCount;
      }
      // Waits until a time measured from the frame's start, so the work done in the frame does not
      // lengthen it. With the virtual clock there is no wait at all.
      if (!virtualClock) CurrentClock().SleepUntil(frameStartedAt + FRAME_SECONDS);
    }
  }
}

}  // namespace

int main(int argumentCount, char** arguments) {
  std::setvbuf(stdout, nullptr, _IOLBF, BUFSIZ);  // writes each line at once, to keep the order of output and log
  int exitCode = 0;
  try {
    // Leaves out the first argument, which is the program's name.
    const std::vector<std::string> optionTexts(arguments + 1, arguments + argumentCount);
    // Only a lone --help counts. Together with other arguments it reaches ReadOptions, which
    // refuses it as unknown.
    if (optionTexts == std::vector<std::string>{"--help"})
      std::fputs(USAGE, stdout);
    else
      Run(ReadOptions(optionTexts));
  } catch (const std::invalid_argument& error) {
    // This handler must come before the one for std::exception, the base class, which would
    // otherwise catch these errors as well and leave out the usage.
    std::fprintf(stderr, "%s\n%s", error.what(), USAGE);
    exitCode = 2;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    exitCode = 2;
  }
  // Reached after success and after errors alike. By then, Run's local objects are destroyed, so
  // none of them still needs the clock that is replaced next.
  StopHttp();
  SetCurrentClock(nullptr);
  return exitCode;
}

#include "GnssProviderContractValidator.h"
#include "ManagerRig.h"
#include "UnpausedClock.h"

namespace plom {
namespace {

// Once connected, the manager returns the newest fix, but raises at most ten events a second.
TEST_F(GnssManagerTest, ConnectsAtFirstReadGnss) {
  ChooseCompany({.DefaultLatitude = 45.5, .DefaultLongitude = -73.6});
  Rig.Wait(1);
  EXPECT_EQ(Source.CreatedProviderCount, 0);
  for (int i = 0; i < 5; ++i) {  // only the first call starts a connection
    const GnssData defaultFix = Manager->ReadGnss();
    EXPECT_FALSE(defaultFix.IsValid());
    EXPECT_EQ(defaultFix.Latitude, 45.5);
  }
  ASSERT_TRUE(Rig.RunUntil([&] { return Source.Send != nullptr; }, 1));
  EXPECT_EQ(Manager->GetConnectedDevice().Name, "None");

  for (int i = 1; i <= 50; ++i) Source.Send(CreateFix(i, 1));
  EXPECT_EQ(Manager->ReadGnss().Latitude, 50);
  Rig.RunFrames(2);
  EXPECT_EQ(EventLatitudes, std::vector<double>{50});
  EXPECT_EQ(Manager->GetConnectedDevice().Name, "Rover 7");
  EXPECT_EQ(Manager->GetConnectedDevice().Id, "1");
  EXPECT_EQ(Statuses, std::vector{GnssStatus::ConnectedExternal});
  EXPECT_EQ(Notifications->Texts.size(), 1u);
  EXPECT_EQ(Rig.LogCount("can't handle event"), 0);
}

TEST_F(GnssManagerTest, ConnectsOnlyAfterModeIsChosen) {
  Manager->RequireModeBeforeConnection();
  Manager->ReadGnss();
  Rig.RunFrames(5);
  EXPECT_EQ(Source.CreatedProviderCount, 0);
  Manager->ChangeGnssMode(GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth);
  ASSERT_TRUE(Connect());
  EXPECT_EQ(Source.CreatedProviderCount, 1);
  EXPECT_EQ(Source.Mode, GnssMode::ExternalOnly);
}

// If a timestamp is more than a second in the future, the time of arrival is used.
TEST_F(GnssManagerTest, ReplacesFutureTimestampsByArrivalTime) {
  Manager->SetNtpProvider(&RoutineHost->Object().Add<TestNtpProvider>());
  ASSERT_TRUE(Connect());
  for (const auto& [secondsAhead, expectedSecondsAhead] :
       {std::pair(18.0, 0.0), {1.2, 0.0}, {0.8, 0.8}, {-2.0, -2.0}}) {
    const UtcTime now = Rig.Clock().UtcNow();
    const auto startOfToday = std::chrono::floor<std::chrono::days>(now);
    GnssData fix = CreateFix(51, 1);
    fix.MetaInfo.Gga.FixTime = AddSeconds(now, secondsAhead) - startOfToday;
    Source.Send(fix);
    EXPECT_NEAR(SecondsBetween(now, startOfToday + *Manager->ReadGnss().MetaInfo.Gga.FixTime), expectedSecondsAhead,
                0.01)
        << secondsAhead;
  }
}

// An old fix is invalid, even if the source repeats it. But a fix that has just arrived is valid, whatever its
// timestamp.
TEST_F(GnssManagerTest, RejectsOldFixes) {
  auto& ntpProvider = RoutineHost->Object().Add<TestNtpProvider>();
  Manager->SetNtpProvider(&ntpProvider);
  ASSERT_TRUE(Connect());
  const auto isFixValidAfterRepeating = [&](double timestampOffset, double seconds) {
    GnssData fix = CreateFix(51, 1);
    const UtcTime fixTime = AddSeconds(ntpProvider.GetNetworkTime(), timestampOffset);
    fix.MetaInfo.Gga.FixTime = fixTime - std::chrono::floor<std::chrono::days>(fixTime);
    for (int i = 0; i < seconds * 2; ++i) Source.Send(fix), Rig.Wait(0.5);
    return Manager->ReadGnss().IsValid();
  };
  EXPECT_TRUE(isFixValidAfterRepeating(0, 13));
  EXPECT_FALSE(isFixValidAfterRepeating(0, 15));
  EXPECT_FALSE(isFixValidAfterRepeating(-4, 11));
  EXPECT_TRUE(isFixValidAfterRepeating(-60, 1));
  EXPECT_TRUE(isFixValidAfterRepeating(0, 1));
  Rig.TheEngine().NotifyPause(true);
  Rig.AdvanceWithoutFrames(60);
  Rig.TheEngine().NotifyPause(false);
  EXPECT_FALSE(Manager->ReadGnss().IsValid());
  EXPECT_EQ(Manager->GetStatus(), GnssStatus::ConnectedExternal);
}

// The phone falls asleep before the event for the last fix is raised. After the sleep, the event is raised, but the fix
// is out of date. The monotonic clock stops while the phone sleeps.
TEST_F(GnssManagerTest, AddsSleepToAgeOfFixes) {
  const auto clock = std::make_shared<SleepingPhoneClock>(Rig.Clock());
  SetCurrentClock(clock);
  ASSERT_TRUE(Connect());
  Rig.Wait(0.5);
  Source.Send(CreateFix(52, 1));
  Rig.TheEngine().NotifyPause(true);
  clock->SecondsAsleep = 600;
  Rig.TheEngine().NotifyPause(false);
  Rig.RunFrames(3);
  EXPECT_EQ(EventLatitudes.back(), 52);
  EXPECT_FALSE(Manager->ReadGnss().IsValid());
}

TEST_F(GnssManagerTest, InternalReceiverConnectsWithoutNotification) {
  Source.DeviceName = "Internal device";
  ASSERT_TRUE(Connect());
  EXPECT_EQ(Statuses, std::vector{GnssStatus::ConnectedInternal});
  EXPECT_TRUE(Notifications->Texts.empty());
}

TEST_F(GnssManagerTest, ConnectsDespiteFailingListener) {
  Manager->OnNewGnss.AddListener(&*RoutineHost, [](const GnssData&) { throw std::runtime_error("listener"); });
  EXPECT_TRUE(Connect());
}

// A provider may fail at any step. Once it works again, the manager connects within two attempts.
class GnssManagerFailureTest : public GnssManagerTest, public ::testing::WithParamInterface<ProviderStep> {};

TEST_P(GnssManagerFailureTest, ReconnectsAfterFailure) {
  const bool failsAtStop = GetParam() == ProviderStep::Stop;
  ASSERT_TRUE(!failsAtStop || Connect());
  Source.FailsAt = GetParam();
  if (failsAtStop) Manager->ChangeGnssMode(GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth);
  Manager->ReadGnss();
  RunWithFixes([] { return false; }, 40);
  // The manager replaces a provider even if the provider fails to stop.
  EXPECT_EQ(Manager->GetStatus() == GnssStatus::Disconnected, !failsAtStop);
  EXPECT_EQ(Manager->ReadGnss().IsValid(), failsAtStop);
  EXPECT_TRUE(GetParam() != ProviderStep::Data || Source.CreatedProviderCount > 1);  // connects again if no data arrive
  Source.FailsAt = ProviderStep::None;
  EXPECT_TRUE(RunWithFixes([&] { return Manager->GetStatus() == GnssStatus::ConnectedExternal; }, 16));
  EXPECT_EQ(Source.Mode, failsAtStop ? GnssMode::ExternalOnly : GnssMode::Internal);
}

INSTANTIATE_TEST_SUITE_P(Steps, GnssManagerFailureTest,
                         ::testing::Values(ProviderStep::Create, ProviderStep::List, ProviderStep::ListCallback,
                                           ProviderStep::NoDevices, ProviderStep::Connect,
                                           ProviderStep::ConnectCallback, ProviderStep::Data, ProviderStep::Stop));

TEST_F(GnssManagerTest, LimitsRepeatedLogEntries) {
  for (const ProviderStep failingStep : {ProviderStep::None, ProviderStep::ListCallback, ProviderStep::NoDevices,
                                         ProviderStep::ConnectCallback, ProviderStep::Data}) {
    SCOPED_TRACE(static_cast<int>(failingStep));
    Source.FailsAt = failingStep;
    Manager->ChangeGnssMode(GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth);
    Manager->ReadGnss();
    const auto runFor = [&](double seconds) {
      RunWithFixes(
          [&] {
            if (Source.Send && failingStep == ProviderStep::Data) Source.Send(GnssData::InvalidData(0, 0));
            return false;
          },
          seconds);
    };
    runFor(60);
    Rig.ClearLog();
    runFor(3600);
    EXPECT_GE(Rig.Log().size(), 6u);
    EXPECT_LE(Rig.Log().size(), 300u);
  }
}

TEST_F(GnssManagerTest, DisconnectsIfNoValidFixArrives) {
  ASSERT_TRUE(Connect());
  Source.FailsAt = ProviderStep::Data;
  ASSERT_TRUE(Rig.RunUntil(
      [&] {
        Source.Send(GnssData::InvalidData(0, 0));
        return Manager->GetStatus() == GnssStatus::Disconnected;
      },
      14.5));
  EXPECT_FALSE(Manager->ReadGnss().IsValid());
  const auto sendByStoppedProvider = Source.Send;
  Rig.RunFrames();
  sendByStoppedProvider(CreateFix(51, 1));  // a fix that arrives after the provider was stopped
  EXPECT_FALSE(Manager->ReadGnss().IsValid());
  Source.FailsAt = ProviderStep::None;
  EXPECT_TRUE(RunWithFixes([&] { return Manager->GetStatus() == GnssStatus::ConnectedExternal; }, 16));
}

TEST_F(GnssManagerTest, LostConnectionInvalidatesFixAtOnce) {
  ASSERT_TRUE(Connect());
  ASSERT_TRUE(Manager->ReadGnss().IsValid());
  Source.ReportError(ErrorReason("out of range"));
  EXPECT_FALSE(Manager->ReadGnss().IsValid());
  EXPECT_TRUE(Rig.RunUntil([&] { return Manager->GetStatus() == GnssStatus::Disconnected; }, 1));
  EXPECT_TRUE(RunWithFixes([&] { return Manager->GetStatus() == GnssStatus::ConnectedExternal; }, 1));
}

TEST_F(GnssManagerTest, KeepsConnectionWhilePhoneSleeps) {
  Source.FailsAt = ProviderStep::Data;
  Manager->ReadGnss();
  ASSERT_TRUE(Rig.RunUntil([&] { return Source.Send != nullptr; }, 1));
  const auto sleepForMinute = [&] {
    Rig.TheEngine().NotifyPause(true);
    Rig.AdvanceWithoutFrames(60);
    Rig.TheEngine().NotifyPause(false);
    Rig.Wait(1);  // the receiver needs a second to send data again
  };
  sleepForMinute();  // while the manager waits for valid data
  Source.FailsAt = ProviderStep::None;
  ASSERT_TRUE(RunWithFixes([&] { return Manager->GetStatus() == GnssStatus::ConnectedExternal; }, 1));
  sleepForMinute();
  RunWithFixes([] { return false; }, 10);
  EXPECT_EQ(Statuses, std::vector{GnssStatus::ConnectedExternal});
  EXPECT_EQ(Source.CreatedProviderCount, 1);
}

TEST_F(GnssManagerTest, NewModeTakesEffectWithNextConnection) {
  ASSERT_TRUE(Connect());
  Manager->ChangeGnssMode(GnssMode::ExternalWithPrecissionDetection, ExternalGnssProviderDetails::GnssDirect);
  Rig.RunFrames(2);
  Manager->ChangeGnssMode(GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth);
  Rig.RunFrames(2);
  EXPECT_EQ(Manager->GetGnssMode(), GnssMode::Internal);
  EXPECT_TRUE(RunWithFixes([&] { return Manager->GetGnssMode() == GnssMode::ExternalOnly; }, 7.5));
  EXPECT_EQ(Source.Mode, GnssMode::ExternalOnly);
  EXPECT_TRUE(RunWithFixes([&] { return Manager->GetStatus() == GnssStatus::ConnectedExternal; }, 1));
  EXPECT_EQ(Rig.LogCount("None connection slot"), 0);
}

// The user's receiver is the last one in the phone's list. It must be found, although the others do not work.
TEST_F(GnssManagerTest, TriesPairedReceiversUntilOneResponds) {
  Source.PairedDevices = {{"office", ""}, {"headset", ""}, {"colleague", ""}, {"own", ""}};
  Source.SwitchedOffDeviceIds = {"office", "colleague"};
  Source.SilentDeviceIds = {"headset"};
  const auto chooseMode = [&](GnssMode mode) { Manager->ChangeGnssMode(mode, ExternalGnssProviderDetails::Bluetooth); };
  const auto connectedIdAfter = [&](double seconds) {
    RunWithFixes([&] { return Manager->GetStatus() != GnssStatus::Disconnected; }, seconds);
    return Manager->GetConnectedDevice().Id;
  };
  chooseMode(GnssMode::ExternalOnly);
  Manager->ReadGnss();
  EXPECT_EQ(connectedIdAfter(15), "own");

  // The battery of the user's receiver is empty. The manager must not connect to a colleague's receiver nearby.
  Source.SwitchedOffDeviceIds = {"own"};
  Source.ReportError(ErrorReason("out of range"));
  Rig.RunFrames(3);
  EXPECT_EQ(connectedIdAfter(60), "None");
  chooseMode(GnssMode::ExternalOnly);  // choosing the same mode again must not connect a colleague's receiver
  EXPECT_EQ(connectedIdAfter(60), "None");
  Source.PairedDevices.pop_back();  // some plug-ins list only devices in range
  EXPECT_EQ(connectedIdAfter(60), "None");
  Source.PairedDevices.push_back({"own", ""});
  Source.SwitchedOffDeviceIds = {};
  EXPECT_EQ(connectedIdAfter(15), "own");

  // If external mode is chosen again, the manager returns to the last receiver. If that is off, it tries the others.
  chooseMode(GnssMode::Internal);
  Rig.Wait(1);
  RunWithFixes([&] { return Manager->GetGnssMode() == GnssMode::Internal; });
  RunWithFixes([] { return false; }, 3);
  chooseMode(GnssMode::ExternalOnly);
  RunWithFixes([&] { return Manager->GetGnssMode() == GnssMode::ExternalOnly; });
  EXPECT_EQ(connectedIdAfter(5), "own");
  Source.SwitchedOffDeviceIds = {"own", "office"};
  chooseMode(GnssMode::ExternalWithPrecissionDetection);
  RunWithFixes([&] { return Manager->GetGnssMode() != GnssMode::ExternalOnly; });
  EXPECT_EQ(connectedIdAfter(25), "colleague");
}

// The receiver was just switched on, and searches for satellites. Meanwhile, the manager must not switch to the other
// paired receiver.
TEST_F(GnssManagerTest, StaysWithReceiverThatSearchesForSatellites) {
  Manager->ChangeGnssMode(GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth);
  Manager->ReadGnss();
  GnssData invalidFix = CreateFix(51, 1);
  invalidFix.MetaInfo.IsValid = false;
  invalidFix.MetaInfo.RawData = "$GNGGA,,,,,,0,,,,,,,,*78";
  Rig.RunUntil(
      [&] {
        if (Source.Send) Source.Send(invalidFix);
        return false;
      },
      30);
  ASSERT_TRUE(RunWithFixes([&] { return Manager->GetStatus() != GnssStatus::Disconnected; }));
  EXPECT_EQ(Manager->GetConnectedDevice().Id, "1");
}

TEST_F(GnssManagerTest, WaitsForValidFixUntilTimeout) {
  Source.FailsAt = ProviderStep::Data;
  const double startedAt = Rig.Clock().MonotonicSeconds();
  EXPECT_FALSE(ResultOf(Manager->ReadGnssWithTimeout(0)).IsValid());
  EXPECT_LT(Rig.Clock().MonotonicSeconds() - startedAt, 0.2);
  EXPECT_FALSE(ResultOf(Manager->ReadGnssWithTimeout()).IsValid());
  EXPECT_NEAR(Rig.Clock().MonotonicSeconds() - startedAt, 7, 0.5);
  Source.FailsAt = ProviderStep::None;
  ASSERT_TRUE(RunWithFixes([&] { return Manager->ReadGnss().IsValid(); }));
  EXPECT_TRUE(ResultOf(Manager->ReadGnssWithTimeout(0)).IsValid());
}

TEST_F(GnssManagerTest, DestructionStopsProvider) {
  ASSERT_TRUE(Connect());
  const int stopCountBefore = Source.StopCount;
  Destroy(Ref<SceneObject>(&Manager->Object()));
  Rig.RunFrames();
  EXPECT_EQ(Source.AliveProviderCount, 0);
  EXPECT_GT(Source.StopCount, stopCountBefore);
}

// The provider breaks the contract of IGnssProvider. The validator must
// - pass on only the first result of a search
// - replace exceptions, except std::invalid_argument
// - mark a fix beyond the pole as invalid
// - ignore fixes that arrive after StopListenDevice()
TEST_F(GnssTest, ValidatorCorrectsProviderFaults) {
  struct FaultyProvider : IGnssProvider {
    explicit FaultyProvider(FaultyProvider*& self) { self = this; }
    void GetGnssDevicesAsync(const std::string&, GnssDevicesCallback success, GnssErrorCallback error) override {
      error(ErrorReason("first"));
      success({});
      throw std::runtime_error("cause");
    }
    void StartListenDeviceAsync(const std::string& id, GnssConnectedCallback, GnssErrorCallback,
                                GnssDataCallback data) override {
      if (id.empty()) throw std::invalid_argument("id");
      OnData = data;
    }
    void StopListenDevice() override { throw 5; }
    GnssDataCallback OnData;
  };
  FaultyProvider* faultyProvider = nullptr;
  GnssProviderContractValidator validator(std::make_unique<FaultyProvider>(faultyProvider));
  std::string callbackTexts;
  EXPECT_EQ(ExceptionMessageOf([&] {
              validator.GetGnssDevicesAsync(
                  "", [&](const auto&) { callbackTexts += "success "; },
                  [&](const ErrorReason& reason) { callbackTexts += reason.ErrorMessage; });
            }),
            "GetGnssDevicesAsync shouldn't throw any exceptions except ArgumentException/ArgumentNullException");
  EXPECT_EQ(callbackTexts, "first");

  std::vector<GnssData> receivedFixes;
  const auto startListening = [&](const std::string& id) {
    validator.StartListenDeviceAsync(
        id, [](const auto&, const auto&) {}, [](const auto&) {},
        [&](const GnssData& data) { receivedFixes.push_back(data); });
  };
  EXPECT_EQ(ExceptionMessageOf([&] { startListening(""); }), "id");
  startListening("1");
  faultyProvider->OnData(CreateFix(95, 10));
  faultyProvider->OnData(CreateFix(45, 10));
  ASSERT_EQ(receivedFixes.size(), 2u);
  EXPECT_FALSE(receivedFixes[0].IsValid());
  EXPECT_EQ(receivedFixes[0].Latitude, 0);
  EXPECT_TRUE(receivedFixes[1].IsValid());
  EXPECT_EQ(ExceptionMessageOf([&] { validator.StopListenDevice(); }),
            "StopListenDevice shouldn't throw any exceptions");
  faultyProvider->OnData(CreateFix(45, 10));
  EXPECT_EQ(receivedFixes.size(), 2u);
}

TEST_F(GnssTest, DetectsInvalidFixes) {
  const std::vector<std::tuple<double, double, bool>> cases{
      {0, 0, false}, {0, 1e-8, true}, {5e-9, -5e-9, false}, {51, 0, true}};
  for (const auto& [latitude, longitude, isValid] : cases) EXPECT_EQ(CreateFix(latitude, longitude).IsValid(), isValid);
  const GnssData invalidFix = GnssData::InvalidData(45.5, -73.6);
  EXPECT_FALSE(invalidFix.IsValid());
  EXPECT_EQ(invalidFix.MetaInfo.HorizontalAccuracy, 2147483647);
  EXPECT_EQ(invalidFix.MetaInfo.HorizontalAccuracyOrStub(), 0.029999999329447746);
  EXPECT_EQ(ExceptionMessageOf([] { CreateFix(1, std::nan("")); }),
            "longitude should be finite (zero, normal or subnormal double)");
  constexpr double LARGEST_DOUBLE = std::numeric_limits<double>::max(),
                   LARGEST_FLOAT = std::numeric_limits<float>::max();
  // If the altitude is unknown, some programs report infinity or the largest number.
  for (const double unknownAltitude : {double(INFINITY), LARGEST_DOUBLE, -LARGEST_DOUBLE, LARGEST_FLOAT})
    EXPECT_EQ(ExceptionMessageOf([&] { GnssData(1, 1, unknownAltitude, {}); }),
              "altitude should be finite (zero, normal or subnormal double)");
  EXPECT_EQ(CreateFix(51, 1, 4).MetaInfo.HorizontalAccuracyOrStub(), 4);  // the accuracy is trusted by default
}

}  // namespace
}  // namespace plom

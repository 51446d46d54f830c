#include "GnssProviderContractValidator.h"
#include "ManagerRig.h"
#include "UnpausedClock.h"

namespace plom {
namespace {

// Once connected, the manager returns the newest fix, but raises at most ten events a second.
TEST_F(GnssManagerTest, ConnectsAtFirstReadGnss) {
  ChooseCompany({.DefaultLatitude = 45.5, .DefaultLongitude = -73.6});
  Rig.Wait(1);
  EXPECT_EQ(Source.CreatedCount, 0);
  for (int i = 0; i < 5; ++i) {  // later calls start no other connection
    const GnssData none = Manager->ReadGnss();
    EXPECT_FALSE(none.IsValid());
    EXPECT_EQ(none.Latitude, 45.5);
  }
  ASSERT_TRUE(Rig.RunUntil([&] { return Source.Send != nullptr; }, 1));
  EXPECT_EQ(Manager->GetConnectedDevice().Name, "None");

  for (int i = 1; i <= 50; ++i) Source.Send(Fix(i, 1));
  EXPECT_EQ(Manager->ReadGnss().Latitude, 50);
  Rig.RunFrames(2);
  EXPECT_EQ(AnnouncedLatitudes, std::vector<double>{50});
  EXPECT_EQ(Manager->GetConnectedDevice().Name, "Rover 7");
  EXPECT_EQ(Manager->GetConnectedDevice().Id, "1");
  EXPECT_EQ(Statuses, std::vector{GnssStatus::ConnectedExternal});
  EXPECT_EQ(ToastLog->Shown.size(), 1u);
  EXPECT_EQ(Rig.LogCount("can't handle event"), 0);
}

TEST_F(GnssManagerTest, ConnectsOnlyAfterModeIsChosen) {
  Manager->WaitForGnssMode();
  Manager->ReadGnss();
  Rig.RunFrames(5);
  EXPECT_EQ(Source.CreatedCount, 0);
  Manager->ChangeGnssMode(GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth);
  ASSERT_TRUE(Connect());
  EXPECT_EQ(Source.CreatedCount, 1);
  EXPECT_EQ(Source.Mode, GnssMode::ExternalOnly);
}

// If a timestamp is more than a second in the future, the time of arrival is used.
TEST_F(GnssManagerTest, CorrectsTimestampsInTheFuture) {
  Manager->SetNetworkTime(&Owner->Object().Add<TestNtpProvider>());
  ASSERT_TRUE(Connect());
  for (const auto& [ahead, taken] : {std::pair(18.0, 0.0), {1.2, 0.0}, {0.8, 0.8}, {-2.0, -2.0}}) {
    const UtcTime now = Rig.Clock().UtcNow();
    const auto today = std::chrono::floor<std::chrono::days>(now);
    GnssData fix = Fix(51, 1);
    fix.MetaInfo.Gga.FixTime = AddSeconds(now, ahead) - today;
    Source.Send(fix);
    EXPECT_NEAR(SecondsBetween(now, today + *Manager->ReadGnss().MetaInfo.Gga.FixTime), taken, 0.01) << ahead;
  }
}

// An old fix is invalid, even if the source repeats it. But a fix that has just arrived is valid, whatever its
// timestamp.
TEST_F(GnssManagerTest, RejectsOldFixes) {
  auto& time = Owner->Object().Add<TestNtpProvider>();
  Manager->SetNetworkTime(&time);
  ASSERT_TRUE(Connect());
  const auto repeat = [&](double taken, double seconds) {
    GnssData fix = Fix(51, 1);
    const UtcTime now = AddSeconds(time.GetNetworkTime(), taken);
    fix.MetaInfo.Gga.FixTime = now - std::chrono::floor<std::chrono::days>(now);
    for (int i = 0; i < seconds * 2; ++i) Source.Send(fix), Rig.Wait(0.5);
    return Manager->ReadGnss().IsValid();
  };
  EXPECT_TRUE(repeat(0, 13));
  EXPECT_FALSE(repeat(0, 15));
  EXPECT_FALSE(repeat(-4, 11));
  EXPECT_TRUE(repeat(-60, 1));
  EXPECT_TRUE(repeat(0, 1));
  Rig.TheEngine().NotifyPause(true);
  Rig.AdvanceWithoutFrames(60);
  Rig.TheEngine().NotifyPause(false);
  EXPECT_FALSE(Manager->ReadGnss().IsValid());
  EXPECT_EQ(Manager->GetStatus(), GnssStatus::ConnectedExternal);
}

// The event for the last fix before the phone sleeps is raised when the phone wakes up. By then, the fix is out of
// date. The monotonic clock stops while the phone sleeps.
TEST_F(GnssManagerTest, AddsSleepToAgeOfFixes) {
  const auto clock = std::make_shared<SleepingPhoneClock>(Rig.Clock());
  SetCurrentClock(clock);
  ASSERT_TRUE(Connect());
  Rig.Wait(0.5);
  Source.Send(Fix(52, 1));
  Rig.TheEngine().NotifyPause(true);
  clock->Slept = 600;
  Rig.TheEngine().NotifyPause(false);
  Rig.RunFrames(3);
  EXPECT_EQ(AnnouncedLatitudes.back(), 52);
  EXPECT_FALSE(Manager->ReadGnss().IsValid());
}

TEST_F(GnssManagerTest, InternalReceiverConnectsWithoutNotification) {
  Source.DeviceName = "Internal device";
  ASSERT_TRUE(Connect());
  EXPECT_EQ(Statuses, std::vector{GnssStatus::ConnectedInternal});
  EXPECT_TRUE(ToastLog->Shown.empty());
}

TEST_F(GnssManagerTest, ConnectsDespiteFailingListener) {
  Manager->OnNewGnss.AddListener(&*Owner, [](const GnssData&) { throw std::runtime_error("listener"); });
  EXPECT_TRUE(Connect());
}

// A provider may fail at any step. Once it works again, the manager connects within two attempts.
class GnssManagerFailureTest : public GnssManagerTest, public ::testing::WithParamInterface<Step> {};

TEST_P(GnssManagerFailureTest, ReconnectsAfterFailure) {
  const bool failsLate = GetParam() == Step::Stop;
  ASSERT_TRUE(!failsLate || Connect());
  Source.FailsAt = GetParam();
  if (failsLate) Manager->ChangeGnssMode(GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth);
  Manager->ReadGnss();
  RunWithData([] { return false; }, 40);
  EXPECT_EQ(Manager->GetStatus() == GnssStatus::Disconnected, !failsLate);  // a failure to stop has no effect
  EXPECT_EQ(Manager->ReadGnss().IsValid(), failsLate);
  EXPECT_TRUE(GetParam() != Step::Data || Source.CreatedCount > 1);  // tries again if there are no data
  Source.FailsAt = Step::None;
  EXPECT_TRUE(RunWithData([&] { return Manager->GetStatus() == GnssStatus::ConnectedExternal; }, 16));
  EXPECT_EQ(Source.Mode, failsLate ? GnssMode::ExternalOnly : GnssMode::Internal);
}

INSTANTIATE_TEST_SUITE_P(Steps, GnssManagerFailureTest,
                         ::testing::Values(Step::Create, Step::List, Step::ListCallback, Step::NoDevices, Step::Connect,
                                           Step::ConnectCallback, Step::Data, Step::Stop));

TEST_F(GnssManagerTest, LimitsRepeatedLogEntries) {
  for (const Step failure : {Step::None, Step::ListCallback, Step::NoDevices, Step::ConnectCallback, Step::Data}) {
    SCOPED_TRACE(static_cast<int>(failure));
    Source.FailsAt = failure;
    Manager->ChangeGnssMode(GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth);
    Manager->ReadGnss();
    const auto live = [&](double seconds) {
      RunWithData(
          [&] {
            if (Source.Send && failure == Step::Data) Source.Send(GnssData::InvalidData(0, 0));
            return false;
          },
          seconds);
    };
    live(60);
    Rig.ClearLog();
    live(3600);
    EXPECT_GE(Rig.Log().size(), 6u);
    EXPECT_LE(Rig.Log().size(), 300u);
  }
}

TEST_F(GnssManagerTest, DisconnectsIfNoValidFixArrives) {
  ASSERT_TRUE(Connect());
  Source.FailsAt = Step::Data;
  ASSERT_TRUE(Rig.RunUntil(
      [&] {
        Source.Send(GnssData::InvalidData(0, 0));
        return Manager->GetStatus() == GnssStatus::Disconnected;
      },
      14.5));
  EXPECT_FALSE(Manager->ReadGnss().IsValid());
  const auto sendAfterStop = Source.Send;
  Rig.RunFrames();
  sendAfterStop(Fix(51, 1));  // a fix that arrives after the provider was stopped
  EXPECT_FALSE(Manager->ReadGnss().IsValid());
  Source.FailsAt = Step::None;
  EXPECT_TRUE(RunWithData([&] { return Manager->GetStatus() == GnssStatus::ConnectedExternal; }, 16));
}

TEST_F(GnssManagerTest, LostConnectionInvalidatesFixAtOnce) {
  ASSERT_TRUE(Connect());
  ASSERT_TRUE(Manager->ReadGnss().IsValid());
  Source.ReportError(ErrorReason("out of range"));
  EXPECT_FALSE(Manager->ReadGnss().IsValid());
  EXPECT_TRUE(Rig.RunUntil([&] { return Manager->GetStatus() == GnssStatus::Disconnected; }, 1));
  EXPECT_TRUE(RunWithData([&] { return Manager->GetStatus() == GnssStatus::ConnectedExternal; }, 1));
}

TEST_F(GnssManagerTest, KeepsConnectionWhilePhoneSleeps) {
  Source.FailsAt = Step::Data;
  Manager->ReadGnss();
  ASSERT_TRUE(Rig.RunUntil([&] { return Source.Send != nullptr; }, 1));
  const auto sleep = [&] {
    Rig.TheEngine().NotifyPause(true);
    Rig.AdvanceWithoutFrames(60);
    Rig.TheEngine().NotifyPause(false);
    Rig.Wait(1);  // until the receiver sends data again
  };
  sleep();  // while the manager waits for valid data
  Source.FailsAt = Step::None;
  ASSERT_TRUE(RunWithData([&] { return Manager->GetStatus() == GnssStatus::ConnectedExternal; }, 1));
  sleep();
  RunWithData([] { return false; }, 10);
  EXPECT_EQ(Statuses, std::vector{GnssStatus::ConnectedExternal});
  EXPECT_EQ(Source.CreatedCount, 1);
}

TEST_F(GnssManagerTest, NewModeTakesEffectWithNextConnection) {
  ASSERT_TRUE(Connect());
  Manager->ChangeGnssMode(GnssMode::ExternalWithPrecissionDetection, ExternalGnssProviderDetails::GnssDirect);
  Rig.RunFrames(2);
  Manager->ChangeGnssMode(GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth);
  Rig.RunFrames(2);
  EXPECT_EQ(Manager->GetGnssMode(), GnssMode::Internal);
  EXPECT_TRUE(RunWithData([&] { return Manager->GetGnssMode() == GnssMode::ExternalOnly; }, 7.5));
  EXPECT_EQ(Source.Mode, GnssMode::ExternalOnly);
  EXPECT_TRUE(RunWithData([&] { return Manager->GetStatus() == GnssStatus::ConnectedExternal; }, 1));
  EXPECT_EQ(Rig.LogCount("None connection slot"), 0);
}

// The user's receiver is the last one in the phone's list. It must be found, although the others do not work.
TEST_F(GnssManagerTest, TriesPairedReceiversUntilOneResponds) {
  Source.Paired = {{"office", ""}, {"headset", ""}, {"colleague", ""}, {"own", ""}};
  Source.SwitchedOff = {"office", "colleague"};
  Source.Silent = {"headset"};
  const auto choose = [&](GnssMode mode) { Manager->ChangeGnssMode(mode, ExternalGnssProviderDetails::Bluetooth); };
  const auto deviceAfter = [&](double seconds) {
    RunWithData([&] { return Manager->GetStatus() != GnssStatus::Disconnected; }, seconds);
    return Manager->GetConnectedDevice().Id;
  };
  choose(GnssMode::ExternalOnly);
  Manager->ReadGnss();
  EXPECT_EQ(deviceAfter(15), "own");

  // The battery of the user's receiver is empty. The manager must not connect to a colleague's receiver nearby.
  Source.SwitchedOff = {"own"};
  Source.ReportError(ErrorReason("out of range"));
  Rig.RunFrames(3);
  EXPECT_EQ(deviceAfter(60), "None");
  choose(GnssMode::ExternalOnly);  // choosing the same mode again must not connect a colleague's receiver
  EXPECT_EQ(deviceAfter(60), "None");
  Source.Paired.pop_back();  // some plug-ins list only devices in range
  EXPECT_EQ(deviceAfter(60), "None");
  Source.Paired.push_back({"own", ""});
  Source.SwitchedOff = {};
  EXPECT_EQ(deviceAfter(15), "own");

  // If external mode is chosen again, the manager returns to the last receiver. If that is off, it tries the others.
  choose(GnssMode::Internal);
  Rig.Wait(1);
  RunWithData([&] { return Manager->GetGnssMode() == GnssMode::Internal; });
  RunWithData([] { return false; }, 3);
  choose(GnssMode::ExternalOnly);
  RunWithData([&] { return Manager->GetGnssMode() == GnssMode::ExternalOnly; });
  EXPECT_EQ(deviceAfter(5), "own");
  Source.SwitchedOff = {"own", "office"};
  choose(GnssMode::ExternalWithPrecissionDetection);
  RunWithData([&] { return Manager->GetGnssMode() != GnssMode::ExternalOnly; });
  EXPECT_EQ(deviceAfter(25), "colleague");
}

// The receiver was just switched on, and searches for satellites. Meanwhile, the manager must stay connected to it.
TEST_F(GnssManagerTest, KeepsReceiverThatHasNoFixYet) {
  Manager->ChangeGnssMode(GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth);
  Manager->ReadGnss();
  GnssData invalidFix = Fix(51, 1);
  invalidFix.MetaInfo.IsValid = false;
  invalidFix.MetaInfo.RawData = "$GNGGA,,,,,,0,,,,,,,,*78";
  Rig.RunUntil(
      [&] {
        if (Source.Send) Source.Send(invalidFix);
        return false;
      },
      30);
  ASSERT_TRUE(RunWithData([&] { return Manager->GetStatus() != GnssStatus::Disconnected; }));
  EXPECT_EQ(Manager->GetConnectedDevice().Id, "1");
}

TEST_F(GnssManagerTest, WaitsForValidFixUntilTimeout) {
  Source.FailsAt = Step::Data;
  const double start = Rig.Clock().MonotonicSeconds();
  EXPECT_FALSE(ResultOf(Manager->ReadGnssWithTimeout(0)).IsValid());
  EXPECT_LT(Rig.Clock().MonotonicSeconds() - start, 0.2);
  EXPECT_FALSE(ResultOf(Manager->ReadGnssWithTimeout()).IsValid());
  EXPECT_NEAR(Rig.Clock().MonotonicSeconds() - start, 7, 0.5);
  Source.FailsAt = Step::None;
  ASSERT_TRUE(RunWithData([&] { return Manager->ReadGnss().IsValid(); }));
  EXPECT_TRUE(ResultOf(Manager->ReadGnssWithTimeout(0)).IsValid());
}

TEST_F(GnssManagerTest, DestructionStopsProvider) {
  ASSERT_TRUE(Connect());
  const int stopped = Source.StopCount;
  Destroy(Ref<SceneObject>(&Manager->Object()));
  Rig.RunFrames();
  EXPECT_EQ(Source.AliveCount, 0);
  EXPECT_GT(Source.StopCount, stopped);
}

TEST_F(GnssTest, ValidatorEnforcesProviderContract) {
  struct Unruly : IGnssProvider {
    explicit Unruly(Unruly*& self) { self = this; }
    void GetGnssDevicesAsync(const std::string&, GnssDevicesCallback success, GnssErrorCallback error) override {
      error(ErrorReason("first"));
      success({});
      throw std::runtime_error("cause");
    }
    void StartListenDeviceAsync(const std::string& id, GnssConnectedCallback, GnssErrorCallback,
                                GnssDataCallback data) override {
      if (id.empty()) throw std::invalid_argument("id");
      Data = data;
    }
    void StopListenDevice() override { throw 5; }
    GnssDataCallback Data;
  };
  Unruly* unruly = nullptr;
  GnssProviderContractValidator validator(std::make_unique<Unruly>(unruly));
  std::string answers;
  EXPECT_EQ(FailureOf([&] {
              validator.GetGnssDevicesAsync(
                  "", [&](const auto&) { answers += "success "; },
                  [&](const ErrorReason& reason) { answers += reason.ErrorMessage; });
            }),
            "GetGnssDevicesAsync shouldn't throw any exceptions except ArgumentException/ArgumentNullException");
  EXPECT_EQ(answers, "first");

  std::vector<GnssData> received;
  const auto listen = [&](const std::string& id) {
    validator.StartListenDeviceAsync(
        id, [](const auto&, const auto&) {}, [](const auto&) {},
        [&](const GnssData& data) { received.push_back(data); });
  };
  EXPECT_EQ(FailureOf([&] { listen(""); }), "id");
  listen("1");
  unruly->Data(Fix(95, 10));
  unruly->Data(Fix(45, 10));
  ASSERT_EQ(received.size(), 2u);
  EXPECT_FALSE(received[0].IsValid());
  EXPECT_EQ(received[0].Latitude, 0);
  EXPECT_TRUE(received[1].IsValid());
  EXPECT_EQ(FailureOf([&] { validator.StopListenDevice(); }), "StopListenDevice shouldn't throw any exceptions");
  unruly->Data(Fix(45, 10));
  EXPECT_EQ(received.size(), 2u);
}

TEST_F(GnssTest, DetectsInvalidFixes) {
  const std::vector<std::tuple<double, double, bool>> places{
      {0, 0, false}, {0, 1e-8, true}, {5e-9, -5e-9, false}, {51, 0, true}};
  for (const auto& [latitude, longitude, isValid] : places) EXPECT_EQ(Fix(latitude, longitude).IsValid(), isValid);
  const GnssData invalid = GnssData::InvalidData(45.5, -73.6);
  EXPECT_FALSE(invalid.IsValid());
  EXPECT_EQ(invalid.MetaInfo.HorizontalAccuracy, 2147483647);
  EXPECT_EQ(invalid.MetaInfo.HorizontalAccuracyOrStub(), 0.029999999329447746);
  EXPECT_EQ(FailureOf([] { Fix(1, std::nan("")); }), "longitude should be finite (zero, normal or subnormal double)");
  constexpr double LARGEST = std::numeric_limits<double>::max(), LARGEST_FLOAT = std::numeric_limits<float>::max();
  for (const double unknown : {double(INFINITY), LARGEST, -LARGEST, LARGEST_FLOAT})  // as some programs write it
    EXPECT_EQ(FailureOf([&] { GnssData(1, 1, unknown, {}); }),
              "altitude should be finite (zero, normal or subnormal double)");
  EXPECT_EQ(Fix(51, 1, 4).MetaInfo.HorizontalAccuracyOrStub(), 4);  // trusted by default
}

}  // namespace
}  // namespace plom

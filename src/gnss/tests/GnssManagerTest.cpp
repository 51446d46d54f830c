#include "GnssProviderContractValidator.h"
#include "ManagerRig.h"
#include "UnpausedClock.h"

namespace plom {
namespace {

TEST_F(GnssManagerTest, ConnectsAtFirstReadGnss) {
  ChooseCompany({.DefaultLatitude = 45.5, .DefaultLongitude = -73.6});
  Rig.Wait(1);
  EXPECT_EQ(From.Created, 0);
  for (int i = 0; i < 5; ++i) {  // asks once, however often it is read
    const GnssData none = Manager->ReadGnss();
    EXPECT_FALSE(none.IsValid());
    EXPECT_EQ(none.Latitude, 45.5);
  }
  ASSERT_TRUE(Rig.RunUntil([&] { return From.Send != nullptr; }, 1));
  EXPECT_EQ(Manager->GetConnectedDevice().Name, "None");

  for (int i = 1; i <= 50; ++i) From.Send(Fix(i, 1));
  EXPECT_EQ(Manager->ReadGnss().Latitude, 50);
  Rig.RunFrames(2);
  EXPECT_EQ(Announced, std::vector<double>{50});
  EXPECT_EQ(Manager->GetConnectedDevice().Name, "Rover 7");
  EXPECT_EQ(Manager->GetConnectedDevice().Id, "1");
  EXPECT_EQ(Statuses, std::vector{GnssStatus::ConnectedExternal});
  EXPECT_EQ(ToastLog->Shown.size(), 1u);
  EXPECT_EQ(Rig.Logged("can't handle event"), 0);
}

TEST_F(GnssManagerTest, ConnectsOnlyAfterModeIsChosen) {
  Manager->WaitForGnssMode();
  Manager->ReadGnss();
  Rig.RunFrames(5);
  EXPECT_EQ(From.Created, 0);
  Manager->ChangeGnssMode(GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth);
  ASSERT_TRUE(Connect());
  EXPECT_EQ(From.Created, 1);
  EXPECT_EQ(From.Mode, GnssMode::ExternalOnly);
}

// Nobody measures in the future.
TEST_F(GnssManagerTest, CorrectsTimestampsInTheFuture) {
  Manager->SetNetworkTime(&Owner->Object().Add<TestNtpProvider>());
  ASSERT_TRUE(Connect());
  for (const auto& [ahead, taken] : {std::pair(18.0, 0.0), {1.2, 0.0}, {0.8, 0.8}, {-2.0, -2.0}}) {
    const UtcTime now = Rig.Clock().UtcNow();
    const auto today = std::chrono::floor<std::chrono::days>(now);
    GnssData fix = Fix(51, 1);
    fix.MetaInfo.Gga.FixTime = AddSeconds(now, ahead) - today;
    From.Send(fix);
    EXPECT_NEAR(SecondsBetween(now, today + *Manager->ReadGnss().MetaInfo.Gga.FixTime), taken, 0.01) << ahead;
  }
}

// However long its source repeats it, and whatever the clocks say of a fix that has just come.
TEST_F(GnssManagerTest, RejectsOldFixes) {
  auto& time = Owner->Object().Add<TestNtpProvider>();
  Manager->SetNetworkTime(&time);
  ASSERT_TRUE(Connect());
  const auto repeat = [&](double taken, double seconds) {
    GnssData fix = Fix(51, 1);
    const UtcTime now = AddSeconds(time.GetNetworkTime(), taken);
    fix.MetaInfo.Gga.FixTime = now - std::chrono::floor<std::chrono::days>(now);
    for (int i = 0; i < seconds * 2; ++i) From.Send(fix), Rig.Wait(0.5);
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

// Also the one that came just before it, and is announced after it. The count of seconds stands still meanwhile.
TEST_F(GnssManagerTest, AddsSleepToAgeOfFixes) {
  const auto clock = std::make_shared<SleepingPhoneClock>(Rig.Clock());
  SetCurrentClock(clock);
  ASSERT_TRUE(Connect());
  Rig.Wait(0.5);
  From.Send(Fix(52, 1));
  Rig.TheEngine().NotifyPause(true);
  clock->Slept = 600;
  Rig.TheEngine().NotifyPause(false);
  Rig.RunFrames(3);
  EXPECT_EQ(Announced.back(), 52);
  EXPECT_FALSE(Manager->ReadGnss().IsValid());
}

TEST_F(GnssManagerTest, InternalReceiverConnectsWithoutNotification) {
  From.DeviceName = "Internal device";
  ASSERT_TRUE(Connect());
  EXPECT_EQ(Statuses, std::vector{GnssStatus::ConnectedInternal});
  EXPECT_TRUE(ToastLog->Shown.empty());
}

TEST_F(GnssManagerTest, ConnectsDespiteFailingListener) {
  Manager->OnNewGnss.AddListener(&*Owner, [](const GnssData&) { throw std::runtime_error("listener"); });
  EXPECT_TRUE(Connect());
}

// Whatever fails, and wherever: once it works again there is a connection within two attempts.
class GnssManagerFailureTest : public GnssManagerTest, public ::testing::WithParamInterface<Step> {};

TEST_P(GnssManagerFailureTest, ReconnectsAfterFailure) {
  const bool failsLate = GetParam() == Step::Stop;
  ASSERT_TRUE(!failsLate || Connect());
  From.FailsAt = GetParam();
  if (failsLate) Manager->ChangeGnssMode(GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth);
  Manager->ReadGnss();
  RunWithData([] { return false; }, 40);
  EXPECT_EQ(Manager->GetStatus() == GnssStatus::Disconnected, !failsLate);  // a failing stop holds up nobody
  EXPECT_EQ(Manager->ReadGnss().IsValid(), failsLate);
  EXPECT_TRUE(GetParam() != Step::Data || From.Created > 1);  // a link that stays silent is given up
  From.FailsAt = Step::None;
  EXPECT_TRUE(RunWithData([&] { return Manager->GetStatus() == GnssStatus::ConnectedExternal; }, 16));
  EXPECT_EQ(From.Mode, failsLate ? GnssMode::ExternalOnly : GnssMode::Internal);
}

INSTANTIATE_TEST_SUITE_P(Steps, GnssManagerFailureTest,
                         ::testing::Values(Step::Create, Step::List, Step::ListAnswer, Step::NoDevices, Step::Connect,
                                           Step::ConnectAnswer, Step::Data, Step::Stop));

TEST_F(GnssManagerTest, LimitsRepeatedLogEntries) {
  for (const Step failure : {Step::None, Step::ListAnswer, Step::NoDevices, Step::ConnectAnswer, Step::Data}) {
    SCOPED_TRACE(static_cast<int>(failure));
    From.FailsAt = failure;
    Manager->ChangeGnssMode(GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth);
    Manager->ReadGnss();
    const auto live = [&](double seconds) {
      RunWithData(
          [&] {
            if (From.Send && failure == Step::Data) From.Send(GnssData::InvalidData(0, 0));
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

TEST_F(GnssManagerTest, DisconnectsWithoutValidFixes) {
  ASSERT_TRUE(Connect());
  From.FailsAt = Step::Data;
  ASSERT_TRUE(Rig.RunUntil(
      [&] {
        From.Send(GnssData::InvalidData(0, 0));
        return Manager->GetStatus() == GnssStatus::Disconnected;
      },
      14.5));
  EXPECT_FALSE(Manager->ReadGnss().IsValid());
  const auto late = From.Send;
  Rig.RunFrames();
  late(Fix(51, 1));  // after the stop
  EXPECT_FALSE(Manager->ReadGnss().IsValid());
  From.FailsAt = Step::None;
  EXPECT_TRUE(RunWithData([&] { return Manager->GetStatus() == GnssStatus::ConnectedExternal; }, 16));
}

TEST_F(GnssManagerTest, LostConnectionInvalidatesFixAtOnce) {
  ASSERT_TRUE(Connect());
  ASSERT_TRUE(Manager->ReadGnss().IsValid());
  From.Lose(ErrorReason("out of range"));
  EXPECT_FALSE(Manager->ReadGnss().IsValid());
  EXPECT_TRUE(Rig.RunUntil([&] { return Manager->GetStatus() == GnssStatus::Disconnected; }, 1));
  EXPECT_TRUE(RunWithData([&] { return Manager->GetStatus() == GnssStatus::ConnectedExternal; }, 1));
}

TEST_F(GnssManagerTest, KeepsConnectionWhilePhoneSleeps) {
  From.FailsAt = Step::Data;
  Manager->ReadGnss();
  ASSERT_TRUE(Rig.RunUntil([&] { return From.Send != nullptr; }, 1));
  const auto sleep = [&] {
    Rig.TheEngine().NotifyPause(true);
    Rig.AdvanceWithoutFrames(60);
    Rig.TheEngine().NotifyPause(false);
    Rig.Wait(1);  // before the receiver is heard again
  };
  sleep();  // while its data are awaited
  From.FailsAt = Step::None;
  ASSERT_TRUE(RunWithData([&] { return Manager->GetStatus() == GnssStatus::ConnectedExternal; }, 1));
  sleep();
  RunWithData([] { return false; }, 10);
  EXPECT_EQ(Statuses, std::vector{GnssStatus::ConnectedExternal});
  EXPECT_EQ(From.Created, 1);
}

TEST_F(GnssManagerTest, NewModeTakesEffectWithNextConnection) {
  ASSERT_TRUE(Connect());
  Manager->ChangeGnssMode(GnssMode::ExternalWithPrecissionDetection, ExternalGnssProviderDetails::GnssDirect);
  Rig.RunFrames(2);
  Manager->ChangeGnssMode(GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth);
  Rig.RunFrames(2);
  EXPECT_EQ(Manager->GetGnssMode(), GnssMode::Internal);
  EXPECT_TRUE(RunWithData([&] { return Manager->GetGnssMode() == GnssMode::ExternalOnly; }, 7.5));
  EXPECT_EQ(From.Mode, GnssMode::ExternalOnly);
  EXPECT_TRUE(RunWithData([&] { return Manager->GetStatus() == GnssStatus::ConnectedExternal; }, 1));
  EXPECT_EQ(Rig.Logged("None connection slot"), 0);
}

// His own is the last one that the phone names.
TEST_F(GnssManagerTest, TriesPairedReceiversUntilOneResponds) {
  From.Paired = {{"office", ""}, {"headset", ""}, {"colleague", ""}, {"own", ""}};
  From.Off = {"office", "colleague"};
  From.Mute = {"headset"};
  const auto choose = [&](GnssMode mode) { Manager->ChangeGnssMode(mode, ExternalGnssProviderDetails::Bluetooth); };
  const auto connected = [&](double seconds) {
    RunWithData([&] { return Manager->GetStatus() != GnssStatus::Disconnected; }, seconds);
    return Manager->GetConnectedDevice().Id;
  };
  choose(GnssMode::ExternalOnly);
  Manager->ReadGnss();
  EXPECT_EQ(connected(15), "own");

  // Its battery is empty, and a colleague is at work beside him.
  From.Off = {"own"};
  From.Lose(ErrorReason("out of range"));
  Rig.RunFrames(3);
  EXPECT_EQ(connected(60), "None");
  choose(GnssMode::ExternalOnly);  // by the options of another team
  EXPECT_EQ(connected(60), "None");
  From.Paired.pop_back();  // some plug-ins name only what is in reach
  EXPECT_EQ(connected(60), "None");
  From.Paired.push_back({"own", ""});
  From.Off = {};
  EXPECT_EQ(connected(15), "own");

  // He comes back to it, or has to take another one.
  choose(GnssMode::Internal);
  Rig.Wait(1);
  RunWithData([&] { return Manager->GetGnssMode() == GnssMode::Internal; });
  RunWithData([] { return false; }, 3);
  choose(GnssMode::ExternalOnly);
  RunWithData([&] { return Manager->GetGnssMode() == GnssMode::ExternalOnly; });
  EXPECT_EQ(connected(5), "own");
  From.Off = {"own", "office"};
  choose(GnssMode::ExternalWithPrecissionDetection);
  RunWithData([&] { return Manager->GetGnssMode() != GnssMode::ExternalOnly; });
  EXPECT_EQ(connected(25), "colleague");
}

// It has just been switched on, and looks for satellites still.
TEST_F(GnssManagerTest, KeepsReceiverThatHasNoFixYet) {
  Manager->ChangeGnssMode(GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth);
  Manager->ReadGnss();
  GnssData blind = Fix(51, 1);
  blind.MetaInfo.IsValid = false;
  blind.MetaInfo.RawData = "$GNGGA,,,,,,0,,,,,,,,*78";
  Rig.RunUntil(
      [&] {
        if (From.Send) From.Send(blind);
        return false;
      },
      30);
  ASSERT_TRUE(RunWithData([&] { return Manager->GetStatus() != GnssStatus::Disconnected; }));
  EXPECT_EQ(Manager->GetConnectedDevice().Id, "1");
}

TEST_F(GnssManagerTest, WaitsForValidFixUntilTimeout) {
  From.FailsAt = Step::Data;
  const double start = Rig.Clock().MonotonicSeconds();
  EXPECT_FALSE(ResultOf(Manager->ReadGnssWithTimeout(0)).IsValid());
  EXPECT_LT(Rig.Clock().MonotonicSeconds() - start, 0.2);
  EXPECT_FALSE(ResultOf(Manager->ReadGnssWithTimeout()).IsValid());
  EXPECT_NEAR(Rig.Clock().MonotonicSeconds() - start, 7, 0.5);
  From.FailsAt = Step::None;
  ASSERT_TRUE(RunWithData([&] { return Manager->ReadGnss().IsValid(); }));
  EXPECT_TRUE(ResultOf(Manager->ReadGnssWithTimeout(0)).IsValid());
}

TEST_F(GnssManagerTest, DestructionStopsProvider) {
  ASSERT_TRUE(Connect());
  const int stopped = From.Stopped;
  Destroy(Ref<SceneObject>(&Manager->Object()));
  Rig.RunFrames();
  EXPECT_EQ(From.Alive, 0);
  EXPECT_GT(From.Stopped, stopped);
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
  for (const double unknown : {double(INFINITY), LARGEST, -LARGEST, LARGEST_FLOAT})  // as programs write it
    EXPECT_EQ(FailureOf([&] { GnssData(1, 1, unknown, {}); }),
              "altitude should be finite (zero, normal or subnormal double)");
  EXPECT_EQ(Fix(51, 1, 4).MetaInfo.HorizontalAccuracyOrStub(), 4);  // nobody has said that it may not be relied on
}

}  // namespace
}  // namespace plom

// Tests GnssManager with all providers and simulated receivers, which measure a true walk.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "AppSettings.h"
#include "ApplicationOptionsManager.h"
#include "ExecutionContext.h"
#include "Files.h"
#include "FirstActiveGnssDeviceSelectionStrategy.h"
#include "GnssDataExtensions.h"
#include "GnssManager.h"
#include "GpsUtils.h"
#include "LogManager.h"
#include "MainGnssProviderFactory.h"
#include "NtpProvider.h"
#include "PhoneClock.h"
#include "Positioning.h"
#include "Scene.h"
#include "SimulatedPositioning.h"
#include "SimulatedTimeServer.h"
#include "SpareGnssProviderFactory.h"
#include "TemporaryFolder.h"
#include "TestRig.h"

namespace plom {
namespace {

struct NoNotifications : Component, INotificationManager {
  void ShowNotification(NotificationType, const std::string&) override {}
  Guid ShowNotificationPermanent(NotificationType, const std::string&) override { return {}; }
  Guid ShowCustomNotificationPermanent(const Ref<SceneObject>&, const std::string&) override { return {}; }
  void HideNotification(const Guid&) override {}
};
struct NoOptions : IApplicationOptionsStore {
  void Save(const ApplicationOptionsDto&) override {}
  std::optional<ApplicationOptionsDto> Load() override { return {}; }
};
struct NoUndulation : IGeoidUndulationDetector {
  RoutineOf<double> DetectUndulation(const GeoCoordinate&) override { return YieldZero(); }
  static RoutineOf<double> YieldZero() { co_yield 0.0; }
};

class ReceiversTest : public ::testing::Test {
 protected:
  void Start(const std::string& scenario) {
    static const bool hasLog = (LogManager::SetFactory(std::make_shared<CustomLogFactory>()), true);
    (void)hasLog;
    Phone = std::make_unique<SimulatedPhone>(Scenario(Files.Write("a.scenario", scenario)), Files.Path, "", false);
    Phone->Install(false);
    SimulatedPositioning::AddTo(*Phone, [this] { return Antenna; });
    Phone->Permissions->Request("ACCESS_FINE_LOCATION", [](bool) {});
    Rig.TheEngine().SetFrameHandlers({.ReadPhone = [this] { Phone->Update(); }});
    const auto object = SceneObject::Create("Gnss");
    object->Add<ExecutionContext>();
    Time = &object->Add<NtpProvider>();
    Manager = &object->Add<GnssManager>();
    const auto factory = std::make_shared<MainGnssProviderFactory>(
        std::make_shared<NoUndulation>(), &Links,
        std::make_shared<ApplicationOptionsManager>(std::make_shared<NoOptions>()), &*Time,
        std::make_shared<GnssBridgeMessagesDispatcher>());
    Manager->Init(&object->Add<NoNotifications>(), std::make_shared<FirstActiveGnssDeviceSelectionStrategy>(), factory,
                  std::make_shared<SpareGnssProviderFactory>());
  }
  ~ReceiversTest() override { SetCurrentPositioning({}); }

  double MetresFromTruth(const GnssData& fix) const {
    return GeoCoordinate::Distance(ToGeoCoordinate(fix), Phone->Walk->ToGeo(Phone->Walk->Now().Position));
  }
  bool ReadsWithin(double seconds) {
    return Rig.RunUntil([&] { return Manager->ReadGnss().IsValid(); }, seconds);
  }

  const TemporaryFolder Files;
  SimulatedTimeServer TimeServer;
  TestRig Rig;
  std::unique_ptr<SimulatedPhone> Phone;
  StringEvent Links;
  Vector3 Antenna{0};
  Ref<GnssManager> Manager;
  Ref<NtpProvider> Time;
};

constexpr const char* ALL_RECEIVERS = R"(
site 51.5007 -0.1246 46
walk 0 0 0 0
walk 3600 4000 2000 60
location 4 0.5 1
gnss "Rover 7" 0.02 0.1 10
extras "Model R2" 0.02 0.1 10
direct "Rover D1" 0.02 0.1 10
)";

TEST_F(ReceiversTest, AllReceiversFollowTrueWalk) {
  Start(ALL_RECEIVERS);
  struct Case {
    GnssMode Mode;
    ExternalGnssProviderDetails Details;
    std::string Device;
    double Metres;
  };
  using enum ExternalGnssProviderDetails;
  for (const Case& c : {Case{GnssMode::Internal, GnssDirect, "Internal device", 15},
                        Case{GnssMode::ExternalOnly, Bluetooth, "Rover 7", 0.7},
                        Case{GnssMode::ExternalWithPrecissionDetection, MockIntegration, "Model R2", 0.7},
                        Case{GnssMode::ExternalOnly, GnssDirect, "Rover D1", 0.7},
                        Case{GnssMode(7), Bluetooth, "Internal device", 15},  // an invalid mode
                        Case{GnssMode::ExternalOnly, Bluetooth, "Rover 7", 0.7}}) {
    Manager->ChangeGnssMode(c.Mode, c.Details);
    Manager->ReadGnss();
    ASSERT_TRUE(Rig.RunUntil([&] { return Manager->GetConnectedDevice().Name == c.Device; }, 15)) << c.Device;
    for (int i = 0; i < 100; ++i) {
      Rig.RunFrames();
      const GnssData fix = Manager->ReadGnss();
      ASSERT_TRUE(fix.IsValid()) << c.Device;
      ASSERT_LT(MetresFromTruth(fix), c.Metres) << c.Device;
      ASSERT_NEAR(*fix.Altitude, 47.5, c.Metres * 3) << c.Device;
    }
  }
  Manager->GetCurrentCompassTrueHeading();  // starts the location service, which was stopped with the first receiver
  Rig.Wait(2.4);
  EXPECT_NEAR(Manager->GetCurrentCompassTrueHeading(), Phone->Walk->Now().HeadingDegrees, 1e-3);
}

TEST_F(ReceiversTest, FixIsAtAntennaPosition) {
  Antenna = {0, 0.3f, -1};
  Start("site 51.5 0 46\ngnss \"Rover 7\" 0 1 10\n");
  Manager->ChangeGnssMode(GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth);
  Phone->Walk->Place({{100, 1.5f, 0}, 90});
  ASSERT_TRUE(ReadsWithin(15));
  Phone->Walk->Place({{200, 1.5f, 0}, 90});
  for (const float east : {99.0f, 199.0f}) {
    Rig.Wait(0.5);
    EXPECT_LT(GeoCoordinate::Distance(ToGeoCoordinate(Manager->ReadGnss()), Phone->Walk->ToGeo({east, 1.8f, 0})), 0.01)
        << east;
    Rig.Wait(1);
  }
}

TEST_F(ReceiversTest, ReceiverMayRepeatPositionsAndOmitHeights) {
  Start("walk 0 0 0 0\nwalk 40 0 0 0\nwalk 60 20 0 0\ngnss \"Rover 7\" 1 0.1 10 no-heights holds\n");
  Manager->ChangeGnssMode(GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth);
  ASSERT_TRUE(ReadsWithin(15));
  const GnssData firstFix = Manager->ReadGnss();
  EXPECT_FALSE(firstFix.Altitude);
  Rig.Wait(10);
  EXPECT_EQ(Manager->ReadGnss().Latitude, firstFix.Latitude);
  Rig.Wait(30);
  EXPECT_NE(Manager->ReadGnss().Latitude, firstFix.Latitude);
}

// The phone lists two receivers that are off, and then one that works. The manager must connect to the third.
TEST_F(ReceiversTest, SkipsReceiversThatAreOff) {
  Start("gnss \"Rover 5\" 0.02 0.1 10 off\ngnss \"Rover 6\" 0.02 0.1 10 off\ngnss \"Rover 7\" 0.02 0.1 10\n");
  Manager->ChangeGnssMode(GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth);
  EXPECT_TRUE(ReadsWithin(12));
  EXPECT_TRUE(Rig.RunUntil([&] { return Manager->GetConnectedDevice().Name == "Rover 7"; }, 1));
}

TEST_F(ReceiversTest, ReadsAllFixesAtLowFrameRate) {
  Start(ALL_RECEIVERS);
  // The direct plug-in may deliver two fixes at once. Only the newer one is read, so fewer fixes are expected.
  for (const auto& [details, minCount] : {std::pair(ExternalGnssProviderDetails::Bluetooth, 590u),
                                          std::pair(ExternalGnssProviderDetails::GnssDirect, 300u)}) {
    Manager->ChangeGnssMode(GnssMode::ExternalOnly, details);
    Rig.Wait(15, 1.0 / 15);
    ASSERT_TRUE(ReadsWithin(15));
    std::set<double> latitudes;
    double largestFixAge = 0;
    for (int i = 0; i < 15 * 60; ++i) {
      Rig.AdvanceWithoutFrames(1.0 / 15);
      Rig.TheEngine().RunFrame();
      const GnssData fix = Manager->ReadGnss();
      latitudes.insert(fix.Latitude);
      largestFixAge =
          std::max(largestFixAge,
                   SecondsBetween(FormFixTime(Rig.Clock().UtcNow(), *fix.MetaInfo.Gga.FixTime), Rig.Clock().UtcNow()));
    }
    EXPECT_GT(latitudes.size(), minCount) << ToText(details);
    EXPECT_LT(largestFixAge, 0.1 + 0.1 + 2.0 / 15 + 0.01);  // the receiver's delay and interval, and two frames
  }
}

// For an hour, the receiver is interrupted every 170 s, for 10 to 70 s. In some interruptions, it is also off.
TEST_F(ReceiversTest, ReconnectsAfterEveryInterruption) {
  std::string scenario = ALL_RECEIVERS;
  for (int second = 100; second < 3500; second += 170)
    scenario += "silence gnss " + std::to_string(second) + " " + std::to_string(second + 10 + second % 60) +
                (second % 3 ? " off\n" : "\n");
  Start(scenario);
  Manager->ChangeGnssMode(GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth);
  int connections = 0;
  Manager->OnStatusChanged.AddListener(
      &*Manager, [&](GnssStatus status) { connections += status == GnssStatus::ConnectedExternal; });
  int validSeconds = 0;
  double longestGap = 0, lastValid = 0;
  for (int second = 1; second <= 3600; ++second) {
    Rig.Wait(1);
    const GnssData fix = Manager->ReadGnss();
    if (!fix.IsValid()) continue;
    ++validSeconds;
    longestGap = std::max(longestGap, second - lastValid);
    lastValid = second;
  }
  EXPECT_GT(connections, 10);
  EXPECT_GT(validSeconds, 2600);
  EXPECT_LT(longestGap, 70 + 15);  // the longest interruption, then the next attempt
  EXPECT_GT(lastValid, 3590);
}

TEST_F(ReceiversTest, ReconnectsWithinTenSeconds) {
  Start(std::string(ALL_RECEIVERS) + "silence gnss 30 31 off\n");
  Manager->ChangeGnssMode(GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth);
  ASSERT_TRUE(ReadsWithin(15));
  ASSERT_TRUE(Rig.RunUntil([&] { return !Manager->ReadGnss().IsValid(); }, 30));
  EXPECT_TRUE(ReadsWithin(10));
}

// The companion application stops. Its last position must not be used any more, also not after the next connection.
TEST_F(ReceiversTest, IgnoresStalePositionsOfCompanion) {
  Start(std::string(ALL_RECEIVERS) + "silence extras 30 90\n");
  Manager->ChangeGnssMode(GnssMode::ExternalOnly, ExternalGnssProviderDetails::MockIntegration);
  ASSERT_TRUE(ReadsWithin(15));
  int staleFixes = 0;
  while (Phone->Walk->ElapsedSeconds() < 88) {
    Rig.RunFrames();
    staleFixes += Phone->Walk->ElapsedSeconds() > 30 + 10 + 15 && Manager->ReadGnss().IsValid();
  }
  EXPECT_EQ(staleFixes, 0);
  EXPECT_TRUE(ReadsWithin(15));
}

TEST_F(ReceiversTest, RetriesUntilPermissionIsGranted) {
  Start("site 51.5 0\n");
  for (const auto details : {ExternalGnssProviderDetails::Bluetooth, ExternalGnssProviderDetails::MockIntegration,
                             ExternalGnssProviderDetails::GnssDirect}) {
    Manager->ChangeGnssMode(GnssMode::ExternalOnly, details);
    EXPECT_FALSE(ReadsWithin(30));
  }
  Manager->ChangeGnssMode(GnssMode::Internal, {});
  Phone->Permissions->Answer("ACCESS_FINE_LOCATION", false);
  EXPECT_FALSE(ReadsWithin(30));
  Phone->Permissions->Answer("ACCESS_FINE_LOCATION", true);
  EXPECT_TRUE(ReadsWithin(20));
}

TEST_F(ReceiversTest, NetworkTimeAveragesServerResponses) {
  AppSettings& settings = AppSettings::Instance();
  settings.NetworkTimeHost = "127.0.0.1";
  settings.NetworkTimePort = TimeServer.Port();
  TimeServer.SetAhead(0.1);
  Start("");
  const auto secondsAhead = [&] { return SecondsBetween(Rig.Clock().UtcNow(), Time->GetNetworkTime()); };
  const auto hasMeasured = [&](int count) {
    return Rig.RunUntil([&] { return Rig.LogCount("Ntp offset is") == count; }, 70);
  };
  EXPECT_EQ(secondsAhead(), 0);
  ASSERT_TRUE(hasMeasured(1));
  EXPECT_NEAR(secondsAhead(), 0.1, 1e-9);
  EXPECT_EQ(Rig.LogCount("Ntp offset is 00:00:00.1"), 1);
  TimeServer.SetAhead(0.05);
  const double start = Rig.Clock().MonotonicSeconds();
  ASSERT_TRUE(hasMeasured(2));
  EXPECT_NEAR(Rig.Clock().MonotonicSeconds() - start, 8, 0.2);
  EXPECT_NEAR(secondsAhead(), 0.075, 1e-9);
  TimeServer.SetAhead(0.08);
  ASSERT_TRUE(hasMeasured(3));
  EXPECT_NEAR(secondsAhead(), 0.077, 1e-9);

  // If an offset is very different from the last one, the next request follows soon. The new offset is used only if
  // that request confirms it: then the phone's clock was really set.
  TimeServer.SetAhead(3);
  ASSERT_TRUE(hasMeasured(4));
  TimeServer.SetAhead(0.08);
  ASSERT_TRUE(hasMeasured(5));
  EXPECT_NEAR(secondsAhead(), 0.078, 1e-9);
  TimeServer.SetAhead(3);
  ASSERT_TRUE(hasMeasured(6));
  EXPECT_NEAR(secondsAhead(), 0.078, 1e-9);
  const double repeatStart = Rig.Clock().MonotonicSeconds();
  TimeServer.SetAhead(3.1);
  ASSERT_TRUE(hasMeasured(7));
  EXPECT_NEAR(Rig.Clock().MonotonicSeconds() - repeatStart, 2, 0.2);
  EXPECT_NEAR(secondsAhead(), 3.05, 1e-9);

  // Failures do not change the offset. After a response of an unsynchronised server, the next request is a minute
  // later.
  TimeServer.SetSynchronised(false);
  ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("Ntp call exception") == 1; }, 20));
  EXPECT_EQ(Rig.LogCount("next delay 60 seconds"), 1);
  settings.NetworkTimeHost = "no-such-host.invalid";
  ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("Ntp call exception") == 2; }, 70));
  EXPECT_NEAR(secondsAhead(), 3.05, 1e-9);
  settings.NetworkTimeHost = "127.0.0.1";
  TimeServer.SetSynchronised(true);
  TimeServer.SetAhead(-93784.5);
  EXPECT_TRUE(hasMeasured(8));
  EXPECT_EQ(Rig.LogCount("Ntp offset is -1.02:03:04.5"), 1);
}

TEST_F(ReceiversTest, NetworkTimeForgetsOldResponses) {
  AppSettings::Instance().NetworkTimeHost = "127.0.0.1";
  AppSettings::Instance().NetworkTimePort = TimeServer.Port();
  Start("");
  const auto hasMeasured = [&](int count) {
    return Rig.RunUntil([&] { return Rig.LogCount("Ntp offset is") == count; }, 900);
  };
  ASSERT_TRUE(hasMeasured(20));
  TimeServer.SetAhead(0.4);
  ASSERT_TRUE(hasMeasured(30));
  EXPECT_NEAR(SecondsBetween(TrueClock().UtcNow(), Time->GetNetworkTime()), 0.4, 0.001);
}

// While the application is paused, the monotonic time may stop, and the user may set the phone's time of day.
TEST_F(ReceiversTest, NetworkTimeIgnoresChangesOfPhoneClock) {
  AppSettings::Instance().NetworkTimeHost = "127.0.0.1";
  AppSettings::Instance().NetworkTimePort = TimeServer.Port();
  Start("");
  ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("next delay 32 seconds") == 1; }, 120));
  const auto clockError = [&] { return std::abs(SecondsBetween(TrueClock().UtcNow(), Time->GetNetworkTime())); };
  const auto maxErrorIn = [&](double seconds) {
    double maxError = clockError();
    for (const double end = Rig.Clock().MonotonicSeconds() + seconds; Rig.Clock().MonotonicSeconds() < end;) {
      Rig.RunFrames();
      maxError = std::max(maxError, clockError());
    }
    return maxError;
  };
  constexpr double DAY = 86400;
  for (const double ahead : {5.0, -3600.0, 0.3, DAY, 0.0}) {
    Phone->Time->Set(ahead);
    EXPECT_LT(maxErrorIn(10), 0.03) << ahead;
  }
  Phone->Time->Set(0, 200);
  EXPECT_LT(maxErrorIn(120), 0.03);
  Phone->Time->Set(0);

  struct Pause {
    double Ahead, Seconds;
    bool IsCounted;
    double MaxErrorAtFirst;
  };
  for (const auto& [ahead, seconds, isCounted, maxErrorAtFirst] :
       {Pause{0, 20, true, 0.03}, Pause{0, 3000, false, 0.03}, Pause{0.3, 20, true, 0.33},
        Pause{-DAY, 20, false, DAY + 1}}) {
    Engine::Current().NotifyPause(true);
    Rig.AdvanceWithoutFrames(seconds);
    Phone->Time->Set(ahead);
    if (!isCounted) Phone->Time->SleepWithoutCounting(seconds);
    Engine::Current().NotifyPause(false);
    EXPECT_LT(maxErrorIn(3), maxErrorAtFirst) << ahead;
    EXPECT_LT(maxErrorIn(10), 0.03) << ahead;
  }

  AppSettings::Instance().NetworkTimeHost = "no-such-host.invalid";
  Phone->Time->Set(2);
  EXPECT_LT(maxErrorIn(200), 0.03);
}

TEST_F(ReceiversTest, ReportsErrorsInScenario) {
  for (const auto& [text, expectedMessage] : std::vector<std::pair<std::string, std::string>>{
           {"gnss \"A\" fine", "a.scenario:1: expected metres of noise, a number, not \"fine\"."},
           {"location -1", "a.scenario:1: noise and delay cannot be negative, and the rate must be above 0."},
           {"gnss \"A\" 1\nsilence gnss 9 3", "a.scenario:2: expected the end after the start."}}) {
    std::string message;
    try {
      Start(text);
    } catch (const FileLineError& problem) {
      message = std::filesystem::path(problem.what()).filename();
    }
    EXPECT_EQ(message, expectedMessage);
  }
}

}  // namespace
}  // namespace plom

// Tests GnssManager with all providers and simulated receivers, which measure a true walk.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "AppSettings.h"
#include "ApplicationOptionsFileStore.h"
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
#include "TestNotificationManager.h"
#include "TestRig.h"

namespace plom {
namespace {

// Supplies an undulation of 0 without a lookup. The coroutine is a static function without
// parameters, so it keeps no reference to the detector or the coordinate.
struct ZeroUndulationDetector : IGeoidUndulationDetector {
  RoutineOf<double> DetectUndulation(const GeoCoordinate&) override { return YieldZero(); }
  static RoutineOf<double> YieldZero() { co_yield 0.0; }
};

// Runs the real GnssManager against a simulated phone. A test first calls StartPhone() with its
// scenario, then selects a provider and lets simulated time pass through Rig.
class ReceiversTest : public ::testing::Test {
 protected:
  void StartPhone(const std::string& scenario) {
    // A static initialiser runs once per process, so the factory is set only by the first test
    // that gets here. The comma expression gives the variable its value.
    static const bool isLogFactorySet = (LogManager::SetFactory(std::make_shared<CustomLogFactory>()), true);
    (void)isLogFactorySet;
    // The file name appears in the messages that ReportsLineOfScenarioError expects.
    Phone = std::make_unique<SimulatedPhone>(Scenario(Folder.Write("a.scenario", scenario)), Folder.Path, "", false);
    Phone->Install(false);
    // The function reads the member at each call, so a test can set the offset before or after the
    // start.
    SimulatedPositioning::AddTo(*Phone, [this] { return AntennaOffset; });
    // Without this permission, the simulated location service reports Failed.
    Phone->Permissions->Request("ACCESS_FINE_LOCATION", [](bool) {});
    // Updates the phone in each frame, which is what delivers Bluetooth messages and new
    // measurements.
    Rig.TheEngine().SetFrameHandlers({.ReadPhone = [this] { Phone->Update(); }});
    const auto gnssObject = SceneObject::Create("Gnss");
    gnssObject->Add<ExecutionContext>();
    TimeProvider = &gnssObject->Add<NtpProvider>();
    Manager = &gnssObject->Add<GnssManager>();
    const auto providerFactory = std::make_shared<MainGnssProviderFactory>(
        std::make_shared<ZeroUndulationDetector>(), &DeepLinkReceived,
        std::make_shared<ApplicationOptionsManager>(
            std::make_shared<ApplicationOptionsFileStore>(Folder.Path, "options.json")),
        &*TimeProvider, std::make_shared<GnssBridgeMessagesDispatcher>());
    Manager->Init(&gnssObject->Add<TestNotificationManager>(),
                  std::make_shared<FirstActiveGnssDeviceSelectionStrategy>(), providerFactory,
                  std::make_shared<SpareGnssProviderFactory>());
  }
  // Clears the global positioning while the members still exist, since they are destroyed only
  // after this body.
  ~ReceiversTest() override { SetCurrentPositioning({}); }

  // Compares with the phone's position at the moment of the call, so the delay of a fix counts as
  // an error as well as its noise.
  double MetresFromPhone(const GnssData& fix) const {
    return GeoCoordinate::Distance(ToGeoCoordinate(fix), Phone->Walk->ToGeo(Phone->Walk->CurrentPose().Position));
  }
  bool ReadsValidFixWithin(double seconds) {
    return Rig.RunUntil([&] { return Manager->ReadGnss().IsValid(); }, seconds);
  }

  // Members are destroyed in reverse order, so the folder outlives the phone, which works with
  // files in it.
  const TemporaryFolder Folder;
  SimulatedTimeServer TimeServer;
  TestRig Rig;
  std::unique_ptr<SimulatedPhone> Phone;
  StringEvent DeepLinkReceived;
  Vector3 AntennaOffset{0};
  Ref<GnssManager> Manager;
  Ref<NtpProvider> TimeProvider;
};

// An hour's walk of 4000 m along one axis and 2000 m along the other, about 1.24 m/s. A fix that
// is 0.2 s old is therefore about 0.25 m behind the phone, within the 0.7 m that the tests allow
// for external receivers.
constexpr const char* ALL_RECEIVERS = R"(
site 51.5007 -0.1246 46
walk 0 0 0 0
walk 3600 4000 2000 60
location 4 0.5 1
gnss "Rover 7" 0.02 0.1 10
extras "Model R2" 0.02 0.1 10
direct "Rover D1" 0.02 0.1 10
)";

// Switches through all providers in one session, so each change also has to end the previous
// connection. The last case returns to the Bluetooth receiver of the second one.
TEST_F(ReceiversTest, AllReceiversFollowTrueWalk) {
  StartPhone(ALL_RECEIVERS);
  struct Case {
    GnssMode Mode;
    ExternalGnssProviderDetails Provider;
    std::string DeviceName;
    double MaxErrorMetres;
  };
  using enum ExternalGnssProviderDetails;
  for (const Case& c : {Case{GnssMode::Internal, GnssDirect, "Internal device", 15},
                        Case{GnssMode::ExternalOnly, Bluetooth, "Rover 7", 0.7},
                        Case{GnssMode::ExternalWithPrecissionDetection, MockIntegration, "Model R2", 0.7},
                        Case{GnssMode::ExternalOnly, GnssDirect, "Rover D1", 0.7},
                        Case{GnssMode(7), Bluetooth, "Internal device", 15},  // an invalid mode
                        Case{GnssMode::ExternalOnly, Bluetooth, "Rover 7", 0.7}}) {
    Manager->ChangeGnssMode(c.Mode, c.Provider);
    Manager->ReadGnss();
    ASSERT_TRUE(Rig.RunUntil([&] { return Manager->GetConnectedDevice().Name == c.DeviceName; }, 15)) << c.DeviceName;
    // Once the device is connected, not a single frame may be without a valid fix.
    for (int i = 0; i < 100; ++i) {
      Rig.RunFrames();
      const GnssData fix = Manager->ReadGnss();
      ASSERT_TRUE(fix.IsValid()) << c.DeviceName;
      ASSERT_LT(MetresFromPhone(fix), c.MaxErrorMetres) << c.DeviceName;
      // The NMEA height of 1.5 m plus the geoid separation of 46 m. A fix without the separation
      // would be wrong by 46 m, while the tolerance for external receivers is 2.1 m.
      ASSERT_NEAR(*fix.Altitude, 47.5, c.MaxErrorMetres * 3) << c.DeviceName;
    }
  }
  Manager->GetCurrentCompassTrueHeading();  // starts the location service, which has stopped with the internal receiver
  // The simulated service needs 2 s to its first fix, and the compass returns 0 until then. The
  // scenario has no compass line, so the heading is expected without noise or error.
  Rig.Wait(2.4);
  EXPECT_NEAR(Manager->GetCurrentCompassTrueHeading(), Phone->Walk->CurrentPose().HeadingDegrees, 1e-3);
}

// Checks that a fix describes where the antenna was when it was measured, not where the phone is
// when the fix arrives.
TEST_F(ReceiversTest, FixIsAtAntennaPosition) {
  // 0.3 m above the phone and 1 m behind it. At a heading of 90 degrees, behind means west, so the
  // phone at east 100 and height 1.5 has its antenna at east 99 and height 1.8.
  AntennaOffset = {0, 0.3f, -1};
  // No noise, but a delay of one second, which makes the jump below visible.
  StartPhone("site 51.5 0 46\ngnss \"Rover 7\" 0 1 10\n");
  Manager->ChangeGnssMode(GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth);
  Phone->Walk->PlacePhone({{100, 1.5f, 0}, 90});
  ASSERT_TRUE(ReadsValidFixWithin(15));
  Phone->Walk->PlacePhone({{200, 1.5f, 0}, 90});
  // The phone has already jumped to east 200. After 0.5 s, the newest fix is still from before the
  // jump, hence 99. The second check is 2 s after the jump, when the delay of 1 s has passed,
  // hence 199.
  for (const float antennaEast : {99.0f, 199.0f}) {
    Rig.Wait(0.5);
    EXPECT_LT(GeoCoordinate::Distance(ToGeoCoordinate(Manager->ReadGnss()), Phone->Walk->ToGeo({antennaEast, 1.8f, 0})),
              0.01)
        << antennaEast;
    Rig.Wait(1);
  }
}

// A receiver that holds its position sends identical fixes, which must not be mistaken for a lost
// signal.
TEST_F(ReceiversTest, AcceptsRepeatedPositionsWithoutHeights) {
  // The phone stands still for 40 s and then moves 20 m in 20 s. The noise of 1 m would change
  // each fix if the receiver did not hold its position.
  StartPhone("walk 0 0 0 0\nwalk 40 0 0 0\nwalk 60 20 0 0\ngnss \"Rover 7\" 1 0.1 10 no-heights holds\n");
  Manager->ChangeGnssMode(GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth);
  ASSERT_TRUE(ReadsValidFixWithin(15));
  const GnssData firstFix = Manager->ReadGnss();
  EXPECT_FALSE(firstFix.Altitude);
  // The first fix came within 15 s, so this check is at second 25 at the latest, while the phone
  // still stands.
  Rig.Wait(10);
  EXPECT_EQ(Manager->ReadGnss().Latitude, firstFix.Latitude);
  // In total 40 s after the first fix, so the phone is walking by now.
  Rig.Wait(30);
  EXPECT_NE(Manager->ReadGnss().Latitude, firstFix.Latitude);
}

// The phone lists two receivers that are off, and then one that works. The manager must connect to the third.
TEST_F(ReceiversTest, SkipsReceiversThatAreOff) {
  StartPhone("gnss \"Rover 5\" 0.02 0.1 10 off\ngnss \"Rover 6\" 0.02 0.1 10 off\ngnss \"Rover 7\" 0.02 0.1 10\n");
  Manager->ChangeGnssMode(GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth);
  // Each receiver that is off takes a second to report its failure. The limit leaves time for two
  // such failures and the successful attempt.
  EXPECT_TRUE(ReadsValidFixWithin(12));
  EXPECT_TRUE(Rig.RunUntil([&] { return Manager->GetConnectedDevice().Name == "Rover 7"; }, 1));
}

// At 15 frames per second and 10 fixes per second, a frame gets at most a fix or two, and none
// should be read late.
TEST_F(ReceiversTest, ReadsNewestFixesAtLowFrameRate) {
  StartPhone(ALL_RECEIVERS);
  // The direct plug-in may deliver two fixes at once. Only the newer one is read, so fewer fixes are expected.
  for (const auto& [provider, minFixCount] : {std::pair(ExternalGnssProviderDetails::Bluetooth, 590u),
                                              std::pair(ExternalGnssProviderDetails::GnssDirect, 300u)}) {
    Manager->ChangeGnssMode(GnssMode::ExternalOnly, provider);
    Rig.Wait(15, 1.0 / 15);
    ASSERT_TRUE(ReadsValidFixWithin(15));
    // Counts different fixes by their latitude, which changes with the walk and the noise. Reading
    // the same fix in two frames adds nothing.
    std::set<double> latitudes;
    double largestFixAge = 0;
    // 900 frames of 1/15 s, one minute.
    for (int i = 0; i < 15 * 60; ++i) {
      Rig.AdvanceWithoutFrames(1.0 / 15);
      Rig.TheEngine().RunFrame();
      const GnssData fix = Manager->ReadGnss();
      latitudes.insert(fix.Latitude);
      // The GGA sentence contains only a time of day, so the full time is formed with the help of
      // the current time.
      largestFixAge =
          std::max(largestFixAge,
                   SecondsBetween(FormFixTime(Rig.Clock().UtcNow(), *fix.MetaInfo.Gga.FixTime), Rig.Clock().UtcNow()));
    }
    EXPECT_GT(latitudes.size(), minFixCount) << ToText(provider);
    EXPECT_LT(largestFixAge, 0.1 + 0.1 + 2.0 / 15 + 0.01);  // the receiver's delay and interval, and two frames
  }
}

// For an hour, the receiver is interrupted every 170 s, for 10 to 70 s. In some interruptions, it is also off.
TEST_F(ReceiversTest, ReconnectsAfterEveryInterruption) {
  std::string scenario = ALL_RECEIVERS;
  // Creates 20 interruptions, from second 100 to second 3330. The first one starts at 100 and
  // lasts 10 + 100 % 60 = 50 s. Its start is not divisible by 3, so the receiver is off as well.
  // This holds for 13 of the 20.
  for (int interruptionStart = 100; interruptionStart < 3500; interruptionStart += 170)
    scenario += "silence gnss " + std::to_string(interruptionStart) + " " +
                std::to_string(interruptionStart + 10 + interruptionStart % 60) +
                (interruptionStart % 3 ? " off\n" : "\n");
  StartPhone(scenario);
  Manager->ChangeGnssMode(GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth);
  int connectionCount = 0;
  Manager->OnStatusChanged.AddListener(
      &*Manager, [&](GnssStatus status) { connectionCount += status == GnssStatus::ConnectedExternal; });
  int secondsWithFix = 0;
  double longestGapSeconds = 0, lastSecondWithFix = 0;
  for (int second = 1; second <= 3600; ++second) {
    Rig.Wait(1);
    const GnssData fix = Manager->ReadGnss();
    // Seconds without a fix are skipped, so the next valid one measures the whole gap. The first
    // gap starts at 0 and includes the first connection.
    if (!fix.IsValid()) continue;
    ++secondsWithFix;
    longestGapSeconds = std::max(longestGapSeconds, second - lastSecondWithFix);
    lastSecondWithFix = second;
  }
  EXPECT_GT(connectionCount, 10);
  // The interruptions add up to 720 s, which leaves 2880 s. The limit allows 280 s in total for
  // connecting, about 14 s per interruption.
  EXPECT_GT(secondsWithFix, 2600);
  EXPECT_LT(longestGapSeconds, 70 + 15);  // the longest interruption, then the next attempt
  // The last interruption ends at second 3370, so the receiver must be in use again at the end of
  // the hour.
  EXPECT_GT(lastSecondWithFix, 3590);
}

TEST_F(ReceiversTest, ReconnectsToReceiverWithinTenSeconds) {
  StartPhone(std::string(ALL_RECEIVERS) + "silence gnss 30 31 off\n");
  Manager->ChangeGnssMode(GnssMode::ExternalOnly, ExternalGnssProviderDetails::Bluetooth);
  ASSERT_TRUE(ReadsValidFixWithin(15));
  // The first fix came by second 15, so 30 s more include the loss of the connection at second 30.
  ASSERT_TRUE(Rig.RunUntil([&] { return !Manager->ReadGnss().IsValid(); }, 30));
  // The receiver is off for one second only, so nearly all of this time is available for new
  // attempts.
  EXPECT_TRUE(ReadsValidFixWithin(10));
}

// The companion application stops after 30 s. 25 s later, its last position must no longer be used, not even after a new
// connection.
TEST_F(ReceiversTest, IgnoresStalePositionsOfCompanionApp) {
  StartPhone(std::string(ALL_RECEIVERS) + "silence extras 30 90\n");
  Manager->ChangeGnssMode(GnssMode::ExternalOnly, ExternalGnssProviderDetails::MockIntegration);
  ASSERT_TRUE(ReadsValidFixWithin(15));
  int staleFixCount = 0;
  // Ends before second 90, when the companion application sends positions again.
  while (Phone->Walk->ElapsedSeconds() < 88) {
    Rig.RunFrames();
    // Because of the short circuit, the manager is read only after second 55. A position that was
    // kept since second 30 would be counted here.
    staleFixCount += Phone->Walk->ElapsedSeconds() > 30 + 10 + 15 && Manager->ReadGnss().IsValid();
  }
  EXPECT_EQ(staleFixCount, 0);
  // Starts at about second 88, so it includes the end of the silence and the connection after it.
  EXPECT_TRUE(ReadsValidFixWithin(15));
}

// Also checks that external providers report no fix without a receiver.
TEST_F(ReceiversTest, RetriesUntilLocationPermissionIsGranted) {
  // The scenario has no receiver. Bluetooth and the direct plug-in then list only their
  // placeholder "noName", to which no connection is possible.
  StartPhone("site 51.5 0\n");
  for (const auto provider : {ExternalGnssProviderDetails::Bluetooth, ExternalGnssProviderDetails::MockIntegration,
                              ExternalGnssProviderDetails::GnssDirect}) {
    Manager->ChangeGnssMode(GnssMode::ExternalOnly, provider);
    EXPECT_FALSE(ReadsValidFixWithin(30));
  }
  Manager->ChangeGnssMode(GnssMode::Internal, {});
  // StartPhone() has requested the permission already, so this takes it away before the internal
  // receiver is read.
  Phone->Permissions->SetPermissionAnswer("ACCESS_FINE_LOCATION", false);
  EXPECT_FALSE(ReadsValidFixWithin(30));
  Phone->Permissions->SetPermissionAnswer("ACCESS_FINE_LOCATION", true);
  // Nobody selects the mode again: the manager has to recover by itself once the permission is
  // there.
  EXPECT_TRUE(ReadsValidFixWithin(20));
}

// Follows the network time through a series of responses with known offsets. Each call of
// SetSecondsAhead() sets what the next request will measure, so it has to come before the wait for
// that response.
TEST_F(ReceiversTest, NetworkTimeAveragesServerResponses) {
  AppSettings& appSettings = AppSettings::Instance();
  appSettings.NetworkTimeHost = "127.0.0.1";
  appSettings.NetworkTimePort = TimeServer.Port();
  TimeServer.SetSecondsAhead(0.1);
  StartPhone("");
  // How far the network time is ahead of the phone's clock, in seconds.
  const auto networkSecondsAhead = [&] { return SecondsBetween(Rig.Clock().UtcNow(), TimeProvider->GetNetworkTime()); };
  // Waits for the given total number of logged offsets since the start, not for that many more.
  const auto waitForOffsetCount = [&](int offsetCount) {
    return Rig.RunUntil([&] { return Rig.LogCount("Ntp offset is") == offsetCount; }, 70);
  };
  // Before the first response, the network time equals the phone's clock.
  EXPECT_EQ(networkSecondsAhead(), 0);
  ASSERT_TRUE(waitForOffsetCount(1));
  EXPECT_NEAR(networkSecondsAhead(), 0.1, 1e-9);
  EXPECT_EQ(Rig.LogCount("Ntp offset is 00:00:00.1"), 1);
  TimeServer.SetSecondsAhead(0.05);
  const double firstOffsetAt = Rig.Clock().MonotonicSeconds();
  ASSERT_TRUE(waitForOffsetCount(2));
  // The second request follows 8 s after the first response.
  EXPECT_NEAR(Rig.Clock().MonotonicSeconds() - firstOffsetAt, 8, 0.2);
  // The mean of 0.1 and 0.05.
  EXPECT_NEAR(networkSecondsAhead(), 0.075, 1e-9);
  TimeServer.SetSecondsAhead(0.08);
  ASSERT_TRUE(waitForOffsetCount(3));
  // The mean of 0.1, 0.05 and 0.08 is 0.07667, which is expected in whole milliseconds.
  EXPECT_NEAR(networkSecondsAhead(), 0.077, 1e-9);

  // If the network time's offset from the phone's clock has changed a lot, the next request follows soon. The new
  // offset is used only if this request confirms it, because then the phone's clock was really set.
  TimeServer.SetSecondsAhead(3);
  ASSERT_TRUE(waitForOffsetCount(4));
  TimeServer.SetSecondsAhead(0.08);
  ASSERT_TRUE(waitForOffsetCount(5));
  // The 3 s were not confirmed and are left out. The mean of 0.1, 0.05, 0.08 and 0.08 is 0.0775,
  // rounded to 0.078.
  EXPECT_NEAR(networkSecondsAhead(), 0.078, 1e-9);
  TimeServer.SetSecondsAhead(3);
  ASSERT_TRUE(waitForOffsetCount(6));
  // A single large change is not used yet.
  EXPECT_NEAR(networkSecondsAhead(), 0.078, 1e-9);
  const double unconfirmedOffsetAt = Rig.Clock().MonotonicSeconds();
  TimeServer.SetSecondsAhead(3.1);
  ASSERT_TRUE(waitForOffsetCount(7));
  // The confirming request comes after only 2 s.
  EXPECT_NEAR(Rig.Clock().MonotonicSeconds() - unconfirmedOffsetAt, 2, 0.2);
  // 3.1 is close enough to 3 to confirm the change. The mean starts again with these two, and the
  // older offsets no longer count.
  EXPECT_NEAR(networkSecondsAhead(), 3.05, 1e-9);

  // Failures do not change the offset. After a response of an unsynchronised server, the next request is a minute
  // later.
  TimeServer.SetSynchronised(false);
  ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("Ntp call exception") == 1; }, 20));
  EXPECT_EQ(Rig.LogCount("next delay 60 seconds"), 1);
  appSettings.NetworkTimeHost = "no-such-host.invalid";
  // The wait must be longer than the 60 s delay that the previous failure caused.
  ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("Ntp call exception") == 2; }, 70));
  EXPECT_NEAR(networkSecondsAhead(), 3.05, 1e-9);
  appSettings.NetworkTimeHost = "127.0.0.1";
  TimeServer.SetSynchronised(true);
  // 1 day, 2 hours, 3 minutes and 4.5 seconds are 86400 + 7200 + 180 + 4.5 = 93784.5 s. This
  // checks the sign and the days in the logged text.
  TimeServer.SetSecondsAhead(-93784.5);
  EXPECT_TRUE(waitForOffsetCount(8));
  EXPECT_EQ(Rig.LogCount("Ntp offset is -1.02:03:04.5"), 1);
}

TEST_F(ReceiversTest, NetworkTimeUsesOnlyRecentResponses) {
  AppSettings::Instance().NetworkTimeHost = "127.0.0.1";
  AppSettings::Instance().NetworkTimePort = TimeServer.Port();
  StartPhone("");
  const auto waitForOffsetCount = [&](int offsetCount) {
    // The limit is longer than in the test above because the delay between requests grows.
    return Rig.RunUntil([&] { return Rig.LogCount("Ntp offset is") == offsetCount; }, 900);
  };
  ASSERT_TRUE(waitForOffsetCount(20));
  TimeServer.SetSecondsAhead(0.4);
  ASSERT_TRUE(waitForOffsetCount(30));
  // Ten responses must be enough to replace the earlier ones. A mean of all 30 would be 0.4 * 10 /
  // 30, about 0.13.
  EXPECT_NEAR(SecondsBetween(TrueClock().UtcNow(), TimeProvider->GetNetworkTime()), 0.4, 0.001);
}

// While the application is paused, the monotonic time may stop, and the user may set the phone's time of day.
TEST_F(ReceiversTest, NetworkTimeIgnoresChangesOfPhoneClock) {
  AppSettings::Instance().NetworkTimeHost = "127.0.0.1";
  AppSettings::Instance().NetworkTimePort = TimeServer.Port();
  StartPhone("");
  // By now the next request is 32 s away, so the first change of the clock below must be corrected
  // without a new response.
  ASSERT_TRUE(Rig.RunUntil([&] { return Rig.LogCount("next delay 32 seconds") == 1; }, 120));
  const auto networkTimeError = [&] {
    return std::abs(SecondsBetween(TrueClock().UtcNow(), TimeProvider->GetNetworkTime()));
  };
  // Measures the error before the first frame and after each one, so an error that lasts for a
  // single frame is found too.
  const auto maxErrorWithin = [&](double seconds) {
    double maxError = networkTimeError();
    for (const double endSeconds = Rig.Clock().MonotonicSeconds() + seconds;
         Rig.Clock().MonotonicSeconds() < endSeconds;) {
      Rig.RunFrames();
      maxError = std::max(maxError, networkTimeError());
    }
    return maxError;
  };
  constexpr double SECONDS_PER_DAY = 86400;
  // Sets the phone's clock forwards and backwards, by less than a second up to a whole day, and
  // finally back to the true time.
  for (const double phoneSecondsAhead : {5.0, -3600.0, 0.3, SECONDS_PER_DAY, 0.0}) {
    Phone->Time->SetSecondsAhead(phoneSecondsAhead);
    EXPECT_LT(maxErrorWithin(10), 0.03) << phoneSecondsAhead;
  }
  Phone->Time->SetSecondsAhead(0, 200);
  EXPECT_LT(maxErrorWithin(120), 0.03);
  Phone->Time->SetSecondsAhead(0);

  // One case of a pause: how far the phone's clock is ahead afterwards, the length, whether the
  // monotonic time goes on meanwhile, and the largest error allowed in the first 3 s.
  struct Pause {
    double PhoneSecondsAhead, Seconds;
    bool IsMonotonicTimeRunning;
    double MaxErrorAfterPause;
  };
  // If only the time of day changes by 0.3 s during a pause, the error may briefly include this
  // change, hence 0.3 + 0.03. For a change of a whole day, it may briefly be a day. In the first
  // two cases the clock stays right, so no error is allowed even at first.
  for (const auto& [phoneSecondsAhead, pauseSeconds, isMonotonicTimeRunning, maxErrorAfterPause] :
       {Pause{0, 20, true, 0.03}, Pause{0, 3000, false, 0.03}, Pause{0.3, 20, true, 0.33},
        Pause{-SECONDS_PER_DAY, 20, false, SECONDS_PER_DAY + 1}}) {
    // Time passes and the clock is set between the two notifications and without frames, so the
    // application can notice the changes only when it resumes.
    Engine::Current().NotifyPause(true);
    Rig.AdvanceWithoutFrames(pauseSeconds);
    Phone->Time->SetSecondsAhead(phoneSecondsAhead);
    if (!isMonotonicTimeRunning) Phone->Time->SleepWithStoppedTime(pauseSeconds);
    Engine::Current().NotifyPause(false);
    EXPECT_LT(maxErrorWithin(3), maxErrorAfterPause) << phoneSecondsAhead;
    // After the first 3 s, the usual limit applies again in all cases.
    EXPECT_LT(maxErrorWithin(10), 0.03) << phoneSecondsAhead;
  }

  // With no server to ask, the change of 2 s has to be corrected from what is already known, and
  // the result must hold for 200 s.
  AppSettings::Instance().NetworkTimeHost = "no-such-host.invalid";
  Phone->Time->SetSecondsAhead(2);
  EXPECT_LT(maxErrorWithin(200), 0.03);
}

TEST_F(ReceiversTest, ReportsLineOfScenarioError) {
  for (const auto& [scenario, expectedMessage] : std::vector<std::pair<std::string, std::string>>{
           {"gnss \"A\" fine", "a.scenario:1: expected metres of noise, a number, not \"fine\"."},
           {"location -1", "a.scenario:1: noise and delay cannot be negative, and the rate must be above 0."},
           {"gnss \"A\" 1\nsilence gnss 9 3", "a.scenario:2: expected the end after the start."}}) {
    // Stays empty if nothing is thrown, so the comparison fails for a scenario that is accepted by
    // mistake.
    std::string errorMessage;
    try {
      StartPhone(scenario);
    } catch (const FileLineError& problem) {
      // The message begins with the path of the temporary folder, which differs between runs.
      // filename() keeps the part after the last slash, from "a.scenario" on.
      errorMessage = std::filesystem::path(problem.what()).filename();
    }
    EXPECT_EQ(errorMessage, expectedMessage);
  }
}

}  // namespace
}  // namespace plom

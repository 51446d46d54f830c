/*
 * Drives several GNSS providers with fake sources and checks the fixes, names and errors that come
 * out. A test sets the public fields of a fake, such as its state, location or broken flag, and
 * the provider under test reads the fake through its interface. ConnectTo() registers callbacks
 * that append to the lists of the fixture, and the expectations read those lists. New fixes are
 * looked for after the rig has run frames or waited; where one fix is enough,
 * ResultOf(provider.GetGnssData()) reads it directly. For the direct provider, the fake bridge
 * keeps the proxy it is given, and the tests call that proxy from another thread.
 */
#include <thread>

#include "AndroidLocationGnssProvider.h"
#include "GnssDirectProvider.h"
#include "GnssRig.h"
#include "LocationServiceGnssProvider.h"
#include "MainGnssProviderFactory.h"

namespace plom {
namespace {

using ::testing::ElementsAre;

struct TestLocationService : ILocationService {
  LocationServiceStatus Status() const override { return State; }
  void Start(float, float) override {
    // A started service stays in this state until a test sets Running, so the test decides when
    // readings become usable.
    State = LocationServiceStatus::Initializing;
    ++StartCount;
  }
  void Stop() override { State = LocationServiceStatus::Stopped; }
  LocationReading LastReading() const override { return Reading; }
  LocationServiceStatus State = LocationServiceStatus::Running;
  // The latitude has more digits than a float can hold: near 51.5 floats lie about 0.000004
  // degrees apart, which is some 40 cm on the ground, while the last digits here stand for about
  // 1.4 cm.
  LocationReading Reading{51.500000123, -0.12, 120, 4, 6};
  int StartCount = 0;
};

struct TestLocationManager : ILocationManager {
  // An empty Location plays a phone that has no last known position. The result is a copy, so a
  // test can change Location between two reads.
  std::optional<PlatformLocation> GetLastKnownLocation(std::string_view) const override { return Location; }
  std::optional<PlatformLocation> Location;
};

class ProvidersTest : public GnssTest {
 protected:
  // Asks for the device list and starts listening. The callbacks refer to the fixture, so the
  // provider must not outlive it; the providers here are locals of the test bodies. Errors
  // collects the failures of both requests, so a provider that fails at both adds two entries.
  void ConnectTo(IGnssProvider& provider) {
    provider.GetGnssDevicesAsync(
        "", [&](const auto& devices) { Devices = devices; },
        [&](const ErrorReason& reason) { Errors.push_back(reason.ErrorMessage); });
    provider.StartListenDeviceAsync(
        "1", [&](const auto& name, const auto&) { ConnectedNames.push_back(name); },
        [&](const ErrorReason& reason) { Errors.push_back(reason.ErrorMessage); },
        [&](const GnssData& data) { Fixes.push_back(data); });
  }

  std::vector<GnssDeviceInfo> Devices;
  std::vector<std::string> ConnectedNames, Errors;
  std::vector<GnssData> Fixes;
};

TEST_F(ProvidersTest, PollsLocationService) {
  const auto service = std::make_shared<TestLocationService>();
  // The arguments 10 and -30 return in the expectations below, as ten fixes a second and as the
  // height of the geoid.
  LocationServiceGnssProvider provider(service, 10, std::make_shared<FixedUndulation>(-30), &*RoutineHost);
  ConnectTo(provider);
  EXPECT_EQ(Devices.at(0).Name, "Internal device");
  EXPECT_THAT(ConnectedNames, ElementsAre("Internal device"));
  EXPECT_EQ(service->StartCount, 1);
  Rig.RunFrames(5);
  ASSERT_FALSE(Fixes.empty());
  EXPECT_FALSE(Fixes.back().IsValid());  // the service is not running yet
  service->State = LocationServiceStatus::Running;
  Rig.RunFrames(5);
  // This reference points into Fixes, so it must not be used after the vector grows or is cleared.
  const GnssData& fix = Fixes.back();
  EXPECT_TRUE(fix.IsValid());
  EXPECT_EQ(fix.Latitude, 51.500000123);  // must be exact to the centimetre
  EXPECT_EQ(fix.Altitude, 120);
  // Height above sea level is the ellipsoidal height minus the undulation: 120 - (-30) = 150.
  EXPECT_EQ(fix.MetaInfo.Gga.Altitude, 150);
  EXPECT_EQ(fix.MetaInfo.Gga.HeightOfGeoid, -30);
  EXPECT_FALSE(fix.MetaInfo.Gga.FixTime);
  // The reading itself has not changed, yet a later fix must have a later creation time. The
  // invalid fix from the first five frames and a valid one make at least two entries.
  EXPECT_GT(fix.CreationTimeUtc, Fixes[Fixes.size() - 2].CreationTimeUtc);
  EXPECT_TRUE(fix.MetaInfo.IsTrusted);
  // This provider reads the same service with the same undulation, so the altitude must agree
  // although the fix is marked as not trusted.
  IosMockGnssProvider untrustedProvider(service, 10, std::make_shared<FixedUndulation>(-30), &*RoutineHost);
  const GnssData untrustedFix = ResultOf(untrustedProvider.GetGnssData());
  EXPECT_FALSE(untrustedFix.MetaInfo.IsTrusted);
  EXPECT_EQ(untrustedFix.MetaInfo.Gga.Altitude, 150);

  Fixes.clear();
  // Frames of 1/15 s do not divide the 0.1 s between fixes. Restarting the interval at the frame
  // of each fix would give a fix every second frame, or 75 in ten seconds instead of 100.
  Rig.Wait(10, 1.0 / 15);  // ten fixes a second, even with slow frames
  EXPECT_NEAR(static_cast<double>(Fixes.size()), 100, 2);
  provider.StopListenDevice();
  // Cleared after the stop, so that a fix arriving in the next 0.4 s, time enough for four, would
  // be noticed.
  Fixes.clear();
  Rig.Wait(0.4);
  EXPECT_TRUE(Fixes.empty());
  EXPECT_EQ(service->State, LocationServiceStatus::Stopped);
}

TEST_F(ProvidersTest, ReadsReceiverDataFromLocationExtras) {
  const auto locationManager = std::make_shared<TestLocationManager>();
  AndroidLocationGnssProvider provider(locationManager, std::make_shared<FixedUndulation>(-30), &*RoutineHost);
  EXPECT_FALSE(ResultOf(provider.GetGnssData()).IsValid());
  // Coordinates alone do not make a valid fix here. The same location is accepted below once it
  // has extras from a receiver.
  locationManager->Location = PlatformLocation{45.5, -73.6, 100, 0.05f, 0, {}, {}};
  EXPECT_FALSE(ResultOf(provider.GetGnssData()).IsValid());

  using Extras = std::vector<std::pair<std::string, std::string>>;
  // Replaces all extras but keeps the other members of the location, such as altitude and age, so
  // changes to those carry over to later reads. Location must have a value.
  const auto readFixWith = [&](const Extras& extras) {
    locationManager->Location->Extras = extras;
    return ResultOf(provider.GetGnssData());
  };
  const GnssData fix = readFixWith({{"receiverModel", "R2"},
                                    {"DIFFAGE", "2.5"},
                                    {"diffStatus", "4"},
                                    {"hrms", "0.03"},
                                    {"vrms", "0.04"},
                                    {"satellitesView", "9"},
                                    {"undulation", "-32.5"},
                                    {"utcTime", "123519.2"}});
  EXPECT_TRUE(fix.IsValid());
  EXPECT_EQ(fix.Altitude, 100);
  // 100 - (-30) = 130. The undulation of -32.5 in the extras is not applied in this case, which
  // would give 132.5; the first case further down expects it to be used when mockProvider is set.
  EXPECT_EQ(fix.MetaInfo.Gga.Altitude, 130);
  EXPECT_EQ(fix.MetaInfo.VerticalAccuracy, 0.04f);
  // Combines both accuracies as the root of the sum of squares: sqrt(0.03² + 0.04²) = 0.05.
  EXPECT_NEAR(*fix.MetaInfo.ThreeDrms, 0.05, 1e-12);
  // The key is written in capitals above and must still be found; its 2.5 seconds become 2500 ms.
  EXPECT_EQ(fix.MetaInfo.Gga.TimeSinceLastDgpsUpdate, std::chrono::milliseconds(2500));
  EXPECT_EQ(fix.MetaInfo.Gga.Quality, GnssFixQuality::Rtk);
  EXPECT_EQ(fix.MetaInfo.Gga.NumberOfSatellites, 9);
  // The raw data joins the extras as "key: value" with commas, in the order in which they were
  // given.
  EXPECT_EQ(fix.MetaInfo.RawData.substr(0, 33), "receiverModel: R2,DIFFAGE: 2.5,di");
  // The age limit is exclusive: 9.9 seconds still pass, exactly 10 do not. The creation time of an
  // accepted fix is set back by its age, so that it tells when the position was measured.
  for (const auto& [ageSeconds, isFixValid] : {std::pair(9.9, true), std::pair(10.0, false)}) {
    locationManager->Location->AgeSeconds = ageSeconds;
    const GnssData oldFix = ResultOf(provider.GetGnssData());
    EXPECT_EQ(oldFix.IsValid(), isFixValid) << ageSeconds;
    if (isFixValid) {
      EXPECT_NEAR(SecondsBetween(oldFix.CreationTimeUtc, CurrentClock().UtcNow()), ageSeconds, 0.1);
    }
  }
  // The loop leaves an age of 10.0, which is too old. Without the reset, the invalid fixes below
  // would not show that the altitude is the cause.
  locationManager->Location->AgeSeconds.reset();
  ConnectTo(provider);
  EXPECT_THAT(ConnectedNames, ElementsAre("R2"));
  // Some programs report the largest number as altitude if the altitude is unknown.
  const double altitude = std::exchange(locationManager->Location->Altitude, std::numeric_limits<double>::max());
  Rig.RunFrames(5);
  ASSERT_FALSE(Fixes.empty());
  EXPECT_FALSE(Fixes.back().IsValid());
  // The cases below reuse this location and need the real altitude again.
  locationManager->Location->Altitude = altitude;

  struct Case {
    Extras GivenExtras;
    double HeightOfGeoid;
    GnssFixQuality Quality;
    int Satellites;
  };
  // The first case shows that the case of the mockProvider name does not matter. The second shows
  // that the quality name must match exactly, that "8.0" is no whole number and that an empty
  // undulation counts as 0. In the third the undulation is missing, so the value -30 of the
  // provider's own source applies, and the number 77 is passed on as a quality without a name.
  for (const Case& c :
       {Case{{{"mockProvider", "eostoolspro"}, {"undulation", "-32.5"}, {"diffStatus", "Rtk"}, {"satellites", "8"}},
             -32.5,
             GnssFixQuality::Rtk,
             8},
        Case{{{"mockProvider", "EosToolsPro"}, {"undulation", ""}, {"diffStatus", "rtk"}, {"satellites", "8.0"}},
             0,
             GnssFixQuality::Undefined,
             0},
        Case{{{"mockProvider", "EosToolsPro"}, {"diffStatus", "77"}}, -30, GnssFixQuality(77), 0}}) {
    const GnssGga gga = readFixWith(c.GivenExtras).MetaInfo.Gga;
    EXPECT_EQ(gga.HeightOfGeoid, c.HeightOfGeoid);
    EXPECT_EQ(gga.Quality, c.Quality);
    EXPECT_EQ(gga.NumberOfSatellites, c.Satellites);
  }

  // An invalid time must not be read as midnight.
  const std::vector<std::tuple<const char*, const char*, std::optional<int>>> times{
      {"EosToolsPro", "123519.25", 45319250},
      {"EosToolsPro", "123519.2", {}},
      {"EosToolsPro", "1235192525", {}},
      {"EosToolsPro", "", {}},
      {"Other", "123519.2", 45319200},
      {"Other", "12351", {}},
      {"Other", "12x519", {}},
      {"Other", "993519", {}},
      {"Other", "000000", 0}};
  // The accepted format depends on the application. The first one needs exactly two decimals, so
  // "123519.25" gives (12 * 3600 + 35 * 60 + 19) * 1000 + 250 = 45319250 ms, and "123519.2" gives
  // nothing. For the other, one decimal or none will do, but five digits, a letter or hour 99 are
  // rejected. "000000" is a real midnight and must give 0, not an empty value.
  for (const auto& [application, timeText, expectedMilliseconds] : times) {
    const auto fixTime = readFixWith({{"mockProvider", application}, {"utcTime", timeText}}).MetaInfo.Gga.FixTime;
    EXPECT_EQ(fixTime, expectedMilliseconds ? std::optional<Duration>(std::chrono::milliseconds(*expectedMilliseconds))
                                            : std::nullopt)
        << timeText;
  }
}

// The plug-in calls back on its own threads.
struct TestBridge : IGnssDirectBridge {
  void Initialize(std::shared_ptr<IGnssDirectProviderProxy> proxy) override {
    // Throws before the proxy is stored, so a broken bridge keeps the proxy it had before.
    if (IsBroken) throw std::runtime_error("no receiver");
    Proxy = std::move(proxy);
  }
  std::string TestMapping() override { return "{}"; }
  // This request and the next are left unanswered, so a test must call the proxy itself or let the
  // provider run into its timeouts.
  void GetGnssDevicesAsync(const std::string&) override {}
  void StartListenDeviceAsync(const std::string&) override {}
  void StopListenDevice() override {
    if (IsBroken) throw std::runtime_error("no receiver");
  }
  template <class Call>
  void RunOnPluginThread(Call call) const {
    // Joining at once keeps the captured references alive for the whole call and lets the test go
    // on only after the callback has returned. Proxy must have been set by Initialize().
    std::thread([&] { call(*Proxy); }).join();
  }
  std::shared_ptr<IGnssDirectProviderProxy> Proxy;
  bool IsBroken = false;
};

class DirectTest : public ProvidersTest {
 protected:
  // Each provider gets the same Bridge and DeepLinks, so a proxy handed over by a later provider
  // replaces the earlier one in Bridge.
  std::unique_ptr<GnssDirectProvider> CreateProvider(double undulation = -32) {
    return std::make_unique<GnssDirectProvider>(std::make_shared<FixedUndulation>(undulation), &*RoutineHost,
                                                &DeepLinks, std::make_shared<NativeProxy>(Bridge),
                                                &RoutineHost->Object().GetOrAdd<TestNtpProvider>());
  }
  const std::shared_ptr<TestBridge> Bridge = std::make_shared<TestBridge>();
  StringEvent DeepLinks;
};

TEST_F(DirectTest, ConvertsSolutionsToFixes) {
  const auto provider = CreateProvider();
  ConnectTo(*provider);
  const auto sendSolution = [&](const std::string& json) {
    Bridge->RunOnPluginThread([&](auto& proxy) { proxy.OnDataReceivedCallback(json); });
    Rig.RunFrames();
  };
  Bridge->RunOnPluginThread([](auto& proxy) { proxy.OnStartListenDeviceSuccess("Rover", "1"); });
  // The position is in radians: 0.7941 * 180 / π = 45.4986 degrees. The time of week is 216000000
  // ms = 60 hours, or two days and 12 hours, so the time of day is 12 hours.
  sendSolution(
      R"({"mWeekTime":{"mWeek":7,"mTimeOfWeekMS":216000000},"mPosition":{"mLatitude":0.7941,"mLongitude":-1.2845,"mAltitude":20,
          "mAltitudeIsHAE":true},"mCEA":{"mHorizontal":0.02,"mVertical":0.03},"mSatellites":[{"mPRN":3},{"mPRN":4}]})");
  // The member name starts with a capital and the frequency list mixes a number with a text, but
  // the position must still be read.
  sendSolution(
      R"({"MPosition":{"mLatitude":0.7941,"mLongitude":-1.2845,"mAltitude":52},"mAugmentation":{"mFrequencyTypes":[1,"L2"]}})");
  sendSolution("no solution");
  sendSolution(R"({"mPosition":{"mLatitude":1.7}})");  // beyond the pole
  EXPECT_THAT(ConnectedNames, ElementsAre("Rover"));
  // Four texts were sent. One of the two unusable ones must yield no fix and the other an invalid
  // one, which comes last.
  ASSERT_EQ(Fixes.size(), 3u);
  EXPECT_NEAR(Fixes[0].Latitude, 45.4986, 1e-4);
  EXPECT_NEAR(Fixes[0].Longitude, -73.5964, 1e-4);
  EXPECT_EQ(Fixes[0].MetaInfo.Gga.FixTime, std::chrono::hours(12));
  EXPECT_EQ(Fixes[0].MetaInfo.Gga.NumberOfSatellites, 2);
  EXPECT_EQ(Fixes[0].MetaInfo.HorizontalAccuracy, 0.02);
  EXPECT_FALSE(Fixes[1].MetaInfo.Gga.FixTime);
  // Both solutions describe the same height. The first gives 20 above the ellipsoid, so 20 - (-32)
  // = 52 above sea level; the second lacks the flag, so its 52 is above sea level and 52 + (-32) =
  // 20.
  for (int i : {0, 1}) {
    EXPECT_EQ(Fixes[i].Altitude, 20);
    EXPECT_EQ(Fixes[i].MetaInfo.Gga.Altitude, 52);
  }
  EXPECT_FALSE(Fixes[2].IsValid());

  provider->StopListenDevice();
  // A usable solution that arrives after the stop must not reach the listener.
  sendSolution(R"({"mPosition":{"mLatitude":0.7941}})");
  EXPECT_EQ(Fixes.size(), 3u);
}

// Some receivers report satellite time, which is ahead of UTC by the leap seconds. Others report UTC.
TEST_F(DirectTest, AcceptsSatelliteTimeAndUtc) {
  const auto provider = CreateProvider();
  ConnectTo(*provider);
  const auto timeOfDay = Rig.Clock().UtcNow() - std::chrono::floor<std::chrono::days>(Rig.Clock().UtcNow());
  // The JSON carries whole milliseconds, so the expected time is cut to the same precision for an
  // exact comparison.
  const auto fixTime = std::chrono::floor<std::chrono::milliseconds>(timeOfDay);
  // The JSON gives an offset of 18 seconds in both cases. Subtracting it regardless would put the
  // second time, which is already UTC, 18 seconds early.
  for (const int millisecondsAhead : {18000, 0}) {
    Bridge->RunOnPluginThread([&](auto& proxy) {
      proxy.OnDataReceivedCallback(
          Format(R"({{"mWeekTime":{{"mTimeOfWeekMS":{0},"mUtcOffsetSecs":18}},"mPosition":{{"mLatitude":0.7941}}}})",
                 fixTime.count() + millisecondsAhead));
    });
    Rig.RunFrames();
    EXPECT_EQ(Fixes.back().MetaInfo.Gga.FixTime, fixTime) << millisecondsAhead;
  }
}

// An unknown value must not be read as a perfect accuracy, as sea level, or as the current position.
TEST_F(DirectTest, IncompleteSolutionLeavesValuesEmpty) {
  // The same height of 52 is sent each time. An altitude is expected if the mode is not 3 and the
  // undulation is known; validity depends on the mode alone, with 3 and 4 accepted.
  const struct {
    const char* JsonMembers;
    double Undulation;
    bool IsValid, HasAltitude;
  } cases[]{{R"("mModeType":4)", -32, true, true},
            {R"("mModeType":4)", 0, true, false},  // if the backend does not respond, the undulation is 0
            {R"("mModeType":3)", -32, true, false},
            {R"("mModeType":1)", -32, false, true},
            {R"("mModeType":2)", -32, false, true}};
  for (const auto& [jsonMembers, undulation, isFixValid, hasAltitude] : cases) {
    const auto provider = CreateProvider(undulation);
    ConnectTo(*provider);
    // The capture with an initializer makes an ordinary variable, because before C++20 a lambda
    // cannot capture a structured binding.
    Bridge->RunOnPluginThread([&, jsonMembers = jsonMembers](auto& proxy) {
      proxy.OnDataReceivedCallback(Format(
          R"({{{0},"mPosition":{{"mLatitude":0.7941,"mLongitude":-1.2845,"mAltitude":52}},"mDOPInfo":{{"mHDOP":2}}}})",
          jsonMembers));
    });
    Rig.RunFrames();
    ASSERT_FALSE(Fixes.empty());
    EXPECT_EQ(Fixes.back().IsValid(), isFixValid) << jsonMembers;
    EXPECT_EQ(Fixes.back().Altitude.has_value(), hasAltitude) << jsonMembers << undulation;
    // The JSON has no measured accuracy, so the horizontal one is estimated from the mHDOP of 2.
    // Nothing is sent from which a vertical one could be estimated.
    EXPECT_EQ(Fixes.back().MetaInfo.HorizontalAccuracy, 9.4);
    EXPECT_FALSE(Fixes.back().MetaInfo.VerticalAccuracy);
  }
}

TEST_F(DirectTest, ReportsErrorsAndTimeouts) {
  const auto provider = CreateProvider();
  ConnectTo(*provider);
  // The bridge answers neither request, and 16 seconds are longer than both timeouts.
  Rig.Wait(16);
  EXPECT_THAT(Errors, ElementsAre("No paired devices!", "Connection failed by timeout"));
  Errors.clear();
  Bridge->IsBroken = true;
  // The bridge throws here, and an exception that leaves a destructor ends the program.
  EXPECT_NO_THROW(provider->StopListenDevice());  // the destructor calls this function, too
  // If the plug-in cannot start, the provider must report errors.
  const auto failingProvider = CreateProvider();
  // Two equal messages are expected, one for the device list and one for the connection.
  ConnectTo(*failingProvider);
  EXPECT_THAT(Errors, ElementsAre("This phone has no plug-in for direct receivers.",
                                  "This phone has no plug-in for direct receivers."));
}

TEST_F(DirectTest, NeverLogsTextOfDeepLinks) {
  const auto provider = CreateProvider();
  ConnectTo(*provider);
  DeepLinks.Invoke("com.dranok.plom://answer&token=s3cret");
  // The log may tell that a link arrived, but not what it contains, because the link can carry a
  // token.
  EXPECT_EQ(Rig.LogCount("Deep link triggered"), 1);
  EXPECT_EQ(Rig.LogCount("s3cret"), 0);
  provider->StopListenDevice();
  // DeepLinks outlives the provider, so a listener left behind would refer to a destroyed object.
  EXPECT_FALSE(DeepLinks.HasListeners());
}

TEST_F(DirectTest, CombinesFrequencyListIntoFlags) {
  // The listed numbers are combined as bits: 1 | 2 = 3. A bare number in place of the list gives
  // None instead of an error.
  EXPECT_EQ(FromJson<Augmentation>(R"({"mFrequencyTypes":[1,2]})").Frequency, FrequencyType(3));
  EXPECT_EQ(FromJson<Augmentation>(R"({"mFrequencyTypes":2})").Frequency, FrequencyType::None);
}

}  // namespace
}  // namespace plom

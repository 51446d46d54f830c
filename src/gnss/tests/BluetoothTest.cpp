/*
 * Tests the path from raw Bluetooth text to a position fix: the NMEA parser, the provider that
 * combines sentences into fixes, and the proxy that turns plug-in messages into callbacks. The
 * provider tests replace the proxy by one that stores the callbacks it is given, so a test plays
 * the receiver by calling them after a search or connection has been started. The proxy tests
 * replace the plug-in instead and send text messages to a named scene object. Time comes from the
 * test rig, so timeouts and the ageing of stored accuracy are reached by waiting on the rig's
 * clock.
 */
#include "BluetoothLeProxy.h"
#include "GnssRig.h"
#include "NmeaParser.h"
#include "Positioning.h"
#include "RfcommMobileGnssProvider.h"
#include "UnpausedClock.h"

namespace plom {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

// Builds a full sentence from the text between "$" and "*". The checksum is the XOR of these
// characters, so it stays below 256 and fits two hex digits plus the terminating zero.
std::string WithChecksum(const std::string& body) {
  unsigned checksum = 0;
  // Without the cast, a negative char would be sign-extended and set bits above the lowest eight.
  for (const char c : body) checksum ^= static_cast<unsigned char>(c);
  char digits[3];
  std::snprintf(digits, sizeof digits, "%02X", checksum);
  return "$" + body + "*" + digits;
}

// 4530.0000,N is 45 degrees and 30 minutes, so 45.5. 07336.0000,W is 73 degrees and 36 minutes, so
// -73.6. The values differ from field to field where possible, so that a mix-up of fields shows.
const std::string GGA = WithChecksum("GNGGA,123519.20,4530.0000,N,07336.0000,W,4,12,0.7,50.0,M,-32.0,M,1.5,0042");
const std::string GST = WithChecksum("GNGST,123519.20,0.1,0.05,0.03,12.5,0.03,0.04,0.05");
const std::string GSA = WithChecksum("GNGSA,A,3,04,05,,09,12,,,24,,,,,1.5,0.8,1.2");

TEST(NmeaParser, ParsesSupportedSentences) {
  const NmeaSentence sentence = ParseNmea(GGA + "\r\n");
  EXPECT_EQ(sentence.Type, "GNGGA");
  const auto& gga = std::get<GnssGga>(sentence.Record);
  // 12:35:19.20 is 43200 + 2100 + 19.2 = 45319.2 seconds after midnight.
  EXPECT_EQ(gga.FixTime, std::chrono::milliseconds(45319200));
  EXPECT_DOUBLE_EQ(gga.Latitude, 45.5);
  EXPECT_DOUBLE_EQ(gga.Longitude, -73.6);
  EXPECT_EQ(gga.Quality, GnssFixQuality::Rtk);
  EXPECT_EQ(gga.TimeSinceLastDgpsUpdate, std::chrono::milliseconds(1500));
  EXPECT_EQ(gga.DgpsStationId, 42);
  const auto gsa = std::get<GnssGsa>(ParseNmea(GSA).Record);
  // The sentence has twelve satellite fields. Empty ones between the numbers are skipped, not read
  // as satellite 0.
  EXPECT_THAT(gsa.SVs, ElementsAre(4, 5, 9, 12, 24));
  EXPECT_EQ(gsa.FixMode, GnssFixMode::Fix3D);
  EXPECT_EQ(gsa.Vdop, 1.2);
  EXPECT_EQ(std::get<GnssVtg>(ParseNmea("$GPVTG,54.7,T,34.4,M,5.5,N,10.2,K").Record).GroundSpeedKilometersPerHour,
            10.2);
  EXPECT_EQ(std::get<GnssGst>(ParseNmea(GST).Record).SigmaHeightError, 0.05);

  // An empty number becomes NaN and an empty time has no value. The text "nan" as the age of the
  // corrections must count as no value too, since NaN cannot be converted to milliseconds.
  const auto emptyGga = std::get<GnssGga>(ParseNmea("$GPGGA,,,,,,0,,,,M,,M,nan,").Record);
  EXPECT_FALSE(emptyGga.FixTime || emptyGga.TimeSinceLastDgpsUpdate);
  EXPECT_TRUE(std::isnan(emptyGga.Latitude) && std::isnan(emptyGga.Hdop));
  // Index 2 of the record is the GSA type, whichever of these talkers sent it.
  for (const char* talker : {"GP", "GN", "GL", "GA", "BD", "GB", "QZ"})
    EXPECT_EQ(ParseNmea("$" + std::string(talker) + "GSA,A,1,,,,,,,,,,,,,,,").Record.index(), 2u);
  // Well-formed sentences of other types give the empty alternative at index 0 and do not throw.
  // "$PXXXGGA" shows that a type is not accepted merely because it ends in GGA.
  for (const char* unsupportedSentence : {"$GPRMC,1,2", "$PGGA,1", "$PXXXGGA,1"})
    EXPECT_EQ(ParseNmea(unsupportedSentence).Record.index(), 0u);
}

TEST(NmeaParser, RejectsInvalidSentences) {
  // Covers empty text, a missing "$", bad checksums, too few fields and fields out of range: hour
  // 99, 70 minutes of latitude, and Q as hemisphere. GGA + "0" fails because the checksum would
  // have three digits.
  const std::vector<std::string> invalidSentences{"",
                                                  "\r\n",
                                                  "GNGGA,1",
                                                  GGA.substr(1),
                                                  GGA + "0",
                                                  "$GNGGA*",
                                                  "$GNGGA,12*zz",
                                                  "$GNGGA,12",
                                                  "$GPGGA,123519,4830.0,N,011",
                                                  "$GPGGA,123519,48x0.0,N,01131.0,E,1,08,0.9,545.4,M,46.9,M,,",
                                                  "$GPGGA,993519,4830.0,N,01131.0,E,1,08,0.9,545.4,M,46.9,M,,",
                                                  "$GPGGA,123519,4870.0,N,01131.0,E,1,08,0.9,545.4,M,46.9,M,,",
                                                  "$GPGGA,123519,4830.0,Q,01131.0,E,1,08,0.9,545.4,M,46.9,M,,"};
  for (const std::string& text : invalidSentences) EXPECT_THROW(ParseNmea(text), std::invalid_argument) << text;
  // If a sentence is cut or a byte is changed, it may be rejected or accepted, but the parser must not crash.
  for (std::size_t i = 0; i < GGA.size(); ++i)
    for (const char c : {'\0', ',', '*', '$', '\xff', '9'}) {
      // Starts from an intact copy in each pass, so exactly one byte is replaced at a time.
      std::string text = GGA;
      text[i] = c;
      // ExceptionMessageOf() catches the exception of a rejected sentence, so the loop goes on.
      // The message itself does not matter here.
      ExceptionMessageOf([&] { ParseNmea(text); });
      ExceptionMessageOf([&] { ParseNmea(std::string_view(GGA).substr(i)); });
      ExceptionMessageOf([&] { ParseNmea(std::string_view(GGA).substr(0, i)); });
    }
}

// Stores the callbacks instead of calling them, so a test decides when, and whether, the device
// answers.
struct TestProxy : IBluetoothLeProxy {
  // The provider takes ownership of the proxy, so the proxy writes its own address into the
  // caller's pointer. That pointer dangles once the provider is destroyed.
  explicit TestProxy(TestProxy*& self) { self = this; }
  void Initialize(bool, bool, std::function<void()> action, std::function<void(const std::string&)> error) override {
    OnInitialized = std::move(action);
    OnFailed = std::move(error);
  }
  void GetPairedDevices(std::function<void(const std::string&, const std::string&)> action) override {
    OnDeviceFound = std::move(action);
  }
  void ConnectToDevice(const std::string&, std::function<void(const std::string&)> action,
                       std::function<void(const std::string&, const std::string&)> success,
                       std::function<void(const std::string&)> failure) override {
    OnSentence = std::move(action);
    OnConnected = std::move(success);
    OnConnectionFailed = std::move(failure);
  }
  // Throws so that the provider must cope with a failing disconnection, also while it is being
  // destroyed.
  void DisconnectDevice() override { throw std::runtime_error("no adapter"); }
  void DeInitialize(std::function<void()>) override {}

  std::function<void()> OnInitialized;
  std::function<void(const std::string&)> OnFailed, OnSentence, OnConnectionFailed;
  std::function<void(const std::string&, const std::string&)> OnDeviceFound, OnConnected;
};

class RfcommTest : public GnssTest {
 protected:
  // The 2 is the duration of a device search in seconds.
  RfcommTest() : Provider(std::make_unique<RfcommMobileGnssProvider>(std::make_unique<TestProxy>(BluetoothProxy), 2)) {}

  // Results and errors go into the same list, so a test can check their order and that nothing
  // else was reported.
  void ListDevices() {
    Provider->GetGnssDevicesAsync(
        "", [this](const auto& devices) { CallbackTexts.push_back(std::to_string(devices.size()) + " devices"); },
        [this](const ErrorReason& reason) { CallbackTexts.push_back(reason.ErrorMessage); });
  }
  void StartListening() {
    Provider->StartListenDeviceAsync(
        "1", [this](const auto& name, const auto& address) { CallbackTexts.push_back(name + " at " + address); },
        [this](const ErrorReason& reason) { CallbackTexts.push_back(reason.ErrorMessage); },
        [this](const GnssData& data) { Fixes.push_back(data); });
  }
  // The reference points into Fixes and is valid only until the next fix is added, so copy the fix
  // to keep it longer. At least one fix must have arrived, because back() of an empty vector is
  // undefined.
  const GnssData& SendAndGetFix(std::initializer_list<std::string> messages) {
    for (const std::string& message : messages) BluetoothProxy->OnSentence(message);
    return Fixes.back();
  }

  // Must be declared before Provider. Members are initialized in this order, and the proxy created
  // for Provider writes its address here. In the reverse order, nullptr would overwrite it.
  TestProxy* BluetoothProxy = nullptr;
  std::unique_ptr<RfcommMobileGnssProvider> Provider;
  std::vector<std::string> CallbackTexts;
  std::vector<GnssData> Fixes;
};

TEST_F(RfcommTest, ListsDevicesFoundInTwoSeconds) {
  ListDevices();
  BluetoothProxy->OnInitialized();
  BluetoothProxy->OnDeviceFound("1", "one");
  BluetoothProxy->OnDeviceFound("2", "two");
  // The list is held back until the search time of 2 seconds is over, even though both devices are
  // already known: nothing at 1.9 seconds, the result by 2.3.
  Rig.Wait(1.9);
  EXPECT_TRUE(CallbackTexts.empty());
  Rig.Wait(0.4);
  EXPECT_THAT(CallbackTexts, ElementsAre("2 devices"));

  ListDevices();
  BluetoothProxy->OnFailed("no adapter");
  ListDevices();
  BluetoothProxy->OnInitialized();
  // This pair is a placeholder for "nothing found", so the search must end with the error and not
  // with one device.
  BluetoothProxy->OnDeviceFound("noAddress", "noName");
  Rig.Wait(3);
  EXPECT_THAT(CallbackTexts, ElementsAre("2 devices", "no adapter", "No paired devices!"));
}

TEST_F(RfcommTest, ConnectionTimesOutWithoutResponse) {
  StartListening();
  Rig.Wait(14);
  EXPECT_TRUE(CallbackTexts.empty());
  Rig.Wait(1.5);
  EXPECT_THAT(CallbackTexts, ElementsAre("Connection failed by timeout"));
  // After a timeout, a new attempt must work. A successful connection also cancels the timeout, so
  // 20 more seconds add no error after the name.
  StartListening();
  BluetoothProxy->OnConnected("Rover", "1");
  Rig.Wait(20);
  EXPECT_EQ(CallbackTexts.back(), "Rover at 1");
}

TEST_F(RfcommTest, CreatesFixFromEachGgaSentence) {
  StartListening();
  // GST and GSA are only stored. The GGA sentence creates the fix, using what was stored before
  // it.
  const GnssData firstFix = SendAndGetFix({GST, GSA, GGA});
  EXPECT_TRUE(firstFix.IsValid());
  EXPECT_DOUBLE_EQ(firstFix.Longitude, -73.6);
  // The altitude is the sum of the two heights in the GGA sentence: 50.0 + -32.0 = 18.
  EXPECT_EQ(firstFix.Altitude, 18);
  // The errors in latitude and longitude are 0.03 and 0.04, and the root of 0.0009 + 0.0016 is
  // 0.05. With the height error of 0.05, the 3D value is the root of 0.0025 + 0.0025, about
  // 0.0707.
  EXPECT_NEAR(firstFix.MetaInfo.HorizontalAccuracy, 0.05, 1e-9);
  EXPECT_NEAR(*firstFix.MetaInfo.ThreeDrms, 0.0707, 1e-4);
  EXPECT_FALSE(firstFix.MetaInfo.IsEstimatedAccuracy);
  // The raw data have a fixed order, GGA first, although the GGA sentence arrived last.
  EXPECT_EQ(firstFix.MetaInfo.RawData, GGA + " " + GSA + " " + GST + " ");

  Rig.Wait(11, 1);  // the GST sentence is too old now
  const GnssData laterFix = SendAndGetFix({GGA});
  // Without a usable GST sentence, accuracy is estimated as DOP times 4.7: 0.8 * 4.7 = 3.76 and
  // 1.2 * 4.7 = 5.64. The horizontal DOP of the GSA sentence is preferred to the 0.7 in the GGA
  // sentence.
  EXPECT_NEAR(laterFix.MetaInfo.HorizontalAccuracy, 3.76, 1e-9);
  EXPECT_NEAR(*laterFix.MetaInfo.VerticalAccuracy, 5.64, 1e-9);
  EXPECT_EQ(laterFix.MetaInfo.Hrms, 0);
  EXPECT_TRUE(laterFix.MetaInfo.IsEstimatedAccuracy);
  EXPECT_THAT(laterFix.MetaInfo.RawData, ::testing::Not(HasSubstr("GST")));
}

// After the phone has slept, the stored accuracy is too old, even if the monotonic clock has stood still.
TEST_F(RfcommTest, IgnoresAccuracyFromBeforePhoneSlept) {
  const auto clock = std::make_shared<SleepingPhoneClock>(Rig.Clock());
  SetCurrentClock(clock);
  StartListening();
  EXPECT_FALSE(SendAndGetFix({GST, GSA, GGA}).MetaInfo.IsEstimatedAccuracy);
  // No time passes on the rig's clock here, so only the time asleep can make the accuracy too old.
  clock->SecondsAsleep = 8 * 3600;
  EXPECT_TRUE(SendAndGetFix({GGA}).MetaInfo.IsEstimatedAccuracy);
}

// The receiver may send the accuracy before or after the fix, and the quality of its fixes may change every second.
TEST_F(RfcommTest, StoresAccuracyForEachFixQuality) {
  const auto createGga = [](int second, int quality) {
    return WithChecksum(Format("GNGGA,1235{0}.00,4530.0,N,07336.0,W,{1},12,0.7,50.0,M,-32.0,M,,", second, quality));
  };
  // The longitude error is 0, so the horizontal accuracy equals the given metres and can be
  // compared exactly.
  const auto createGst = [](int second, double metres) {
    return WithChecksum(Format("GNGST,1235{0}.00,,,,,{1},0,{1}", second, metres));
  };
  // No GSA sentence is sent in this test, so an estimate uses the 0.7 of the GGA sentence and
  // gives 3.29.
  const double accuracyByDop = 0.7 * 4.7;
  const auto accuracyAfter = [&](std::initializer_list<std::string> messages) {
    return SendAndGetFix(messages).MetaInfo.HorizontalAccuracy;
  };
  StartListening();
  // The GST sentence has the time of the fix at second 20, so its accuracy is stored for quality 4
  // and used by the next fix of that quality.
  EXPECT_EQ(accuracyAfter({createGga(20, 4), createGst(20, 0.01), createGga(21, 4)}), 0.01);
  // The receiver has lost its corrections, so the accuracy of its corrected fixes is not valid for this fix.
  EXPECT_NEAR(accuracyAfter({createGst(21, 0.01), createGga(22, 1)}), accuracyByDop, 1e-9);
  // The accuracy for second 22 belongs to the fix of quality 1 sent before it, so the fix at
  // second 23 can use it.
  EXPECT_EQ(accuracyAfter({createGst(22, 2.5), createGga(23, 1)}), 2.5);
  // The 2.5 belongs to second 23, which had quality 1. The fix of quality 4 therefore takes the
  // 0.01 stored earlier for its own quality.
  EXPECT_EQ(accuracyAfter({createGst(23, 2.5), createGga(24, 4)}), 0.01);
  // Here the accuracy comes before the fix of the same second, so it must apply to that fix and
  // replace the 0.01.
  EXPECT_EQ(accuracyAfter({createGst(25, 0.02), createGga(25, 4)}), 0.02);
  EXPECT_EQ(accuracyAfter({createGst(26, 2.5), createGga(26, 1)}), 2.5);
  Rig.Wait(8, 1);
  // The 0.02 is about 8 seconds old and still used. Three seconds later it is too old, and the
  // estimate returns.
  EXPECT_EQ(accuracyAfter({createGga(34, 4)}), 0.02);
  Rig.Wait(3, 1);
  EXPECT_NEAR(accuracyAfter({createGga(37, 4)}), accuracyByDop, 1e-9);
}

// An empty or zero accuracy means that the accuracy is unknown, not that it is perfect.
TEST_F(RfcommTest, MissingAccuracyDoesNotCountAsZero) {
  const std::string emptyGst = WithChecksum("GNGST,123519.20,,,,,,,"),
                    zeroGst = WithChecksum("GNGST,123519.20,0,0,0,0,0,0,0"),
                    emptyGsa = WithChecksum("GNGSA,A,1,,,,,,,,,,,,,,,"),
                    zeroGsa = WithChecksum("GNGSA,A,3" + std::string(13, ',') + "0,0,0"),
                    ggaWithoutDop = WithChecksum("GNGGA,123519.20,4530.0,N,07336.0,W,1,12,,50.0,M,-32.0,M,,");
  const double accuracyByDop = 0.7 * 4.7;
  // In the fifth case, the empty GST sentence must replace the good one before it. With no DOP
  // either, the accuracy falls back to the limit.
  for (const auto& [sentences, expectedAccuracy] : std::vector<std::pair<std::vector<std::string>, double>>{
           {{GGA}, accuracyByDop},  // some receivers send only GGA sentences
           {{emptyGst, emptyGsa, GGA}, accuracyByDop},
           {{zeroGst, zeroGsa, GGA}, accuracyByDop},
           {{zeroGst, GSA, GGA}, 0.8 * 4.7},
           {{GST, emptyGst, emptyGsa, ggaWithoutDop}, GnssData::PRECISION_LIMIT},
           {{ggaWithoutDop}, GnssData::PRECISION_LIMIT}}) {
    // Each case needs a new provider, or the accuracy stored in the previous case would be used.
    // BluetoothProxy then points to the new proxy.
    Provider = std::make_unique<RfcommMobileGnssProvider>(std::make_unique<TestProxy>(BluetoothProxy), 2);
    StartListening();
    for (const std::string& sentence : sentences) BluetoothProxy->OnSentence(sentence);
    EXPECT_NEAR(Fixes.back().MetaInfo.HorizontalAccuracy, expectedAccuracy, 1e-9) << Join(sentences, " ");
    // A vertical accuracy needs a vertical DOP, which only the case with GSA in second place
    // supplies.
    EXPECT_EQ(Fixes.back().MetaInfo.VerticalAccuracy.has_value(), sentences.size() > 1 && sentences[1] == GSA);
    EXPECT_TRUE(Fixes.back().MetaInfo.IsEstimatedAccuracy);
  }
  // Invalid because of quality 0. The next two claim quality 1 but lack the whole position or just
  // the latitude.
  EXPECT_FALSE(SendAndGetFix({WithChecksum("GNGGA,123520.00,4530.0,N,07336.0,W,0,00,,50.0,M,-32.0,M,,")}).IsValid());
  EXPECT_FALSE(SendAndGetFix({WithChecksum("GNGGA,,,,,,1,00,,,M,,M,,")}).IsValid());
  EXPECT_FALSE(SendAndGetFix({WithChecksum("GNGGA,123520.00,,,07336.0,W,1,04,0.7,50.0,M,-32.0,M,,")}).IsValid());
  for (const char* heightFields : {",M,-32.0,M", "50.0,M,,"}) {  // one of the two heights is missing
    const GnssData& fixWithoutHeight =
        SendAndGetFix({WithChecksum(Format("GNGGA,123521.00,4530.0,N,07336.0,W,1,03,2.1,{0},,", heightFields))});
    EXPECT_TRUE(fixWithoutHeight.IsValid());
    EXPECT_FALSE(fixWithoutHeight.Altitude);
  }
}

TEST_F(RfcommTest, RecoversFromCutAndJoinedSentences) {
  StartListening();
  // After this GGA sentence with a checksum, the provider no longer accepts GGA sentences without
  // one. The cut sentence below relies on that.
  SendAndGetFix({GGA});
  Fixes.clear();
  // One message yields two fixes: an invalid one for the damaged start, and a valid one for the
  // complete sentence after it.
  SendAndGetFix({GST.substr(0, 30) + GGA});
  ASSERT_EQ(Fixes.size(), 2u);
  EXPECT_FALSE(Fixes[0].IsValid());
  EXPECT_TRUE(Fixes[1].IsValid());
  // Cutting two characters before "*" turns station 0042 into 00, which still looks plausible.
  // Only the missing checksum shows the damage.
  EXPECT_FALSE(SendAndGetFix({GGA.substr(0, GGA.find('*') - 2)}).IsValid());  // the end of the sentence is missing
  Fixes.clear();
  // A message may hold several lines, and an empty line creates no fix.
  SendAndGetFix({GSA + "\r\n" + GGA, "\n" + GGA});
  EXPECT_EQ(Fixes.size(), 2u);
}

// Older receivers add a checksum only to some types of sentences. The other types must be accepted without one.
TEST_F(RfcommTest, AcceptsTypesThatNeverHadChecksum) {
  StartListening();
  // The checksum of the RMC sentence must not make one compulsory for GGA, because this is decided
  // for each type separately.
  EXPECT_TRUE(SendAndGetFix({WithChecksum("GPRMC,1,2"), GGA.substr(0, GGA.find('*'))}).IsValid());
}

// The plug-in fails to disconnect, and goes on calling its callbacks.
TEST_F(RfcommTest, CallsNoCallbackAfterDestruction) {
  StartListening();
  // Copies are needed because the proxy and its stored functions are destroyed together with the
  // provider.
  const auto onSentence = BluetoothProxy->OnSentence;
  const auto onConnected = BluetoothProxy->OnConnected;
  Provider.reset();
  onSentence(GGA);
  onConnected("late", "1");
  // Longer than the connection timeout, so a timeout that was still pending would be noticed too.
  Rig.Wait(16);
  EXPECT_TRUE(Fixes.empty() && CallbackTexts.empty());
}

struct TestPlugin : IBluetoothSerial {
  void Initialize(bool, bool) override { Calls += "init "; }
  void DeInitialize() override { Calls += "deinit "; }
  void GetPairedDevices() override {}
  void ConnectToDevice(const std::string&) override {}
  void DisconnectDevice() override {}
  void Log(const std::string& text) override { LoggedTexts.push_back(text); }
  std::string Calls;
  std::vector<std::string> LoggedTexts;
};

class BluetoothReceiverTest : public GnssTest {
 protected:
  BluetoothReceiverTest() { SetCurrentPositioning({.Bluetooth = Plugin}); }
  // Clears the global positioning, so that the plug-in does not stay in use for later tests.
  ~BluetoothReceiverTest() override { SetCurrentPositioning({}); }
  // Finds the receiver by name, and drops the message if there is no such object, as after the
  // proxy has shut down.
  void SendMessage(const std::string& message) {
    if (SceneObject* object = FindObject("BluetoothLEReceiver"))
      object->Get<IBluetoothMessageReceiver>()->OnBluetoothMessage(message);
  }
  // Must be declared before Proxy, which is constructed from it.
  const std::shared_ptr<TestPlugin> Plugin = std::make_shared<TestPlugin>();
  BluetoothLeProxy Proxy{Plugin};
};

TEST_F(BluetoothReceiverTest, PassesMessagesToCallbacks) {
  std::vector<std::string> receivedTexts;
  const auto createRecorder = [&](const std::string& callbackName) {
    // The name is copied because the parameter is gone when the callback runs. The variadic lambda
    // fits callbacks with any number of strings: "found" with "1" and "one" gives "found 1 one".
    return [&receivedTexts, callbackName](const auto&... arguments) {
      receivedTexts.push_back((callbackName + ... + (" " + arguments)));
    };
  };
  Proxy.Initialize(true, false, createRecorder("ready"), createRecorder("error"));
  Proxy.GetPairedDevices(createRecorder("found"));
  Proxy.ConnectToDevice("1", createRecorder("line"), createRecorder("connected"), createRecorder("failed"));
  // Parts are separated by "~". A device found twice is reported once, and messages with too few
  // parts are dropped, except that "Error" alone reports an empty text. Unknown and empty messages
  // are ignored.
  for (const char* message :
       {"Initialized", "DiscoveredPeripheral~1~one", "DiscoveredPeripheral~1~one", "DiscoveredPeripheral~2",
        "ConnectionSuccess~one~1", "ConnectionSuccess~one", "NMEABluetoothData", "NMEABluetoothData~$GP",
        "ConnectionFailed~away", "Error", "Error~broken", "ServiceAdded~x", ""})
    SendMessage(message);
  EXPECT_THAT(receivedTexts, ElementsAre("ready", "found 1 one", "connected one 1", "line $GP", "failed away", "error ",
                                         "error broken"));
  // The 2 is the position of the part, counted from 0, in "DiscoveredPeripheral~1~one".
  EXPECT_THAT(Plugin->LoggedTexts, ::testing::Contains("Part: 2 - one"));
}

TEST_F(BluetoothReceiverTest, InitializesDespiteLateDeInitialization) {
  int deInitializationCount = 0, initializationCount = 0;
  const auto onDeInitialized = [&] { ++deInitializationCount; };
  const auto onInitialized = [&] { ++initializationCount; };
  Proxy.Initialize(true, false, onInitialized, {});
  Proxy.DeInitialize(onDeInitialized);
  Proxy.DeInitialize(onDeInitialized);
  Proxy.Initialize(true, false, onInitialized, {});  // before the plug-in has confirmed DeInitialize()
  // These confirmations belong to the earlier calls. They must not remove the receiver that the
  // second Initialize() needs, or "Initialized" would reach no object.
  SendMessage("DeInitialized");
  SendMessage("DeInitialized");
  Rig.RunFrames();
  SendMessage("Initialized");
  EXPECT_EQ(deInitializationCount, 2);
  EXPECT_EQ(initializationCount, 1);
  // With no new Initialize() in between, the confirmation does remove the receiver object.
  Proxy.DeInitialize(onDeInitialized);
  SendMessage("DeInitialized");
  Rig.RunFrames();
  EXPECT_EQ(deInitializationCount, 3);
  EXPECT_EQ(FindObject("BluetoothLEReceiver"), nullptr);
}

}  // namespace
}  // namespace plom

/*
 * Runs the accessory provider against a fake accessory that answers at once and keeps the data
 * callback, so that a test can play the receiver. The tests cover the search for devices, the
 * conversion of NMEA records to fixes and the silence after a stop. Another test calls the static
 * interface directly, with and without a native function that lists devices. Callbacks append to
 * lists in the fixture, which the tests compare after they have let frames or time pass.
 */
#include "ExternalAccessoryGnssInterface.h"
#include "ExternalAccessoryGnssProvider.h"
#include "PlomTest.h"

namespace plom {
namespace {

// Calls back before the method returns, and ignores the device name pattern and the error
// callbacks. An empty DeviceId stands for a search that finds nothing.
struct TestAccessory : IExternalAccessory {
  void GetGnssDevicesAsync(const std::string&, std::function<void(const std::string&, const std::string&)> onDevice,
                           OnError) override {
    if (!DeviceId.empty()) onDevice(DeviceId, "noName");
  }
  void StartListenDeviceAsync(const std::string& id,
                              std::function<void(const std::string&, const std::string&)> onConnected, OnError,
                              std::function<void(const nmeaINFO&)> onData) override {
    onConnected("Rover", id);
    // Kept even after StopListenDevice, so that a test can send a record that comes too late.
    SendRecord = std::move(onData);
  }
  void StopListenDevice() override { ++StopCount; }
  std::string DeviceId;
  std::function<void(const nmeaINFO&)> SendRecord;
  int StopCount = 0;
};

struct AccessoryTest : PlomTest {
  // Must stay above Provider, whose initialiser uses it.
  const std::shared_ptr<TestAccessory> Accessory = std::make_shared<TestAccessory>();
  std::unique_ptr<ExternalAccessoryGnssProvider> Provider = std::make_unique<ExternalAccessoryGnssProvider>(Accessory);
  std::vector<std::string> CallbackTexts;
  std::vector<GnssData> Fixes;
};

TEST_F(AccessoryTest, ListsAttachedReceivers) {
  // An empty id reports no device, and "noAddress" reports one that must not appear in the result.
  // Both therefore end in the same error; only "7" reaches the success callback.
  for (const char* deviceId : {"", "noAddress", "7"}) {
    Accessory->DeviceId = deviceId;
    Provider->GetGnssDevicesAsync(
        "", [&](const auto& devices) { CallbackTexts.push_back(devices.front().Id); },
        [&](const ErrorReason& reason) { CallbackTexts.push_back(reason.ErrorMessage); });
    // Lets each search finish before the next id is set, so that the texts arrive in the order of
    // the ids.
    Rig.Wait(2.2);
  }
  EXPECT_THAT(CallbackTexts, ::testing::ElementsAre("No paired devices!", "No paired devices!", "7"));
}

TEST_F(AccessoryTest, OlderLibraryReturnsAllDevicesTogether) {
  using Interface = ExternalAccessoryGnssInterface;
  const auto listDevices = [&] {
    Interface::GetGnssDevicesAsync(
        "",
        [&](const auto& devices) {
          for (const GnssDeviceInfo& device : devices) CallbackTexts.push_back(device.Id + device.Name);
        },
        [&](const ErrorReason& reason) { CallbackTexts.push_back(reason.ErrorMessage); });
  };
  listDevices();
  // The function pointer is static. While it is null, the call above ends in an error; once set,
  // it delivers both devices in one array with its length.
  Interface::ListNativeDevices = [](const std::string&, const auto& onDevices, const auto&) {
    const Interface::NativeDevice devices[]{{"1", "Rover"}, {"2", "Base"}};
    onDevices(devices, 2);
  };
  listDevices();
  // Static state outlives the test, so it is reset for the tests that follow.
  Interface::ListNativeDevices = nullptr;
  EXPECT_THAT(CallbackTexts,
              ::testing::ElementsAre("This phone has no library for attached receivers.", "1Rover", "2Base"));
}

TEST_F(AccessoryTest, ConvertsNmeaRecordsToFixes) {
  Provider->StartListenDeviceAsync(
      "7", [](const auto&, const auto&) {}, [](const auto&) {}, [&](const GnssData& fix) { Fixes.push_back(fix); });
  nmeaINFO record;
  record.utc = {2024, 5, 1, 12, 35, 19, 250};
  record.sig = 4;
  // Degrees and minutes in one number: 4530.5 is 45° 30.5', so 45 + 30.5 / 60 = 45.508333.
  // Likewise, -7336.0 is -(73 + 36 / 60) = -73.6.
  record.lat = 4530.5, record.lon = -7336.0;
  // The fix's altitude is the sum of both: 50 - 32 = 18.
  record.elv = 50, record.geoidal_sep = -32;
  // In km/h: 18.52 / 1.852 = 10 knots.
  record.speed = 18.52;
  record.HDOP = 1;
  record.PLTIT_ML_SDunits = 'M';
  Accessory->SendRecord(record);
  record.dev_xy = 0.05;
  Accessory->SendRecord(record);
  // There is no month 13, so the record is invalid. Its fix is still delivered, but as an invalid
  // one.
  record.utc.mon = 13;
  Accessory->SendRecord(record);
  Rig.RunFrames();
  ASSERT_EQ(Fixes.size(), 3u);
  EXPECT_NEAR(Fixes[0].Latitude, 45.508333, 1e-6);
  EXPECT_NEAR(Fixes[0].Longitude, -73.6, 1e-9);
  EXPECT_EQ(Fixes[0].Altitude, 18);
  EXPECT_NEAR(Fixes[0].MetaInfo.Vtg.GroundSpeedKnots, 10, 1e-9);
  // 12:35:19.250 is 43200 + 2100 + 19 = 45319 seconds after midnight, plus 250 ms.
  EXPECT_EQ(Fixes[0].MetaInfo.Gga.FixTime, std::chrono::milliseconds(45319250));
  EXPECT_EQ(Fixes[0].MetaInfo.HorizontalAccuracy, 4.7);  // estimated, because there are no statistics yet
  EXPECT_EQ(Fixes[1].MetaInfo.HorizontalAccuracy, 0.05);
  EXPECT_FALSE(Fixes[2].IsValid());
  const std::string& rawData = Fixes[0].MetaInfo.RawData;
  EXPECT_TRUE(rawData.starts_with("smask :0,utc :utc - 2024:5:1:12:35:19:250,sig :4,")) << rawData;
  EXPECT_TRUE(rawData.ends_with(",PLTIT_ML_SD :0,PLTIT_ML_SDunits :M")) << rawData;
  EXPECT_EQ(std::ranges::count(rawData, ','), 50);

  Provider->StopListenDevice();
  Accessory->SendRecord(record);
  Rig.RunFrames();
  EXPECT_EQ(Fixes.size(), 3u);
  // Checked while the provider still exists, because its destructor calls StopListenDevice too.
  EXPECT_EQ(Accessory->StopCount, 1);
}

}  // namespace
}  // namespace plom

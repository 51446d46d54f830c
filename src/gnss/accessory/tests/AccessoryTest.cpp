#include "ExternalAccessoryGnssInterface.h"
#include "ExternalAccessoryGnssProvider.h"
#include "PlomTest.h"

namespace plom {
namespace {

struct TestAccessory : IExternalAccessory {
  void GetGnssDevicesAsync(const std::string&, std::function<void(const std::string&, const std::string&)> onDevice,
                           OnError) override {
    if (!Device.empty()) onDevice(Device, "noName");
  }
  void StartListenDeviceAsync(const std::string& id,
                              std::function<void(const std::string&, const std::string&)> onConnected, OnError,
                              std::function<void(const nmeaINFO&)> onData) override {
    onConnected("Rover", id);
    Send = std::move(onData);
  }
  void StopListenDevice() override { ++Stops; }
  std::string Device;
  std::function<void(const nmeaINFO&)> Send;
  int Stops = 0;
};

struct AccessoryTest : PlomTest {
  const std::shared_ptr<TestAccessory> Accessory = std::make_shared<TestAccessory>();
  std::unique_ptr<ExternalAccessoryGnssProvider> Provider = std::make_unique<ExternalAccessoryGnssProvider>(Accessory);
  std::vector<std::string> Answers;
  std::vector<GnssData> Fixes;
};

TEST_F(AccessoryTest, ListsAttachedReceivers) {
  for (const char* device : {"", "noAddress", "7"}) {
    Accessory->Device = device;
    Provider->GetGnssDevicesAsync(
        "", [&](const auto& devices) { Answers.push_back(devices.front().Id); },
        [&](const ErrorReason& reason) { Answers.push_back(reason.ErrorMessage); });
    Rig.Wait(2.2);
  }
  EXPECT_THAT(Answers, ::testing::ElementsAre("No paired devices!", "No paired devices!", "7"));
}

TEST_F(AccessoryTest, OlderLibraryListsDevicesAtOnce) {
  using Interface = ExternalAccessoryGnssInterface;
  const auto list = [&] {
    Interface::GetGnssDevicesAsync(
        "",
        [&](const auto& devices) {
          for (const GnssDeviceInfo& device : devices) Answers.push_back(device.Id + device.Name);
        },
        [&](const ErrorReason& reason) { Answers.push_back(reason.ErrorMessage); });
  };
  list();
  Interface::NativeListing = [](const std::string&, const auto& onDevices, const auto&) {
    const Interface::NativeDevice devices[]{{"1", "Rover"}, {"2", "Base"}};
    onDevices(devices, 2);
  };
  list();
  Interface::NativeListing = nullptr;
  EXPECT_THAT(Answers, ::testing::ElementsAre("This phone has no library for attached receivers.", "1Rover", "2Base"));
}

TEST_F(AccessoryTest, ConvertsRecordsToFixes) {
  Provider->StartListenDeviceAsync(
      "7", [](const auto&, const auto&) {}, [](const auto&) {}, [&](const GnssData& fix) { Fixes.push_back(fix); });
  nmeaINFO info;
  info.utc = {2024, 5, 1, 12, 35, 19, 250};
  info.sig = 4;
  info.lat = 4530.5, info.lon = -7336.0;
  info.elv = 50, info.geoidal_sep = -32;
  info.speed = 18.52;
  info.HDOP = 1;
  info.PLTIT_ML_SDunits = 'M';
  Accessory->Send(info);
  info.dev_xy = 0.05;
  Accessory->Send(info);
  info.utc.mon = 13;
  Accessory->Send(info);
  Rig.RunFrames();
  ASSERT_EQ(Fixes.size(), 3u);
  EXPECT_NEAR(Fixes[0].Latitude, 45.508333, 1e-6);
  EXPECT_NEAR(Fixes[0].Longitude, -73.6, 1e-9);
  EXPECT_EQ(Fixes[0].Altitude, 18);
  EXPECT_NEAR(Fixes[0].MetaInfo.Vtg.GroundSpeedKnots, 10, 1e-9);
  EXPECT_EQ(Fixes[0].MetaInfo.Gga.FixTime, std::chrono::milliseconds(45319250));
  EXPECT_EQ(Fixes[0].MetaInfo.HorizontalAccuracy, 4.7);  // estimated, as there are no statistics yet
  EXPECT_EQ(Fixes[1].MetaInfo.HorizontalAccuracy, 0.05);
  EXPECT_FALSE(Fixes[2].IsValid());
  const std::string& raw = Fixes[0].MetaInfo.RawData;
  EXPECT_TRUE(raw.starts_with("smask :0,utc :utc - 2024:5:1:12:35:19:250,sig :4,")) << raw;
  EXPECT_TRUE(raw.ends_with(",PLTIT_ML_SD :0,PLTIT_ML_SDunits :M")) << raw;
  EXPECT_EQ(std::ranges::count(raw, ','), 50);

  Provider->StopListenDevice();
  Accessory->Send(info);
  Rig.RunFrames();
  EXPECT_EQ(Fixes.size(), 3u);
  EXPECT_EQ(Accessory->Stops, 1);
}

}  // namespace
}  // namespace plom

// Receivers outside the phone, behind the two plug-ins that talk to them.
#pragma once

#include <deque>

#include "Accessory.h"
#include "Receivers.h"
#include "SensorModel.h"

namespace plom {

struct SimulatedReceiver {
  std::string Name;
  SensorModel Model;
  std::string Address() const { return "00:11:22:" + Name; }
};

// Writes NMEA sentences. Each answer reaches its object a moment after the question.
class SimulatedBluetooth : public IBluetoothSerial {
 public:
  explicit SimulatedBluetooth(std::vector<SimulatedReceiver> receivers) : _receivers(std::move(receivers)) {}

  void Initialize(bool asCentral, bool asPeripheral) override;
  void DeInitialize() override;
  void GetPairedDevices() override;
  void ConnectToDevice(const std::string& address) override;
  void DisconnectDevice() override { _connected = _connecting = nullptr; }
  void Log(const std::string&) override {}

  void Update();  // once a frame

 private:
  struct Message {
    double Due;  // monotonic seconds
    std::string Text;
  };
  void Answer(double delaySeconds, std::string text);
  static void Send(const std::string& text);

  std::vector<SimulatedReceiver> _receivers;
  std::deque<Message> _messages;
  SimulatedReceiver* _connecting = nullptr;
  SimulatedReceiver* _connected = nullptr;
};

// Writes finished positions as JSON, from threads of its own.
class SimulatedDirectBridge : public IGnssDirectBridge {
 public:
  explicit SimulatedDirectBridge(std::vector<SimulatedReceiver> receivers) : _receivers(std::move(receivers)) {}

  void Initialize(std::shared_ptr<IGnssDirectProviderProxy> proxy) override { _proxy = std::move(proxy); }
  std::string TestMapping() override;
  void GetGnssDevicesAsync(const std::string& deviceNamePattern) override;
  void StartListenDeviceAsync(const std::string& deviceId) override;
  void StopListenDevice() override { _connected = nullptr; }

  void Update();  // once a frame

 private:
  using Report = std::function<void(IGnssDirectProviderProxy& proxy)>;
  void Answer(Report report) const;

  std::vector<SimulatedReceiver> _receivers;
  std::shared_ptr<IGnssDirectProviderProxy> _proxy;
  SimulatedReceiver* _connected = nullptr;
};

// Receivers that are attached to the phone.
class SimulatedAccessory : public IExternalAccessory {
 public:
  explicit SimulatedAccessory(std::vector<SimulatedReceiver> receivers) : _receivers(std::move(receivers)) {}

  void GetGnssDevicesAsync(const std::string& deviceNamePattern,
                           std::function<void(const std::string& id, const std::string& name)> onDevice,
                           OnError onError) override;
  void StartListenDeviceAsync(const std::string& deviceId,
                              std::function<void(const std::string& name, const std::string& address)> onConnected,
                              OnError onError, std::function<void(const nmeaINFO& info)> onData) override;
  void StopListenDevice() override { _connected = nullptr; }

  void Update();  // once a frame

 private:
  std::vector<SimulatedReceiver> _receivers;
  SimulatedReceiver* _connected = nullptr;
  std::function<void(const nmeaINFO& info)> _onData;
};

}  // namespace plom

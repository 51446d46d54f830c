// Simulated receivers outside the phone, and the phone's interfaces to them: Bluetooth, the direct plug-in and
// accessories.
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

// Connects to paired receivers, which send NMEA sentences. Each response arrives a moment after the call.
class SimulatedBluetooth : public IBluetoothSerial {
 public:
  explicit SimulatedBluetooth(std::vector<SimulatedReceiver> receivers) : _receivers(std::move(receivers)) {}

  void Initialize(bool asCentral, bool asPeripheral) override;
  void DeInitialize() override;
  void GetPairedDevices() override;
  void ConnectToDevice(const std::string& address) override;
  void DisconnectDevice() override { _connectedReceiver = _connectingReceiver = nullptr; }
  void Log(const std::string&) override {}

  void Update();  // call it once per frame

 private:
  struct Message {
    double DueAt;  // monotonic seconds
    std::string Text;
  };
  void Respond(double delaySeconds, std::string text);
  static void Send(const std::string& text);

  std::vector<SimulatedReceiver> _receivers;
  std::deque<Message> _pendingMessages;
  SimulatedReceiver* _connectingReceiver = nullptr;
  SimulatedReceiver* _connectedReceiver = nullptr;
};

// Reports the positions of receivers as JSON, on background threads.
class SimulatedDirectBridge : public IGnssDirectBridge {
 public:
  explicit SimulatedDirectBridge(std::vector<SimulatedReceiver> receivers) : _receivers(std::move(receivers)) {}

  void Initialize(std::shared_ptr<IGnssDirectProviderProxy> proxy) override { _providerProxy = std::move(proxy); }
  std::string TestMapping() override;
  void GetGnssDevicesAsync(const std::string& deviceNamePattern) override;
  void StartListenDeviceAsync(const std::string& deviceId) override;
  void StopListenDevice() override { _connectedReceiver = nullptr; }

  void Update();  // call it once per frame

 private:
  using Response = std::function<void(IGnssDirectProviderProxy& proxy)>;
  void Respond(Response response) const;

  std::vector<SimulatedReceiver> _receivers;
  std::shared_ptr<IGnssDirectProviderProxy> _providerProxy;
  SimulatedReceiver* _connectedReceiver = nullptr;
};

// Connects to receivers that are attached to the phone. Calls back on background threads.
class SimulatedAccessory : public IExternalAccessory {
 public:
  explicit SimulatedAccessory(std::vector<SimulatedReceiver> receivers) : _receivers(std::move(receivers)) {}

  void GetGnssDevicesAsync(const std::string& deviceNamePattern,
                           std::function<void(const std::string& id, const std::string& name)> onDevice,
                           OnError onError) override;
  void StartListenDeviceAsync(const std::string& deviceId,
                              std::function<void(const std::string& name, const std::string& address)> onConnected,
                              OnError onError, std::function<void(const nmeaINFO& info)> onData) override;
  void StopListenDevice() override { _connectedReceiver = nullptr; }

  void Update();  // call it once per frame

 private:
  std::vector<SimulatedReceiver> _receivers;
  SimulatedReceiver* _connectedReceiver = nullptr;
  std::function<void(const nmeaINFO& info)> _onData;
};

}  // namespace plom

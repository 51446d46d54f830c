// Connects to the Bluetooth plug-in. Its responses arrive as callbacks.
#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <string>

#include "Component.h"
#include "Receivers.h"

namespace plom {

// Callbacks run on the main thread. Each call of a function replaces the callbacks of its last call. Only
// DeInitialize() keeps the callbacks of all calls.
class IBluetoothLeProxy {
 public:
  virtual ~IBluetoothLeProxy() = default;
  virtual void Initialize(bool asCentral, bool asPeripheral, std::function<void()> action,
                          std::function<void(const std::string& error)> errorAction) = 0;
  // Calls the action for each paired device. If there is none, calls it once with "noAddress" and "noName".
  virtual void GetPairedDevices(std::function<void(const std::string& address, const std::string& name)> action) = 0;
  // Calls the first action for each NMEA sentence that the device sends.
  virtual void ConnectToDevice(
      const std::string& address, std::function<void(const std::string& sentence)> action,
      std::function<void(const std::string& name, const std::string& address)> connectionSuccess,
      std::function<void(const std::string& error)> connectionFailed) = 0;
  virtual void DisconnectDevice() = 0;
  virtual void DeInitialize(std::function<void()> action) = 0;
};

// Receives the messages of the Bluetooth plug-in. The scene object is destroyed when the plug-in has confirmed every
// DeInitialize(). The object stays if Initialize() was called after the last DeInitialize().
class BluetoothDeviceScript : public Component, public IBluetoothMessageReceiver {
 public:
  static constexpr std::string_view OBJECT_NAME = "BluetoothLEReceiver";

  std::function<void()> InitializedAction;
  std::function<void(const std::string&)> ErrorAction;
  std::function<void(const std::string&, const std::string&)> DiscoveredPeripheralAction;
  std::function<void(const std::string&)> NmeaMessageAction;
  std::function<void(const std::string&, const std::string&)> ConnectionSuccessAction;
  std::function<void(const std::string&)> ConnectionFailedAction;
  std::vector<std::string> DiscoveredAddresses;

  void AddPendingDeInitialization(std::function<void()> action) {
    _pendingDeInitializations.push_back({std::move(action), true});
  }
  void CancelObjectDestruction();  // pending confirmations will not destroy the scene object

  void OnBluetoothMessage(const std::string& message) override;

 private:
  struct PendingDeInitialization {
    std::function<void()> Action;
    bool DestroysSceneObject;
  };
  void HandleDeInitialized();

  std::deque<PendingDeInitialization> _pendingDeInitializations;  // not confirmed yet, oldest first
};

class BluetoothLeProxy : public IBluetoothLeProxy {
 public:
  explicit BluetoothLeProxy(std::shared_ptr<IBluetoothSerial> plugin);

  void Initialize(bool asCentral, bool asPeripheral, std::function<void()> action,
                  std::function<void(const std::string& error)> errorAction) override;
  void GetPairedDevices(std::function<void(const std::string& address, const std::string& name)> action) override;
  void ConnectToDevice(const std::string& address, std::function<void(const std::string& sentence)> action,
                       std::function<void(const std::string& name, const std::string& address)> connectionSuccess,
                       std::function<void(const std::string& error)> connectionFailed) override;
  void DisconnectDevice() override { _bluetoothPlugin->DisconnectDevice(); }
  void DeInitialize(std::function<void()> action) override;

 private:
  static BluetoothDeviceScript& GetOrCreateDeviceScript();

  const std::shared_ptr<IBluetoothSerial> _bluetoothPlugin;
};

}  // namespace plom

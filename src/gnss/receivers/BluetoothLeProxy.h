// The way to the Bluetooth plug-in, with its answers as callbacks.
#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <string>

#include "Component.h"
#include "Receivers.h"

namespace plom {

// Callbacks come on the main thread, the last one given for each kind of answer.
class IBluetoothLeProxy {
 public:
  virtual ~IBluetoothLeProxy() = default;
  virtual void Initialize(bool asCentral, bool asPeripheral, std::function<void()> action,
                          std::function<void(const std::string& error)> errorAction) = 0;
  // Once for each paired device; with "noAddress" and "noName" when there is none.
  virtual void GetPairedDevices(std::function<void(const std::string& address, const std::string& name)> action) = 0;
  // The first action takes the sentences that the device sends.
  virtual void ConnectToDevice(
      const std::string& address, std::function<void(const std::string& sentence)> action,
      std::function<void(const std::string& name, const std::string& address)> connectionSuccess,
      std::function<void(const std::string& error)> connectionFailed) = 0;
  virtual void DisconnectDevice() = 0;
  virtual void DeInitialize(std::function<void()> action) = 0;
};

// Takes the plug-in's messages. It lives on an object of its own until the plug-in has answered the last DeInitialize;
// an answer that comes after a newer Initialize ends nothing.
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

  void ExpectDeInitialized(std::function<void()> action) { _deInitializations.push_back({std::move(action), true}); }
  void KeepAlive();  // from the answers still to come

  void OnBluetoothMessage(const std::string& message) override;

 private:
  struct DeInitialization {
    std::function<void()> Action;
    bool EndsReceiver;
  };
  void FinishDeInitialization();

  std::deque<DeInitialization> _deInitializations;  // not answered yet, oldest first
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
  void DisconnectDevice() override { _plugin->DisconnectDevice(); }
  void DeInitialize(std::function<void()> action) override;

 private:
  static BluetoothDeviceScript& Receiver();

  const std::shared_ptr<IBluetoothSerial> _plugin;
};

}  // namespace plom

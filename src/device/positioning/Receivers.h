// The two plug-ins that communicate with receivers outside the phone.
#pragma once

#include <memory>
#include <string>

namespace plom {

// Plug-in for serial connections over Bluetooth. Its responses are texts whose parts are separated by "~". The plug-in
// sends them on the main thread to the scene object "BluetoothLEReceiver".
//
// On Android, the plug-in is a Java object, which the static method getInstance() of its class returns. Its methods, in
// the same order as below, are androidBluetoothInitialize(asCentral, asPeripheral), androidBluetoothDeInitialize(),
// androidBluetoothPairedDevices(), connectToDevice(address), disconnectDevice() and androidBluetoothLog(text).
class IBluetoothSerial {
 public:
  virtual ~IBluetoothSerial() = default;
  virtual void Initialize(bool asCentral, bool asPeripheral) = 0;
  virtual void DeInitialize() = 0;
  virtual void GetPairedDevices() = 0;
  virtual void ConnectToDevice(const std::string& address) = 0;
  virtual void DisconnectDevice() = 0;
  virtual void Log(const std::string& text) = 0;
};

// Receives the texts of the Bluetooth plug-in. The component must be on the scene object "BluetoothLEReceiver".
class IBluetoothMessageReceiver {
 public:
  virtual ~IBluetoothMessageReceiver() = default;
  virtual void OnBluetoothMessage(const std::string& message) = 0;
};

// Receives the responses of IGnssDirectBridge, on threads of that plug-in.
//
// On Android, a Java object calls these methods. It implements
// com.plomplugins.gnssdirectprovider.GnssDirectProviderJavaProxy, whose methods start with a lower-case letter:
// onGnssDevicesSuccess, onGnssDevicesError, onStartListenDeviceSuccess, onStartListenDeviceError and
// onDataReceivedCallback.
class IGnssDirectProviderProxy {
 public:
  virtual ~IGnssDirectProviderProxy() = default;
  virtual void OnGnssDevicesSuccess(const std::string& id, const std::string& name) = 0;  // called once for each device
  virtual void OnGnssDevicesError(const std::string& error) = 0;
  virtual void OnStartListenDeviceSuccess(const std::string& name, const std::string& address) = 0;
  virtual void OnStartListenDeviceError(const std::string& error) = 0;
  virtual void OnDataReceivedCallback(const std::string& solution) = 0;  // a position with its accuracy, as JSON
};

// A plug-in for high-precision receivers that compute their positions themselves. Its methods return at once, and throw
// if the plug-in fails. On Android, they are static methods of com.plomplugins.gnssdirectprovider.GnssDirectBridge:
// initialize(proxy, applicationContext), testMapping(), getGnssDevicesAsync(deviceNamePattern),
// startListenDeviceAsync(deviceId) and stopListenDevice().
class IGnssDirectBridge {
 public:
  virtual ~IGnssDirectBridge() = default;
  virtual void Initialize(std::shared_ptr<IGnssDirectProviderProxy> proxy) = 0;  // call it once, before all others
  virtual std::string TestMapping() = 0;  // returns an example of the JSON for OnDataReceivedCallback()
  virtual void GetGnssDevicesAsync(const std::string& deviceNamePattern) = 0;
  virtual void StartListenDeviceAsync(const std::string& deviceId) = 0;
  virtual void StopListenDevice() = 0;
};

}  // namespace plom

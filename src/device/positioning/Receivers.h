// The two plug-ins that talk to receivers outside the phone.
#pragma once

#include <memory>
#include <string>

namespace plom {

// Serial links over Bluetooth. The plug-in answers with texts whose parts are separated by "~", each sent to the scene
// object named "BluetoothLEReceiver", on the main thread.
//
// On Android it is one Java object, which its class hands out by the static getInstance(). Its calls, in the order
// of those below: androidBluetoothInitialize(asCentral, asPeripheral), androidBluetoothDeInitialize(),
// androidBluetoothPairedDevices(), connectToDevice(address), disconnectDevice(), androidBluetoothLog(text).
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

// The component on that object which takes the texts.
class IBluetoothMessageReceiver {
 public:
  virtual ~IBluetoothMessageReceiver() = default;
  virtual void OnBluetoothMessage(const std::string& message) = 0;
};

// Takes the answers of the direct plug-in, on the plug-in's own threads. On Android it stands behind an object that
// implements com.plomplugins.gnssdirectprovider.GnssDirectProviderJavaProxy, whose calls begin with a small letter:
// onGnssDevicesSuccess, onGnssDevicesError, onStartListenDeviceSuccess, onStartListenDeviceError,
// onDataReceivedCallback.
class IGnssDirectProviderProxy {
 public:
  virtual ~IGnssDirectProviderProxy() = default;
  virtual void OnGnssDevicesSuccess(const std::string& id, const std::string& name) = 0;  // once for each device
  virtual void OnGnssDevicesError(const std::string& error) = 0;
  virtual void OnStartListenDeviceSuccess(const std::string& name, const std::string& address) = 0;
  virtual void OnStartListenDeviceError(const std::string& error) = 0;
  virtual void OnDataReceivedCallback(const std::string& solution) = 0;  // JSON
};

// High-precision receivers that hand over finished positions. Its calls return at once and throw when the plug-in
// fails. On Android they are static calls of com.plomplugins.gnssdirectprovider.GnssDirectBridge: initialize(proxy,
// applicationContext), testMapping(), getGnssDevicesAsync(deviceNamePattern), startListenDeviceAsync(deviceId),
// stopListenDevice().
class IGnssDirectBridge {
 public:
  virtual ~IGnssDirectBridge() = default;
  virtual void Initialize(std::shared_ptr<IGnssDirectProviderProxy> proxy) = 0;  // once, before anything else
  virtual std::string TestMapping() = 0;                                         // a sample solution
  virtual void GetGnssDevicesAsync(const std::string& deviceNamePattern) = 0;
  virtual void StartListenDeviceAsync(const std::string& deviceId) = 0;
  virtual void StopListenDevice() = 0;
};

}  // namespace plom

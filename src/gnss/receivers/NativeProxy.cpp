#include "NativeProxy.h"

#include <mutex>

#include "ExpectCallbacks.h"
#include "LogManager.h"

namespace plom {
namespace {

PositionSolution ReadSolution(const std::string& data, ILog& log) {
  log.LogTraceFormat("Raw position is {0}", data);
  return FromJson<PositionSolution>(data);
}

}  // namespace

FrequencyType JsonConverter<FrequencyType>::Read(const JsonValue& value) {
  int frequencies = 0;
  if (value.Kind() != JsonKind::Array) return FrequencyType::None;
  value.ForEachElement([&](const JsonValue& element) {
    const auto member =
        element.Kind() == JsonKind::Text ? ParseEnum<FrequencyType>(element.AsText(), true) : std::nullopt;
    frequencies |= member ? static_cast<int>(*member) : element.As<int>();
  });
  return static_cast<FrequencyType>(frequencies);
}

// Passes each response of the plug-in to the callback that is set at that moment. If there is none, the response is
// ignored.
class NativeProxy::CallbackForwarder : public IGnssDirectProviderProxy {
 public:
  struct Callbacks {
    std::function<void(const std::string&, const std::string&)> DeviceFound;
    std::function<void(const std::string&)> DevicesFailed;
    std::function<void(const std::string&, const std::string&)> Connected;
    std::function<void(const std::string&)> ConnectionFailed;
    std::function<void(const PositionSolution&, const std::string&)> DataReceived;
  };

  template <class Change>
  void Update(Change change) {
    const std::lock_guard lock(_mutex);
    change(_callbacks);
  }

  void OnGnssDevicesSuccess(const std::string& id, const std::string& name) override {
    Call(&Callbacks::DeviceFound, id, name);
  }
  void OnGnssDevicesError(const std::string& error) override { Call(&Callbacks::DevicesFailed, error); }
  void OnStartListenDeviceSuccess(const std::string& name, const std::string& address) override {
    Call(&Callbacks::Connected, name, address);
  }
  void OnStartListenDeviceError(const std::string& error) override { Call(&Callbacks::ConnectionFailed, error); }
  void OnDataReceivedCallback(const std::string& data) override {
    try {
      Call(&Callbacks::DataReceived, ReadSolution(data, *Log), data);
    } catch (const JsonError& error) {
      Log->LogTraceFormat("The position could not be read: {0}", error.what());
    }
  }

  const LogPtr Log = LogManager::GetLogger<NativeProxy>();

 private:
  template <class Callback, class... Arguments>
  void Call(Callback Callbacks::*member, const Arguments&... arguments) {
    Callback callback;
    Update([&](const Callbacks& callbacks) { callback = callbacks.*member; });
    if (callback) callback(arguments...);
  }

  std::mutex _mutex;
  Callbacks _callbacks;
};

NativeProxy::NativeProxy(std::shared_ptr<IGnssDirectBridge> bridge)
    : _forwarder(std::make_shared<CallbackForwarder>()) {
  if (!bridge) return;
  try {
    bridge->Initialize(_forwarder);
    _bridge = std::move(bridge);
  } catch (...) {
    _forwarder->Log->LogException(std::current_exception());
  }
}

IGnssDirectBridge& NativeProxy::Bridge() const {
  if (!_bridge) throw std::runtime_error("This phone has no plug-in for direct receivers.");
  return *_bridge;
}

PositionSolution NativeProxy::TestMapping() { return ReadSolution(Bridge().TestMapping(), *_forwarder->Log); }

void NativeProxy::GetGnssDevicesAsync(
    const std::string& deviceNamePattern,
    std::function<void(const std::string& id, const std::string& name)> successCallback,
    std::function<void(const std::string& error)> errorCallback) {
  ExpectCallbacks(successCallback, errorCallback);
  _forwarder->Update([&](CallbackForwarder::Callbacks& callbacks) {
    callbacks.DeviceFound = std::move(successCallback);
    callbacks.DevicesFailed = std::move(errorCallback);
  });
  Bridge().GetGnssDevicesAsync(deviceNamePattern);
}

void NativeProxy::StartListenDeviceAsync(
    const std::string& deviceId,
    std::function<void(const std::string& name, const std::string& address)> successCallback,
    std::function<void(const std::string& error)> errorCallback,
    std::function<void(const PositionSolution& solution, const std::string& raw)> dataReceivedCallback) {
  ExpectCallbacks(successCallback, errorCallback, dataReceivedCallback);
  _forwarder->Update([&](CallbackForwarder::Callbacks& callbacks) {
    callbacks.Connected = std::move(successCallback);
    callbacks.ConnectionFailed = std::move(errorCallback);
    callbacks.DataReceived = std::move(dataReceivedCallback);
  });
  Bridge().StartListenDeviceAsync(deviceId);
}

void NativeProxy::StopListenDevice() {
  _forwarder->Update([](CallbackForwarder::Callbacks& callbacks) { callbacks = {}; });
  if (_bridge) _bridge->StopListenDevice();
}

}  // namespace plom

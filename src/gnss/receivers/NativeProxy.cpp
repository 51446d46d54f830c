/*
 * Passes requests to the direct plug-in and its responses back to the callbacks of the latest
 * request. A request first stores its callbacks in the CallbackForwarder and then calls the
 * plug-in, so even an immediate response finds them. The forwarder is shared with the plug-in and
 * guards the callbacks with a mutex, because responses arrive on other threads. Positions come as
 * JSON text and are parsed on the way.
 */
#include "NativeProxy.h"

#include <mutex>

#include "ExpectCallbacks.h"
#include "LogManager.h"

namespace plom {
namespace {

PositionSolution ParseSolution(const std::string& data, ILog& log) {
  // Logged before parsing, so that text which cannot be parsed is in the log too.
  log.LogTraceFormat("Raw position is {0}", data);
  return FromJson<PositionSolution>(data);
}

}  // namespace

// Combines the elements of an array by OR: the numbers 1 and 4 give the flags 5. An empty array or
// a value of another kind gives no flags. Text that names no FrequencyType is read as an integer,
// like a number.
FrequencyType JsonConverter<FrequencyType>::Read(const JsonValue& value) {
  int frequencyFlags = 0;
  if (value.Kind() != JsonKind::Array) return FrequencyType::None;
  value.ForEachElement([&](const JsonValue& element) {
    const auto frequency =
        element.Kind() == JsonKind::Text ? ParseEnum<FrequencyType>(element.AsText(), true) : std::nullopt;
    frequencyFlags |= frequency ? static_cast<int>(*frequency) : element.As<int>();
  });
  return static_cast<FrequencyType>(frequencyFlags);
}

// Passes each response of the plug-in to the callback that is set at that moment. If no callback is set, the response
// is ignored.
class NativeProxy::CallbackForwarder : public IGnssDirectProviderProxy {
 public:
  struct Callbacks {
    std::function<void(const std::string&, const std::string&)> DeviceFound;
    std::function<void(const std::string&)> DeviceSearchFailed;
    std::function<void(const std::string&, const std::string&)> Connected;
    std::function<void(const std::string&)> ConnectionFailed;
    std::function<void(const PositionSolution&, const std::string&)> DataReceived;
  };

  // The action runs under the lock, so it must not call the forwarder again: std::mutex is not
  // recursive.
  template <class Action>
  void AccessCallbacks(Action action) {
    const std::lock_guard lock(_mutex);
    action(_callbacks);
  }

  void OnGnssDevicesSuccess(const std::string& id, const std::string& name) override {
    CallIfSet(&Callbacks::DeviceFound, id, name);
  }
  void OnGnssDevicesError(const std::string& error) override { CallIfSet(&Callbacks::DeviceSearchFailed, error); }
  void OnStartListenDeviceSuccess(const std::string& name, const std::string& address) override {
    CallIfSet(&Callbacks::Connected, name, address);
  }
  void OnStartListenDeviceError(const std::string& error) override { CallIfSet(&Callbacks::ConnectionFailed, error); }
  void OnDataReceivedCallback(const std::string& data) override {
    // One unreadable position is logged and dropped, and later ones are still handled. Parsing
    // comes before the search for a callback, so it happens even if none is set.
    try {
      CallIfSet(&Callbacks::DataReceived, ParseSolution(data, *Log), data);
    } catch (const JsonError& error) {
      Log->LogTraceFormat("The position could not be read: {0}", error.what());
    }
  }

  const LogPtr Log = LogManager::GetLogger<NativeProxy>();

 private:
  template <class Callback, class... Arguments>
  void CallIfSet(Callback Callbacks::*callbackMember, const Arguments&... arguments) {
    // The callback is copied under the lock but called without it. It may therefore stop the
    // listening or send a new request, which would deadlock if the mutex were still held. The copy
    // also stays valid if the original is replaced meanwhile, so a call that has already begun can
    // still finish after StopListenDevice().
    Callback callback;
    AccessCallbacks([&](const Callbacks& callbacks) { callback = callbacks.*callbackMember; });
    if (callback) callback(arguments...);
  }

  std::mutex _mutex;
  Callbacks _callbacks;
};

NativeProxy::NativeProxy(std::shared_ptr<IGnssDirectBridge> plugin)
    : _callbackForwarder(std::make_shared<CallbackForwarder>()) {
  if (!plugin) return;
  try {
    plugin->Initialize(_callbackForwarder);
    // Set only after Initialize() has succeeded: a non-null _plugin means that the plug-in has
    // started, and RequirePlugin() relies on this.
    _plugin = std::move(plugin);
  } catch (...) {
    _callbackForwarder->Log->LogException(std::current_exception());
  }
}

IGnssDirectBridge& NativeProxy::RequirePlugin() const {
  if (!_plugin) throw std::runtime_error("This phone has no plug-in for direct receivers.");
  return *_plugin;
}

PositionSolution NativeProxy::TestMapping() {
  return ParseSolution(RequirePlugin().TestMapping(), *_callbackForwarder->Log);
}

void NativeProxy::GetGnssDevicesAsync(
    const std::string& deviceNamePattern,
    std::function<void(const std::string& id, const std::string& name)> successCallback,
    std::function<void(const std::string& error)> errorCallback) {
  ExpectCallbacks(successCallback, errorCallback);
  // Replaces just the two search callbacks, so a search leaves those of a running connection in
  // place.
  _callbackForwarder->AccessCallbacks([&](CallbackForwarder::Callbacks& callbacks) {
    callbacks.DeviceFound = std::move(successCallback);
    callbacks.DeviceSearchFailed = std::move(errorCallback);
  });
  RequirePlugin().GetGnssDevicesAsync(deviceNamePattern);
}

void NativeProxy::StartListenDeviceAsync(
    const std::string& deviceId,
    std::function<void(const std::string& name, const std::string& address)> successCallback,
    std::function<void(const std::string& error)> errorCallback,
    std::function<void(const PositionSolution& solution, const std::string& raw)> dataReceivedCallback) {
  ExpectCallbacks(successCallback, errorCallback, dataReceivedCallback);
  _callbackForwarder->AccessCallbacks([&](CallbackForwarder::Callbacks& callbacks) {
    callbacks.Connected = std::move(successCallback);
    callbacks.ConnectionFailed = std::move(errorCallback);
    callbacks.DataReceived = std::move(dataReceivedCallback);
  });
  RequirePlugin().StartListenDeviceAsync(deviceId);
}

void NativeProxy::StopListenDevice() {
  // Clears the search callbacks too. Responses that arrive while the plug-in is stopping find no
  // callback and are ignored. Without a plug-in, this method does not throw, unlike the requests.
  _callbackForwarder->AccessCallbacks([](CallbackForwarder::Callbacks& callbacks) { callbacks = {}; });
  if (_plugin) _plugin->StopListenDevice();
}

}  // namespace plom

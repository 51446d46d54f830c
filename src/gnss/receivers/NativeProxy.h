// Connects to the direct plug-in. Its responses arrive as callbacks on the plug-in's threads.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "PositionSolution.h"
#include "Receivers.h"

namespace plom {

// The functions throw an exception if the plug-in does.
class INativeProxy {
 public:
  virtual ~INativeProxy() = default;
  virtual PositionSolution TestMapping() = 0;
  virtual void GetGnssDevicesAsync(const std::string& deviceNamePattern,
                                   std::function<void(const std::string& id, const std::string& name)> successCallback,
                                   std::function<void(const std::string& error)> errorCallback) = 0;
  virtual void StartListenDeviceAsync(
      const std::string& deviceId,
      std::function<void(const std::string& name, const std::string& address)> successCallback,
      std::function<void(const std::string& error)> errorCallback,
      std::function<void(const PositionSolution& solution, const std::string& rawSolution)> dataReceivedCallback) = 0;
  virtual void StopListenDevice() = 0;  // removes all callbacks first
  virtual void DeepLinkReceived(const std::string& deepLink) = 0;
};

// The application has only one NativeProxy, because the plug-in serves the whole process. A request replaces the
// callbacks of the last request of the same kind.
class NativeProxy : public INativeProxy {
 public:
  // Starts the plug-in, and logs a failure. Without a running plug-in, the requests throw.
  explicit NativeProxy(std::shared_ptr<IGnssDirectBridge> plugin);

  PositionSolution TestMapping() override;
  void GetGnssDevicesAsync(const std::string& deviceNamePattern,
                           std::function<void(const std::string& id, const std::string& name)> successCallback,
                           std::function<void(const std::string& error)> errorCallback) override;
  void StartListenDeviceAsync(const std::string& deviceId,
                              std::function<void(const std::string& name, const std::string& address)> successCallback,
                              std::function<void(const std::string& error)> errorCallback,
                              std::function<void(const PositionSolution& solution, const std::string& rawSolution)>
                                  dataReceivedCallback) override;
  void StopListenDevice() override;
  void DeepLinkReceived(const std::string&) override {}

 private:
  class CallbackForwarder;
  IGnssDirectBridge& RequirePlugin() const;

  std::shared_ptr<IGnssDirectBridge> _plugin;
  const std::shared_ptr<CallbackForwarder> _callbackForwarder;  // shared with the plug-in
};

}  // namespace plom

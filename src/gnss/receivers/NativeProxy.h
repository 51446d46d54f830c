// The way to the direct plug-in, with its answers as callbacks on the plug-in's threads.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "PositionSolution.h"
#include "Receivers.h"

namespace plom {

class INativeProxy {
 public:
  virtual ~INativeProxy() = default;
  virtual PositionSolution TestMapping() = 0;
  // Each throws when the plug-in does.
  virtual void GetGnssDevicesAsync(const std::string& deviceNamePattern,
                                   std::function<void(const std::string& id, const std::string& name)> successCallback,
                                   std::function<void(const std::string& error)> errorCallback) = 0;
  virtual void StartListenDeviceAsync(
      const std::string& deviceId,
      std::function<void(const std::string& name, const std::string& address)> successCallback,
      std::function<void(const std::string& error)> errorCallback,
      std::function<void(const PositionSolution& solution, const std::string& raw)> dataReceivedCallback) = 0;
  virtual void StopListenDevice() = 0;  // silences all callbacks first
  virtual void DeepLinkReceived(const std::string& deepLink) = 0;
};

// There is one, since the plug-in serves the whole process. Its callbacks belong to whoever asked last.
class NativeProxy : public INativeProxy {
 public:
  // Starts the plug-in. One that is missing or fails is logged, and every call then throws.
  explicit NativeProxy(std::shared_ptr<IGnssDirectBridge> bridge);

  PositionSolution TestMapping() override;
  void GetGnssDevicesAsync(const std::string& deviceNamePattern,
                           std::function<void(const std::string& id, const std::string& name)> successCallback,
                           std::function<void(const std::string& error)> errorCallback) override;
  void StartListenDeviceAsync(
      const std::string& deviceId,
      std::function<void(const std::string& name, const std::string& address)> successCallback,
      std::function<void(const std::string& error)> errorCallback,
      std::function<void(const PositionSolution& solution, const std::string& raw)> dataReceivedCallback) override;
  void StopListenDevice() override;
  void DeepLinkReceived(const std::string&) override {}

 private:
  class Answers;
  IGnssDirectBridge& Bridge() const;

  std::shared_ptr<IGnssDirectBridge> _bridge;
  const std::shared_ptr<Answers> _answers;  // the plug-in keeps it too
};

}  // namespace plom

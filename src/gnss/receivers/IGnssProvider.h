// Interface of all sources of fixes. Use it only on the main thread, on which it also calls the callbacks.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "ApplicationOptions.h"
#include "Component.h"
#include "ErrorReason.h"
#include "GnssData.h"
#include "Text.h"

namespace plom {

struct GnssDeviceInfo {
  std::string Id;    // identifies the device in StartListenDeviceAsync()
  std::string Name;  // shown to the user
};

// True for the phone's own receiver. Its name contains "internal".
inline bool IsInternal(const GnssDeviceInfo& device) {
  return ToLowerInvariant(device.Name).find("internal") != std::string::npos;
}

using GnssDevicesCallback = std::function<void(const std::vector<GnssDeviceInfo>& devices)>;
using GnssConnectedCallback = std::function<void(const std::string& deviceName, const std::string& address)>;
using GnssErrorCallback = std::function<void(const ErrorReason& reason)>;
using GnssDataCallback = std::function<void(const GnssData& data)>;

// GetGnssDevicesAsync() and StartListenDeviceAsync() report their result by successCallback or errorCallback, before
// they return or later. They throw only std::invalid_argument, if a callback is missing. Call StopListenDevice() before
// you destroy a provider.
class IGnssProvider {
 public:
  virtual ~IGnssProvider() = default;

  // An empty pattern matches all names. successCallback may get an empty list.
  virtual void GetGnssDevicesAsync(const std::string& deviceNamePattern, GnssDevicesCallback successCallback,
                                   GnssErrorCallback errorCallback) = 0;
  // After the success, dataReceivedCallback gets each fix, valid or not, until StopListenDevice(). If the connection is
  // lost later, errorCallback is called.
  virtual void StartListenDeviceAsync(const std::string& deviceId, GnssConnectedCallback successCallback,
                                      GnssErrorCallback errorCallback, GnssDataCallback dataReceivedCallback) = 0;
  virtual void StopListenDevice() = 0;  // never throws; may be called twice
};

class IGnssProviderFactory {
 public:
  virtual ~IGnssProviderFactory() = default;

  // Creates a provider, whose routines run on the host. If there is none for the mode, returns null or throws.
  virtual std::unique_ptr<IGnssProvider> CreateGnssProvider(GnssMode gnssMode,
                                                            ExternalGnssProviderDetails providerDetails,
                                                            Component* host) = 0;
  // True if the factory has a provider for the mode. Creates none: a new provider might end an existing connection.
  virtual bool HasProvider(GnssMode gnssMode, ExternalGnssProviderDetails providerDetails) const = 0;
};

class IGnssDeviceSelectionStrategy {
 public:
  virtual ~IGnssDeviceSelectionStrategy() = default;
  // Throws an exception if no device is suitable.
  virtual GnssDeviceInfo SelectGnssDevice(const std::vector<GnssDeviceInfo>& devices) const = 0;
};

}  // namespace plom

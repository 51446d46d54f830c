// A source of fixes, whoever makes it. Main thread only, callbacks included.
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
  std::string Id;    // what StartListenDeviceAsync takes
  std::string Name;  // for the user
};

// The phone's own receiver, told by its name.
inline bool IsInternal(const GnssDeviceInfo& device) {
  return ToLowerInvariant(device.Name).find("internal") != std::string::npos;
}

using GnssDevicesCallback = std::function<void(const std::vector<GnssDeviceInfo>& devices)>;
using GnssConnectedCallback = std::function<void(const std::string& deviceName, const std::string& address)>;
using GnssErrorCallback = std::function<void(const ErrorReason& reason)>;
using GnssDataCallback = std::function<void(const GnssData& data)>;

// Both asynchronous operations end in exactly one of success and error, before they return or later. They throw nothing
// but std::invalid_argument, for a missing callback. Destroying a provider releases its source; stop it before.
class IGnssProvider {
 public:
  virtual ~IGnssProvider() = default;

  // An empty pattern matches every name. No device at all is a success.
  virtual void GetGnssDevicesAsync(const std::string& deviceNamePattern, GnssDevicesCallback successCallback,
                                   GnssErrorCallback errorCallback) = 0;
  // Then every fix, usable or not, until StopListenDevice; after that nothing more. A link that is lost later on is an
  // error too.
  virtual void StartListenDeviceAsync(const std::string& deviceId, GnssConnectedCallback successCallback,
                                      GnssErrorCallback errorCallback, GnssDataCallback dataReceivedCallback) = 0;
  virtual void StopListenDevice() = 0;  // never throws; twice is harmless
};

class IGnssProviderFactory {
 public:
  virtual ~IGnssProviderFactory() = default;

  // A new provider, or none when this factory has none for the mode. Its routines run on the host.
  virtual std::unique_ptr<IGnssProvider> CreateGnssProvider(GnssMode gnssMode,
                                                            ExternalGnssProviderDetails providerDetails,
                                                            Component* host) = 0;
  // The same question without making one, which could cut a live link.
  virtual bool HasProvider(GnssMode gnssMode, ExternalGnssProviderDetails providerDetails) const = 0;
};

class IGnssDeviceSelectionStrategy {
 public:
  virtual ~IGnssDeviceSelectionStrategy() = default;
  virtual GnssDeviceInfo SelectGnssDevice(const std::vector<GnssDeviceInfo>& devices) const = 0;  // may throw
};

}  // namespace plom

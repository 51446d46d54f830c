// An older interface for attached receivers. Its library returns all devices at once, but cannot read their fixes.
#pragma once

#include "IGnssProvider.h"

namespace plom {

struct ExternalAccessoryGnssInterface {
  struct NativeDevice {
    const char* Id;
    const char* Name;
  };
  using OnDevices = std::function<void(const NativeDevice* devices, int count)>;
  using OnError = std::function<void(const char* error)>;

  // Lists the devices by the native library. Set only on phones with this library. Calls one of the callbacks once.
  inline static std::function<void(const std::string& deviceNamePattern, OnDevices, OnError)> NativeListing;

  static void GetGnssDevicesAsync(const std::string& deviceNamePattern, GnssDevicesCallback successCallback,
                                  GnssErrorCallback errorCallback);
};

}  // namespace plom

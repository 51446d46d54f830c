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

  // A function of the phone's native library. It calls one of the callbacks once. Null on phones without this library.
  inline static std::function<void(const std::string& deviceNamePattern, OnDevices, OnError)> ListNativeDevices;

  static void GetGnssDevicesAsync(const std::string& deviceNamePattern, GnssDevicesCallback successCallback,
                                  GnssErrorCallback errorCallback);
};

}  // namespace plom

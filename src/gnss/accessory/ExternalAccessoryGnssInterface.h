// An older way to the attached receivers, whose library tells all of them at once. It only lists them.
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

  // The library's own call, set by a phone that has it. It answers once.
  inline static std::function<void(const std::string& deviceNamePattern, OnDevices, OnError)> NativeListing;

  static void GetGnssDevicesAsync(const std::string& deviceNamePattern, GnssDevicesCallback successCallback,
                                  GnssErrorCallback errorCallback);
};

}  // namespace plom

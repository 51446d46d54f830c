#include "ExternalAccessoryGnssInterface.h"

#include "ExpectCallbacks.h"
#include "LogManager.h"

namespace plom {

void ExternalAccessoryGnssInterface::GetGnssDevicesAsync(const std::string& deviceNamePattern,
                                                         GnssDevicesCallback successCallback,
                                                         GnssErrorCallback errorCallback) {
  ExpectCallbacks(successCallback, errorCallback);
  const LogPtr log = LogManager::GetLogger<ExternalAccessoryGnssInterface>();
  const auto onDevices = [log, successCallback](const NativeDevice* nativeDevices, int count) {
    std::vector<GnssDeviceInfo> devices;
    for (int i = 0; i < count; ++i) {
      devices.push_back({nativeDevices[i].Id, nativeDevices[i].Name});
      log->LogInfoFormat("Device found. Id {0}, name {1}", devices.back().Id, devices.back().Name);
    }
    successCallback(devices);
  };
  const auto onError = [log, errorCallback](const char* error) {
    log->LogInfoFormat("Getting devices error callback message - {0}", error);
    errorCallback(ErrorReason(error));
  };
  if (!ListNativeDevices) return onError("This phone has no library for attached receivers.");
  ListNativeDevices(deviceNamePattern, onDevices, onError);
}

}  // namespace plom

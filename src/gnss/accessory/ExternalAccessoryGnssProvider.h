// Fixes from a receiver that is attached to the phone.
#pragma once

#include "Accessory.h"
#include "DeviceSearch.h"

namespace plom {

class ExternalAccessoryGnssProvider : public IGnssProvider {
 public:
  explicit ExternalAccessoryGnssProvider(std::shared_ptr<IExternalAccessory> accessory);
  ~ExternalAccessoryGnssProvider() override { StopListenDevice(); }

  void GetGnssDevicesAsync(const std::string& deviceNamePattern, GnssDevicesCallback successCallback,
                           GnssErrorCallback errorCallback) override;
  void StartListenDeviceAsync(const std::string& deviceId, GnssConnectedCallback successCallback,
                              GnssErrorCallback errorCallback, GnssDataCallback dataReceivedCallback) override;
  void StopListenDevice() override;

 private:
  GnssData ConvertToFix(const nmeaINFO& info) const;  // returns an invalid fix if the record is invalid

  const LogPtr _log;
  const std::shared_ptr<IExternalAccessory> _accessory;
  DeviceSearch _deviceSearch;
  CallbackGate _callbackGate;
};

// Returns the names and values of the record as text, without the data of single satellites.
std::string ToString(const nmeaINFO& info, std::string_view separator);

}  // namespace plom

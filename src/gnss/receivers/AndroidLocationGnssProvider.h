// Fixes that a receiver's companion application feeds into the phone's own location manager.
#pragma once

#include "ExtrasProviders.h"
#include "IGeoidUndulationDetector.h"
#include "LocationSensors.h"
#include "PollingGnssProvider.h"

namespace plom {

// The last known location counts for ten seconds, and is as old as it is, however often it is read: the companion may
// have stopped while its user walks on. A receiver that tells its model is an external device under that name.
class AndroidLocationGnssProvider : public PollingGnssProvider {
 public:
  AndroidLocationGnssProvider(std::shared_ptr<ILocationManager> locationManager,
                              std::shared_ptr<IGeoidUndulationDetector> detector, Component* host);

  void GetGnssDevicesAsync(const std::string& deviceNamePattern, GnssDevicesCallback successCallback,
                           GnssErrorCallback errorCallback) override;
  void StartListenDeviceAsync(const std::string& deviceId, GnssConnectedCallback successCallback,
                              GnssErrorCallback errorCallback, GnssDataCallback dataReceivedCallback) override;
  void StopListenDevice() override { StopPolling(); }

  RoutineOf<GnssData> GetGnssData() override;

 private:
  std::string DeviceName() const;
  std::unique_ptr<IExtrasProvider> ReadExtrasOf(const PlatformLocation& location) const;  // none when it has none

  const std::shared_ptr<ILocationManager> _locationManager;
  const std::shared_ptr<IGeoidUndulationDetector> _detector;
};

}  // namespace plom

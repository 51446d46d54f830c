// Fixes that a receiver's companion application writes to the phone's location manager.
#pragma once

#include "ExtrasProviders.h"
#include "IGeoidUndulationDetector.h"
#include "LocationSensors.h"
#include "PollingGnssProvider.h"

namespace plom {

// Converts the last known location to a fix of the same age. Ignores locations that are ten seconds old or older,
// because the companion application may have stopped while the user walks on. If the extras contain a receiver model,
// the model becomes the device's name, and the device counts as external.
class AndroidLocationGnssProvider : public PollingGnssProvider {
 public:
  AndroidLocationGnssProvider(std::shared_ptr<ILocationManager> locationManager,
                              std::shared_ptr<IGeoidUndulationDetector> undulationDetector, Component* host);

  void GetGnssDevicesAsync(const std::string& deviceNamePattern, GnssDevicesCallback successCallback,
                           GnssErrorCallback errorCallback) override;
  void StartListenDeviceAsync(const std::string& deviceId, GnssConnectedCallback successCallback,
                              GnssErrorCallback errorCallback, GnssDataCallback dataReceivedCallback) override;
  void StopListenDevice() override { StopPolling(); }

  RoutineOf<GnssData> GetGnssData() override;

 private:
  std::string DeviceName() const;
  // Returns a reader for the extras, which contain the receiver's accuracy. Null if the location has no extras.
  std::unique_ptr<IExtrasProvider> ReadExtrasOf(const PlatformLocation& location) const;

  const std::shared_ptr<ILocationManager> _locationManager;
  const std::shared_ptr<IGeoidUndulationDetector> _detector;
};

}  // namespace plom

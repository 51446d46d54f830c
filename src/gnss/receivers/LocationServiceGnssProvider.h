// Fixes from the phone's own location service.
#pragma once

#include "IGeoidUndulationDetector.h"
#include "IGnssDeviceAccuracyDetector.h"
#include "LocationSensors.h"
#include "PollingGnssProvider.h"

namespace plom {

class LocationServiceGnssProvider : public PollingGnssProvider {
 public:
  LocationServiceGnssProvider(std::shared_ptr<ILocationService> service, float updateDistanceInMeters,
                              std::shared_ptr<IGeoidUndulationDetector> undulationDetector, Component* host);
  ~LocationServiceGnssProvider() override;

  void GetGnssDevicesAsync(const std::string& deviceNamePattern, GnssDevicesCallback successCallback,
                           GnssErrorCallback errorCallback) override;
  void StartListenDeviceAsync(const std::string& deviceId, GnssConnectedCallback successCallback,
                              GnssErrorCallback errorCallback, GnssDataCallback dataReceivedCallback) override;
  void StopListenDevice() override;

  RoutineOf<GnssData> GetGnssData() override;  // yields an invalid fix unless the service is running

 private:
  std::string ServiceStatusName() const { return ToText(_locationService->Status()); }

  const std::shared_ptr<ILocationService> _locationService;
  const float _updateDistanceInMeters;
  const std::shared_ptr<IGeoidUndulationDetector> _detector;
};

// Fixes from the phone's location service, with accuracies that are not trusted.
class IosMockGnssProvider : public LocationServiceGnssProvider {
 public:
  using LocationServiceGnssProvider::LocationServiceGnssProvider;
  RoutineOf<GnssData> GetGnssData() override;
};

// Returns the accuracy of the service's last reading, for any name. Empty unless the service is running.
class LocationServiceAccuracyDetector : public IGnssDeviceAccuracyDetector {
 public:
  explicit LocationServiceAccuracyDetector(std::shared_ptr<ILocationService> service)
      : _locationService(std::move(service)) {}
  std::optional<double> GetAccuracy(const std::string& name) override;

 private:
  const std::shared_ptr<ILocationService> _locationService;
};

}  // namespace plom

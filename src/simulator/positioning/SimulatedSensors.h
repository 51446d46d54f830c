// The phone's location service and compass, and a location manager whose positions come from a companion application.
#pragma once

#include "LocationSensors.h"
#include "SensorModel.h"
#include "System.h"

namespace plom {

// The phone's location service. Fails without the permission ACCESS_FINE_LOCATION.
class SimulatedLocationService : public ILocationService {
 public:
  SimulatedLocationService(SensorModel model, std::shared_ptr<IPermissions> permissions)
      : _sensorModel(std::move(model)), _permissions(std::move(permissions)) {}

  // Calculated from the current time, so it changes from Initializing to Running without an update
  // call.
  LocationServiceStatus Status() const override;
  // Both parameters are ignored: accuracy and rate come from the sensor model.
  void Start(float desiredAccuracyMetres, float updateDistanceMetres) override;
  // Forgets the time of the first fix, so the next Start() has to wait for one again.
  void Stop() override { _firstFixAt.reset(); }
  LocationReading LastReading() const override;

 private:
  // Is const because the service only looks at the newest measurement and does not take any out of
  // the model.
  const SensorModel _sensorModel;
  const std::shared_ptr<IPermissions> _permissions;
  std::optional<double> _firstFixAt;  // monotonic seconds. Empty while the service is stopped
};

// Adds a constant error and a noise that varies with the walk's time to the true heading. Reports
// 0 unless it is enabled and the location service is running.
class SimulatedCompass : public ICompass {
 public:
  SimulatedCompass(std::shared_ptr<const SimulatedWalk> walk, std::shared_ptr<const ILocationService> service,
                   double noiseDegrees, double errorDegrees)
      : _walk(std::move(walk)),
        _locationService(std::move(service)),
        _noiseDegrees(noiseDegrees),
        _errorDegrees(errorDegrees) {}

  bool IsEnabled() const override { return _isEnabled; }
  void SetEnabled(bool isEnabled) override { _isEnabled = isEnabled; }
  float TrueHeading() const override;

 private:
  const std::shared_ptr<const SimulatedWalk> _walk;
  const std::shared_ptr<const ILocationService> _locationService;
  const double _noiseDegrees;
  const double _errorDegrees;
  // The application must enable the compass before it gets a heading.
  bool _isEnabled = false;
};

// Serves the newest position under the provider name "gps", without a start or a check of
// permissions. Details of the receiver are passed as text in the extras.
class SimulatedLocationManager : public ILocationManager {
 public:
  SimulatedLocationManager(SensorModel model, std::string receiverModel)
      : _sensorModel(std::move(model)), _receiverModelName(std::move(receiverModel)) {}
  std::optional<PlatformLocation> GetLastKnownLocation(std::string_view provider) const override;

 private:
  const SensorModel _sensorModel;
  // Reported as "receiverModel" in the extras of each location.
  const std::string _receiverModelName;
};

}  // namespace plom

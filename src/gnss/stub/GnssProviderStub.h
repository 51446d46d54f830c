// Sends invented fixes, so that the scene can be shown without a receiver, and far from the site.
#pragma once

#include "ApplicationOptionsManager.h"
#include "IGeoidUndulationDetector.h"
#include "IGnssProvider.h"
#include "ILandscapeApiFacade.h"
#include "INtpProvider.h"
#include "LogManager.h"
#include "PlomOrthometricElevationDetector.h"

namespace plom {

class GnssProviderStub : public Component, public IGnssProvider {
 public:
  enum class Mode {
    CopmanyDefault,  // the default location of the active company
    Explicit,        // the latitude and longitude below
    Near,            // the camera's position
    Invalid
  };

  Mode FixMode = Mode::CopmanyDefault;
  double Latitude = 0, Longitude = 0;             // degrees
  std::optional<double> OrthometricAltitude = 0;  // metres above mean sea level
  std::optional<double> GeoidHeight = 0;          // metres
  bool LogsFixes = false;
  bool AddsRandomErrors = false;
  float MaxLatitudeErrorMetres = 0, MaxLongitudeErrorMetres = 0, MaxAltitudeErrorMetres = 0;
  int GnssHertz = 1;  // fixes per second; 0 counts as 1
  bool IsTrusted = false;
  std::optional<std::vector<GnssDeviceInfo>> StubGnssDevices;
  std::string StubConnectedGnssDevice;

  void Init(std::shared_ptr<ApplicationOptionsManager> applicationOptionsManager, INtpProvider* ntpProvider);

  void GetGnssDevicesAsync(const std::string& deviceNamePattern, GnssDevicesCallback successCallback,
                           GnssErrorCallback errorCallback) override;
  void StartListenDeviceAsync(const std::string& deviceId, GnssConnectedCallback successCallback,
                              GnssErrorCallback errorCallback, GnssDataCallback dataReceivedCallback) override;
  void StopListenDevice() override;

 private:
  struct Place {
    double Latitude, Longitude;
    std::optional<double> OrthometricHeight, GeoidHeight;  // metres
  };
  static Routine SendFixes(GnssProviderStub* stub, GnssDataCallback dataReceivedCallback);
  static RoutineOf<Place> FindPlace(GnssProviderStub* stub);
  GnssData CreateFix(const Place& place) const;
  void CreateHeightDetectors();

  const LogPtr _log = LogManager::GetLogger<GnssProviderStub>();
  std::shared_ptr<ApplicationOptionsManager> _applicationOptionsManager;
  Ref<INtpProvider> _ntpProvider;
  std::shared_ptr<IGeoidUndulationDetector> _geoidHeightDetector;
  std::unique_ptr<PlomOrthometricElevationDetector> _groundHeightDetector;
  RoutineHandle _sending;
};

}  // namespace plom

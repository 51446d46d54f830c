// A source of positions that needs no receiver: it makes them up, so that the scene can be shown away from the site.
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
    CopmanyDefault,  // where the active company works
    Explicit,        // at the place below
    Near,            // where the camera is
    Invalid
  };

  Mode FixMode = Mode::CopmanyDefault;
  double Latitude = 0, Longitude = 0;             // degrees
  std::optional<double> OrthometricAltitude = 0;  // metres above mean sea level
  std::optional<double> GeoidHeight = 0;          // metres
  bool LogsData = false;
  bool UsesAccuracyError = false;
  float AccuracyErrorLatInMeters = 0, AccuracyErrorLongInMeters = 0, AccuracyErrorAltInMeters = 0;  // at most
  int GnssHertz = 1;  // 0 is one a second, too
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
  GnssData MakeFix(const Place& place) const;
  void PrepareDetectors();

  const LogPtr _log = LogManager::GetLogger<GnssProviderStub>();
  std::shared_ptr<ApplicationOptionsManager> _applicationOptionsManager;
  Ref<INtpProvider> _ntpProvider;
  std::shared_ptr<IGeoidUndulationDetector> _geoid;
  std::unique_ptr<PlomOrthometricElevationDetector> _ground;
  RoutineHandle _sending;
};

}  // namespace plom

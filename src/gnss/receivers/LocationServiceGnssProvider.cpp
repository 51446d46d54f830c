/*
 * Turns readings of the phone's location service into fixes. StartListenDeviceAsync() restarts the
 * service, reports the success and then starts the polling, for which GetGnssData() makes a fix
 * from the service's last reading. The device id and the name pattern are ignored, because there
 * is one fixed device. IosMockGnssProvider reuses all of this and changes one flag of the finished
 * fix.
 */
#include "LocationServiceGnssProvider.h"

#include "Constants.h"
#include "ExpectCallbacks.h"
#include "LogManager.h"
#include "RoutineResult.h"
#include "ThrowIfEmpty.h"

namespace plom {

LocationServiceGnssProvider::LocationServiceGnssProvider(std::shared_ptr<ILocationService> service,
                                                         float updateDistanceInMeters,
                                                         std::shared_ptr<IGeoidUndulationDetector> undulationDetector,
                                                         Component* host)
    : PollingGnssProvider(host, LogManager::GetLogger<LocationServiceGnssProvider>()),
      _locationService(std::move(service)),
      _updateDistanceInMeters(updateDistanceInMeters),
      _detector(std::move(undulationDetector)) {
  ThrowIfEmpty(_detector, "detector");
  ThrowIfEmpty(_locationService, "service");
}

LocationServiceGnssProvider::~LocationServiceGnssProvider() {
  // The stop belongs here, while _locationService is still alive: this class's members are
  // destroyed before the base class's destructor runs.
  StopListenDevice();
  _log->LogTraceFormat("Dispose {0}", ServiceStatusName());
}

void LocationServiceGnssProvider::GetGnssDevicesAsync(const std::string&, GnssDevicesCallback successCallback,
                                                      GnssErrorCallback errorCallback) {
  ExpectCallbacks(successCallback, errorCallback);
  successCallback({{std::string(Constants::INTERNAL_DEVICE_ID), std::string(Constants::INTERNAL_DEVICE_NAME)}});
}

void LocationServiceGnssProvider::StartListenDeviceAsync(const std::string&, GnssConnectedCallback successCallback,
                                                         GnssErrorCallback errorCallback,
                                                         GnssDataCallback dataReceivedCallback) {
  constexpr float DESIRED_ACCURACY = 10;  // metres
  ExpectCallbacks(successCallback, errorCallback, dataReceivedCallback);
  _log->LogTraceFormat("StartListenDeviceAsync {0}", ServiceStatusName());
  // Any state other than Stopped, not just Running, leads to a restart with the settings below.
  if (_locationService->Status() != LocationServiceStatus::Stopped) _locationService->Stop();
  _locationService->Start(DESIRED_ACCURACY, _updateDistanceInMeters);
  // The success does not wait for the service to run: until its status is Running, the fixes have
  // IsValid false. The name comes first here, then the id.
  successCallback(std::string(Constants::INTERNAL_DEVICE_NAME), std::string(Constants::INTERNAL_DEVICE_ID));
  StartPolling(std::move(dataReceivedCallback));
}

void LocationServiceGnssProvider::StopListenDevice() {
  if (_locationService->Status() != LocationServiceStatus::Stopped) _locationService->Stop();
  StopPolling();
  _log->LogTraceFormat("StopListenDevice {0}", ServiceStatusName());
}

RoutineOf<GnssData> LocationServiceGnssProvider::GetGnssData() {
  _log->LogTraceFormat("GetGnssData {0}", ServiceStatusName());
  GnssMetaInfo meta;
  meta.IsValid = _locationService->Status() == LocationServiceStatus::Running;
  // Status and reading are taken before the routine waits for the geoid's height, so a change of
  // the service during the wait does not mix into this fix.
  const LocationReading reading = _locationService->LastReading();
  RoutineOf<double> undulationRoutine = _detector->DetectUndulation({reading.Latitude, reading.Longitude});
  while (ResumeRoutine(undulationRoutine)) co_yield undulationRoutine.LastValue();

  meta.Gga.Latitude = reading.Latitude;
  meta.Gga.Longitude = reading.Longitude;
  meta.Gga.HeightOfGeoid = ResultOf(undulationRoutine);
  // A reading of 150 m with the geoid at 40 m gives 110 m here, while the fix itself keeps 150 m.
  // An unknown geoid height is 0, which makes both equal.
  meta.Gga.Altitude = reading.Altitude - meta.Gga.HeightOfGeoid;
  meta.HorizontalAccuracy = reading.HorizontalAccuracy;
  meta.VerticalAccuracy = reading.VerticalAccuracy;
  meta.ProviderName = "LocationServiceGnssProvider";
  co_yield GnssData(reading.Latitude, reading.Longitude, reading.Altitude, std::move(meta));
}

RoutineOf<GnssData> IosMockGnssProvider::GetGnssData() {
  RoutineOf<GnssData> fixRoutine = LocationServiceGnssProvider::GetGnssData();
  while (ResumeRoutine(fixRoutine)) co_yield fixRoutine.LastValue();
  auto fix = ResultOf(fixRoutine);
  // HorizontalAccuracy keeps the service's value, say 5 m, but HorizontalAccuracyOrStub() now
  // returns 0.03 m.
  fix.MetaInfo.IsTrusted = false;
  co_yield fix;
}

std::optional<double> LocationServiceAccuracyDetector::GetAccuracy(const std::string&) {
  if (_locationService->Status() != LocationServiceStatus::Running) return {};
  return _locationService->LastReading().HorizontalAccuracy;
}

}  // namespace plom

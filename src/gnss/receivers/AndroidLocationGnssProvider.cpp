/*
 * Turns the last location in the phone's location manager into a fix each time it is polled. The
 * location gives position, altitude and horizontal accuracy, and its extras give the receiver's
 * details, such as DOP values and satellites. If the extras lack the geoid's undulation, a
 * detector supplies it, which may take several steps. A location that is missing, too old or
 * without extras becomes an invalid fix, so polling goes on.
 */
#include "AndroidLocationGnssProvider.h"

#include <cmath>

#include "Constants.h"
#include "ExpectCallbacks.h"
#include "LogManager.h"
#include "RoutineResult.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

constexpr std::string_view GPS_PROVIDER = "gps";

}  // namespace

AndroidLocationGnssProvider::AndroidLocationGnssProvider(std::shared_ptr<ILocationManager> locationManager,
                                                         std::shared_ptr<IGeoidUndulationDetector> undulationDetector,
                                                         Component* host)
    : PollingGnssProvider(host, LogManager::GetLogger<AndroidLocationGnssProvider>()),
      _locationManager(std::move(locationManager)),
      _detector(std::move(undulationDetector)) {
  // Checks the members, because the parameters have been moved from and are empty by now.
  ThrowIfEmpty(_detector, "detector");
  if (!_locationManager) throw std::runtime_error("Location manager is null");
}

void AndroidLocationGnssProvider::GetGnssDevicesAsync(const std::string&, GnssDevicesCallback successCallback,
                                                      GnssErrorCallback errorCallback) {
  ExpectCallbacks(successCallback, errorCallback);
  // There is nothing to search for: the answer is one device, given before the method returns, and
  // the name pattern is ignored.
  successCallback({{std::string(Constants::INTERNAL_DEVICE_ID), DeviceName()}});
}

void AndroidLocationGnssProvider::StartListenDeviceAsync(const std::string&, GnssConnectedCallback successCallback,
                                                         GnssErrorCallback errorCallback,
                                                         GnssDataCallback dataReceivedCallback) {
  ExpectCallbacks(successCallback, errorCallback, dataReceivedCallback);
  // Reports the connection before polling starts, so the caller knows the device before the first
  // fix arrives.
  successCallback(DeviceName(), std::string(Constants::INTERNAL_DEVICE_ID));
  StartPolling(std::move(dataReceivedCallback));
}

// Asks the location manager anew on each call, so the name can change once a location with a
// receiver model appears. Without a location, extras or model, the name of the internal device is
// returned.
std::string AndroidLocationGnssProvider::DeviceName() const {
  std::string receiverModel;
  try {
    if (const auto location = _locationManager->GetLastKnownLocation(GPS_PROVIDER))
      if (const auto extras = ReadExtrasOf(*location)) receiverModel = extras->GetReceiverModel();
  } catch (const std::exception& error) {
    // Only logged, because a missing name must not prevent listening.
    _log->LogErrorFormat("The receiver's model could not be read: {0}", error.what());
  }
  return receiverModel.empty() ? std::string(Constants::INTERNAL_DEVICE_NAME) : receiverModel;
}

std::unique_ptr<IExtrasProvider> AndroidLocationGnssProvider::ReadExtrasOf(const PlatformLocation& location) const {
  if (location.Extras) return CreateExtrasProvider(*location.Extras, _log);
  _log->LogError("Failed to get keyList, exception the location has no extras.");
  return nullptr;
}

RoutineOf<GnssData> AndroidLocationGnssProvider::GetGnssData() {
  constexpr float MIN_KNOWN_ACCURACY = 0.01f;  // metres; platforms write 0 for an unknown accuracy
  constexpr double MAX_LOCATION_AGE_SECONDS = 10;
  const auto location = _locationManager->GetLastKnownLocation(GPS_PROVIDER);
  if (!location) {
    _log->LogWarning("Can't get getLastKnownLocation from location manager");
    co_yield GnssData::InvalidData(0, 0);
    co_return;
  }
  // An unknown age counts as 0, so such a location is accepted. 9.9 s is still accepted, 10 s is
  // not. Only a known age can get in here, so reading it below is valid.
  if (location->AgeSeconds.value_or(0) >= MAX_LOCATION_AGE_SECONDS) {
    _log->LogTraceFormat("The last known location is {0:F0} s old", *location->AgeSeconds);
    co_yield GnssData::InvalidData(0, 0);
    co_return;
  }
  const auto extras = ReadExtrasOf(*location);
  if (!extras) {
    _log->LogWarning("Extras can't be null");
    co_yield GnssData::InvalidData(0, 0);
    co_return;
  }
  std::optional<double> undulation = extras->GetUndulation();
  if (!undulation) {
    // The detector may need several steps. Its intermediate values are handed on to the caller,
    // and the result is read only when it has ended.
    RoutineOf<double> undulationRoutine = _detector->DetectUndulation({location->Latitude, location->Longitude});
    while (ResumeRoutine(undulationRoutine)) co_yield undulationRoutine.LastValue();
    undulation = ResultOf(undulationRoutine);
  }

  GnssMetaInfo meta;
  meta.IsValid = true;
  meta.HorizontalAccuracy = location->Accuracy;
  // An accuracy of 0 means unknown, not perfect, so the extras' value replaces it.
  meta.VerticalAccuracy = std::abs(location->VerticalAccuracyMeters) > MIN_KNOWN_ACCURACY
                              ? location->VerticalAccuracyMeters
                              : static_cast<float>(extras->GetVrms(location->Accuracy));
  meta.Hrms = extras->GetHrms();
  meta.Vrms = extras->GetVrms(0);
  meta.ThreeDrms = extras->Get3drms();
  meta.Gga.FixTime = extras->GetUtcTime();
  meta.Gga.Latitude = location->Latitude;
  meta.Gga.Longitude = location->Longitude;
  meta.Gga.Quality = extras->GetDiffStatus();
  meta.Gga.NumberOfSatellites = extras->GetNumberOfSatellitesInView();
  meta.Gga.Hdop = extras->GetHdop();
  // The location's altitude includes the undulation, the GGA altitude does not: 100 m with an
  // undulation of 46 m gives 54 m. The fix itself keeps the 100 m.
  meta.Gga.Altitude = location->Altitude - *undulation;
  meta.Gga.HeightOfGeoid = *undulation;
  meta.Gga.TimeSinceLastDgpsUpdate = extras->GetDiffAge();
  meta.Gga.DgpsStationId = extras->GetDiffId();
  meta.Gsa.Pdop = extras->GetPdop();
  meta.Gsa.Hdop = extras->GetHdop();
  meta.Gsa.Vdop = extras->GetVdop();
  meta.ProviderName = "AndroidLocationGnssProvider";
  meta.RawData = extras->GetRaw();
  GnssData fix(location->Latitude, location->Longitude, location->Altitude, std::move(meta));
  // A new fix is dated to the present. Moving it back by the location's age keeps an 8 s old
  // position from looking fresh.
  fix.CreationTimeUtc = AddSeconds(fix.CreationTimeUtc, -location->AgeSeconds.value_or(0));
  co_yield fix;
}

}  // namespace plom

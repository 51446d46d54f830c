#include "ExternalAccessoryGnssProvider.h"

#include <cmath>

#include "AccuracyByDop.h"
#include "ExpectCallbacks.h"
#include "LogManager.h"
#include "ThrowIfEmpty.h"
#include "TimeOfDay.h"

namespace plom {
namespace {

constexpr DeviceSearch::LogTexts SEARCH_TEXTS{"Wait for devices timer started", "Wait for devices timer stopped",
                                              "Device faind. Id {0}, name {1}"};

double ToDegrees(double degreesAndMinutes) {
  constexpr double DEGREES_SHIFT = 100, MINUTES = 60;
  const double degrees = std::trunc(degreesAndMinutes / DEGREES_SHIFT);
  return degrees + (degreesAndMinutes / DEGREES_SHIFT - degrees) * DEGREES_SHIFT / MINUTES;
}

Duration TimeOfDay(const nmeaTIME& utc) {
  using namespace std::chrono;
  const year_month_day date(year(utc.year), month(static_cast<unsigned>(utc.mon)), day(static_cast<unsigned>(utc.day)));
  const auto isWithin = [](int value, int end) { return value >= 0 && value < end; };
  if (!date.ok() || !isWithin(utc.hour, 24) || !isWithin(utc.min, 60) || !isWithin(utc.sec, 60) ||
      !isWithin(utc.hsec, 1000))
    throw std::invalid_argument("the date is none");
  return hours(utc.hour) + minutes(utc.min) + seconds(utc.sec) + milliseconds(utc.hsec);
}

}  // namespace

std::string ToString(const nmeaINFO& info, std::string_view separator) {
  std::string text;
  const auto add = [&](std::string_view name, const std::string& value) {
    if (!text.empty()) text += separator;
    text += std::string(name) + " :" + value;
  };
  VisitMembers<nmeaINFO>([&](std::string_view name, auto member) {
    const auto& value = info.*member;
    using Value = std::remove_cvref_t<decltype(value)>;
    if constexpr (std::is_same_v<Value, nmeaTIME>) {
      add(name, Format("utc - {0}:{1}:{2}:{3}:{4}:{5}:{6}", value.year, value.mon, value.day, value.hour, value.min,
                       value.sec, value.hsec));
    } else if constexpr (std::is_same_v<Value, nmeaSATINFO>) {
      add(std::string(name) + ".inuse", std::to_string(value.inuse));
      add(std::string(name) + ".inview", std::to_string(value.inview));
    } else if constexpr (std::is_same_v<Value, char>) {
      add(name, value ? std::string(1, value) : std::string());
    } else {
      add(name, Format("{0}", value));
    }
  });
  return text;
}

ExternalAccessoryGnssProvider::ExternalAccessoryGnssProvider(std::shared_ptr<IExternalAccessory> accessory)
    : _log(LogManager::GetLogger<ExternalAccessoryGnssProvider>()),
      _accessory(std::move(accessory)),
      _deviceSearch(_log, SEARCH_TEXTS) {
  ThrowIfEmpty(_accessory, "accessory");
}

void ExternalAccessoryGnssProvider::GetGnssDevicesAsync(const std::string& deviceNamePattern,
                                                        GnssDevicesCallback successCallback,
                                                        GnssErrorCallback errorCallback) {
  _deviceSearch.Begin(successCallback, errorCallback, [&](const auto& onDevice, const auto& onError) {
    _accessory->GetGnssDevicesAsync(deviceNamePattern, onDevice, onError);
  });
}

void ExternalAccessoryGnssProvider::StartListenDeviceAsync(const std::string& deviceId,
                                                           GnssConnectedCallback successCallback,
                                                           GnssErrorCallback errorCallback,
                                                           GnssDataCallback dataReceivedCallback) {
  ExpectCallbacks(successCallback, errorCallback, dataReceivedCallback);
  const auto onConnected = [this, successCallback](const std::string& name, const std::string& address) {
    _log->LogInfo("Connection success!");
    successCallback(name, address);
  };
  const auto fail = [this, errorCallback](const std::string& error) {
    _log->LogInfoFormat("Connection failed error: {0}", error);
    errorCallback(ErrorReason(error));
  };
  const auto receive = [this, dataReceivedCallback](const nmeaINFO& info) { dataReceivedCallback(ReadFix(info)); };
  _log->LogInfoFormat("Start listen device {0}", deviceId);
  _accessory->StartListenDeviceAsync(deviceId, _gate.PassToMainThread(onConnected), _gate.PassToMainThread(fail),
                                     _gate.PassToMainThread(receive));
}

void ExternalAccessoryGnssProvider::StopListenDevice() {
  _log->LogInfo("Stop listening");
  _deviceSearch.Stop();
  _gate.Close();
  _accessory->StopListenDevice();
}

GnssData ExternalAccessoryGnssProvider::ReadFix(const nmeaINFO& info) const {
  constexpr double KILOMETRES_PER_KNOT = 1.852;
  try {
    GnssMetaInfo meta;
    meta.Gga = {.FixTime = TimeOfDay(info.utc),
                .Latitude = ToDegrees(info.lat),
                .Longitude = ToDegrees(info.lon),
                .Quality = static_cast<GnssFixQuality>(info.sig),
                .NumberOfSatellites = info.num_all_sats_used,
                .Hdop = info.HDOP,
                .Altitude = info.elv,
                .HeightOfGeoid = info.geoidal_sep,
                .TimeSinceLastDgpsUpdate = SecondsToDuration(info.dgps_age),
                .DgpsStationId = info.dgps_sid};
    meta.Gsa = {.FixMode = static_cast<GnssFixMode>(info.fix), .Pdop = info.PDOP, .Hdop = info.HDOP, .Vdop = info.VDOP};
    meta.Gst = {.FixTime = meta.Gga.FixTime,
                .Rms = info.RMS,
                .SigmaLatitudeError = info.dev_lat,
                .SigmaLongitudeError = info.dev_lon,
                .SigmaHeightError = info.dev_elv};
    meta.Vtg = {info.direction, info.declination, info.speed / KILOMETRES_PER_KNOT, info.speed};
    meta.IsValid = meta.Gga.Quality != GnssFixQuality::Invalid;
    meta.IsEstimatedAccuracy = !(info.dev_xy > 0);  // 0 means no statistics yet, not a perfect accuracy
    meta.HorizontalAccuracy = info.dev_xy > 0 ? info.dev_xy : AccuracyByDop(info.HDOP);
    if (info.dev_elv > 0) meta.VerticalAccuracy = info.dev_elv;
    meta.Hrms = info.dev_xy;
    meta.Vrms = info.dev_elv;
    meta.ThreeDrms = info.dev_xyz;
    meta.ProviderName = "ExternalAccessoryGnssProvider";
    meta.RawData = ToString(info, ",");
    const double latitude = meta.Gga.Latitude, longitude = meta.Gga.Longitude;
    std::optional<double> altitude;
    if (meta.Gsa.FixMode != GnssFixMode::Fix2D) altitude = info.elv + info.geoidal_sep;
    return {latitude, longitude, altitude, std::move(meta)};
  } catch (const std::exception& error) {
    _log->LogTraceFormat(
        "Exception is thrown during get gnss data via external accessory gnss provider, exception details {0}.",
        error.what());
    return GnssData::InvalidData(0, 0);
  }
}

}  // namespace plom

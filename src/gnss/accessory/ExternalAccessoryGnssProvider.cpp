#include "ExternalAccessoryGnssProvider.h"

#include <cmath>

#include "AccuracyByDop.h"
#include "ExpectCallbacks.h"
#include "LogManager.h"
#include "ThrowIfEmpty.h"
#include "TimeOfDay.h"

namespace plom {
namespace {

constexpr DeviceSearch::LogTexts SEARCH_LOG_TEXTS{"Wait for devices timer started", "Wait for devices timer stopped",
                                                  "Device faind. Id {0}, name {1}"};

double NmeaToDegrees(double degreesAndMinutes) {
  constexpr double DEGREES_FACTOR = 100, MINUTES_PER_DEGREE = 60;
  const double degrees = std::trunc(degreesAndMinutes / DEGREES_FACTOR);
  return degrees + (degreesAndMinutes / DEGREES_FACTOR - degrees) * DEGREES_FACTOR / MINUTES_PER_DEGREE;
}

Duration UtcTimeOfDay(const nmeaTIME& utc) {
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
  const auto addValue = [&](std::string_view name, const std::string& value) {
    if (!text.empty()) text += separator;
    text += std::string(name) + " :" + value;
  };
  VisitMembers<nmeaINFO>([&](std::string_view name, auto member) {
    const auto& value = info.*member;
    using Value = std::remove_cvref_t<decltype(value)>;
    if constexpr (std::is_same_v<Value, nmeaTIME>) {
      addValue(name, Format("utc - {0}:{1}:{2}:{3}:{4}:{5}:{6}", value.year, value.mon, value.day, value.hour,
                            value.min, value.sec, value.hsec));
    } else if constexpr (std::is_same_v<Value, nmeaSATINFO>) {
      addValue(std::string(name) + ".inuse", std::to_string(value.inuse));
      addValue(std::string(name) + ".inview", std::to_string(value.inview));
    } else if constexpr (std::is_same_v<Value, char>) {
      addValue(name, value ? std::string(1, value) : std::string());
    } else {
      addValue(name, Format("{0}", value));
    }
  });
  return text;
}

ExternalAccessoryGnssProvider::ExternalAccessoryGnssProvider(std::shared_ptr<IExternalAccessory> accessory)
    : _log(LogManager::GetLogger<ExternalAccessoryGnssProvider>()),
      _accessory(std::move(accessory)),
      _deviceSearch(_log, SEARCH_LOG_TEXTS) {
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
  const auto reportError = [this, errorCallback](const std::string& error) {
    _log->LogInfoFormat("Connection failed error: {0}", error);
    errorCallback(ErrorReason(error));
  };
  const auto handleRecord = [this, dataReceivedCallback](const nmeaINFO& info) {
    dataReceivedCallback(ConvertToFix(info));
  };
  _log->LogInfoFormat("Start listen device {0}", deviceId);
  _accessory->StartListenDeviceAsync(deviceId, _callbackGate.WrapForMainThread(onConnected),
                                     _callbackGate.WrapForMainThread(reportError),
                                     _callbackGate.WrapForMainThread(handleRecord));
}

void ExternalAccessoryGnssProvider::StopListenDevice() {
  _log->LogInfo("Stop listening");
  _deviceSearch.Stop();
  _callbackGate.Close();
  _accessory->StopListenDevice();
}

GnssData ExternalAccessoryGnssProvider::ConvertToFix(const nmeaINFO& info) const {
  constexpr double KILOMETRES_PER_KNOT = 1.852;
  try {
    GnssMetaInfo meta;
    meta.Gga = {.FixTime = UtcTimeOfDay(info.utc),
                .Latitude = NmeaToDegrees(info.lat),
                .Longitude = NmeaToDegrees(info.lon),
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

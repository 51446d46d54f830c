#include "RfcommMobileGnssProvider.h"

#include <cmath>

#include "AccuracyByDop.h"
#include "ExpectCallbacks.h"
#include "LogManager.h"
#include "NmeaParser.h"
#include "Text.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

constexpr std::string_view NO_ADDRESS = "noAddress";
constexpr std::string_view NO_NAME = "noName";

// Receivers leave an unknown accuracy empty, or write 0. Neither means a perfect accuracy.
bool IsKnown(double accuracy) { return std::isfinite(accuracy) && accuracy > 0; }

template <class... Numbers>
void ZeroUnlessFinite(Numbers&... numbers) {
  ((numbers = std::isfinite(numbers) ? numbers : 0), ...);
}

}  // namespace

void GstBuffer::Set(Statistics statistics, std::optional<GnssFixQuality> quality) {
  if (quality)
    _newestStatisticsByQuality[*quality] = std::move(statistics);
  else
    _statisticsForNextFix = std::move(statistics);
}

void GstBuffer::OnFix(GnssFixQuality quality) {
  _lastQuality = quality;
  if (_statisticsForNextFix) _newestStatisticsByQuality[quality] = *std::exchange(_statisticsForNextFix, {});
}

bool GstBuffer::IsValid() const {
  constexpr double TIME_TO_LIVE_SECONDS = 10;
  const auto statistics = _newestStatisticsByQuality.find(_lastQuality);
  return statistics != _newestStatisticsByQuality.end() &&
         !statistics->second.ReceivedAt.IsOlderThan(TIME_TO_LIVE_SECONDS);
}

RfcommMobileGnssProvider::RfcommMobileGnssProvider(std::unique_ptr<IBluetoothLeProxy> bluetoothLeProxy,
                                                   double waitForDevicesSeconds)
    : _log(LogManager::GetLogger<RfcommMobileGnssProvider>()),
      _bluetoothLeProxy(std::move(bluetoothLeProxy)),
      _waitForDevicesSeconds(waitForDevicesSeconds) {
  ThrowIfEmpty(_bluetoothLeProxy, "bluetoothLeProxy");
}

// The plug-in does not report the end of the device list. So the result is what it reports before the timer ends.
void RfcommMobileGnssProvider::GetGnssDevicesAsync(const std::string&, GnssDevicesCallback successCallback,
                                                   GnssErrorCallback errorCallback) {
  ExpectCallbacks(successCallback, errorCallback);
  const auto fail = [this, errorCallback](const std::string& message) {
    _deviceSearchTimeout.Stop();
    errorCallback(ErrorReason(message));
  };
  const auto addDevice = [this, fail](const std::string& address, const std::string& name) {
    _log->LogInfoFormat("Device found. Id {0}, name {1}", address, name);
    _pairedDevices.push_back({address, name});
    if (address == NO_ADDRESS || name == NO_NAME) fail("No paired devices!");
  };
  const auto listDevices = [this, addDevice] {
    _log->LogInfo("Bluetooth framework initialized successfully");
    _bluetoothLeProxy->GetPairedDevices(_gate.Pass(addDevice));
  };
  const auto reportError = [this, fail](const std::string& error) {
    _log->LogWarningFormat("Bluetooth framework initialize failed error: {0}", error);
    fail(error);
  };

  _pairedDevices.clear();
  _log->LogInfo("Wait for devices timer started");
  _deviceSearchTimeout.Start(_waitForDevicesSeconds, [this, successCallback] {
    _log->LogInfo("Wait for devices timer stopped");
    successCallback(_pairedDevices);
  });
  _bluetoothLeProxy->Initialize(true, false, _gate.Pass(listDevices), _gate.Pass(reportError));
}

void RfcommMobileGnssProvider::StartListenDeviceAsync(const std::string& deviceId,
                                                      GnssConnectedCallback successCallback,
                                                      GnssErrorCallback errorCallback,
                                                      GnssDataCallback dataReceivedCallback) {
  constexpr double CONNECTION_TIMEOUT_SECONDS = 15;
  ExpectCallbacks(successCallback, errorCallback, dataReceivedCallback);
  const auto onConnected = [this, successCallback](const std::string& name, const std::string& address) {
    _log->LogTrace("CONNECTION SUCCESS!");
    _connectionTimeout.Stop();
    successCallback(name, address);
  };
  const auto fail = [this, errorCallback](const std::string& error) {
    _log->LogTraceFormat("Connection failed error: {0}", error);
    _connectionTimeout.Stop();
    errorCallback(ErrorReason(error));
  };
  const auto handle = [this, dataReceivedCallback](const std::string& message) {
    HandleMessage(message, dataReceivedCallback);
  };
  _connectionTimeout.Start(CONNECTION_TIMEOUT_SECONDS, [fail] { fail("Connection failed by timeout"); });
  _bluetoothLeProxy->ConnectToDevice(deviceId, _gate.Pass(handle), _gate.Pass(onConnected), _gate.Pass(fail));
}

void RfcommMobileGnssProvider::StopListenDevice() {
  _deviceSearchTimeout.Stop();
  _connectionTimeout.Stop();
  _gate.Close();
  try {
    _bluetoothLeProxy->DisconnectDevice();
    _bluetoothLeProxy->DeInitialize([log = _log] { log->LogInfo("Rfcomm mobile gnss provider deinitialized."); });
  } catch (...) {  // no exception may leave this function: the destructor calls it, too
    _log->LogException(std::current_exception());
  }
}

// A message usually contains one sentence. If a line end was lost, it contains two, and the second may be complete.
void RfcommMobileGnssProvider::HandleMessage(std::string_view message, const GnssDataCallback& dataReceivedCallback) {
  _log->LogTraceFormat("Message received: {0}", message);
  message = Trim(message);
  do {
    const auto next = message.find('$', 1);
    _log->LogTrace("Start Parsing!");
    const auto fix = HandleSentence(message.substr(0, next));
    _log->LogTrace("Parsed!");
    message.remove_prefix(std::min(next, message.size()));
    if (fix) dataReceivedCallback(*fix);
  } while (!message.empty());
}

std::optional<GnssData> RfcommMobileGnssProvider::HandleSentence(std::string_view text) {
  text = Trim(text);
  try {
    const NmeaSentence sentence = ParseNmea(text);
    if (sentence.HasChecksum)
      _typesWithChecksum.insert(sentence.Type);
    else if (_typesWithChecksum.contains(sentence.Type))
      throw std::invalid_argument("The sentence is cut off.");
    if (const auto* gga = std::get_if<GnssGga>(&sentence.Record)) {
      _gga = *gga;
      _ggaMessage = text;
      _gstBuffer.OnFix(_gga.Quality);
      return BuildFix();
    }
    if (const auto* gsa = std::get_if<GnssGsa>(&sentence.Record)) {
      _gsa = *gsa;
      _gsaMessage = text;
    } else if (const auto* vtg = std::get_if<GnssVtg>(&sentence.Record)) {
      _vtg = *vtg;
      _vtgMessage = text;
    } else if (const auto* gst = std::get_if<GnssGst>(&sentence.Record)) {
      const bool hasAccuracy = std::isfinite(gst->SigmaHeightError) &&
                               IsKnown(std::hypot(gst->SigmaLatitudeError, gst->SigmaLongitudeError));
      const bool isBeforeFix = gst->FixTime && gst->FixTime != _gga.FixTime;  // some receivers send GST before GGA
      const auto quality = isBeforeFix ? std::nullopt : std::optional(_gga.Quality);
      GstBuffer::Statistics statistics;
      if (hasAccuracy) statistics = {*gst, std::string(text), Moment::Now()};
      _gstBuffer.Set(std::move(statistics), quality);
    }
    return {};
  } catch (const std::invalid_argument& error) {
    _log->LogTraceFormat("Parsing error: {0}", error.what());
    return GnssData::InvalidData(0, 0);
  }
}

GnssData RfcommMobileGnssProvider::BuildFix() const {
  GnssMetaInfo meta;
  meta.Gga = _gga;
  meta.Gsa = _gsa;
  meta.Gst = _gstBuffer.Value();
  meta.Vtg = _vtg;
  ZeroUnlessFinite(meta.Gga.Latitude, meta.Gga.Longitude, meta.Gga.Hdop, meta.Gga.Altitude, meta.Gga.HeightOfGeoid);
  ZeroUnlessFinite(meta.Gsa.Pdop, meta.Gsa.Hdop, meta.Gsa.Vdop);
  ZeroUnlessFinite(meta.Gst.Rms, meta.Gst.SemiMajorError, meta.Gst.SemiMinorError, meta.Gst.ErrorOrientation,
                   meta.Gst.SigmaLatitudeError, meta.Gst.SigmaLongitudeError, meta.Gst.SigmaHeightError);
  ZeroUnlessFinite(meta.Vtg.TrueTrackDegrees, meta.Vtg.MagneticTrackDegrees, meta.Vtg.GroundSpeedKnots,
                   meta.Vtg.GroundSpeedKilometersPerHour);

  const bool hasPosition = std::isfinite(_gga.Latitude) && std::isfinite(_gga.Longitude);
  meta.IsValid = hasPosition && _gga.Quality != GnssFixQuality::Invalid;
  meta.Hrms = std::hypot(meta.Gst.SigmaLatitudeError, meta.Gst.SigmaLongitudeError);
  meta.Vrms = meta.Gst.SigmaHeightError;
  meta.ThreeDrms = std::hypot(*meta.Hrms, *meta.Vrms);
  meta.IsEstimatedAccuracy = !_gstBuffer.IsValid();
  if (!meta.IsEstimatedAccuracy) {
    meta.HorizontalAccuracy = *meta.Hrms;
    if (IsKnown(*meta.Vrms)) meta.VerticalAccuracy = meta.Vrms;
  } else {
    meta.HorizontalAccuracy = AccuracyByDop(IsKnown(_gsa.Hdop) ? _gsa.Hdop : _gga.Hdop);
    if (IsKnown(_gsa.Vdop)) meta.VerticalAccuracy = AccuracyByDop(_gsa.Vdop);
  }
  meta.ProviderName = "RfcommMobileGnssProvider";
  meta.RawData = _ggaMessage + " " + _gsaMessage + " " + _gstBuffer.Raw() + " " + _vtgMessage;
  std::optional<double> altitude;  // empty for a 2D fix, or if the geoid's height is unknown
  if (std::isfinite(_gga.Altitude) && std::isfinite(_gga.HeightOfGeoid))
    altitude = meta.Gga.Altitude + meta.Gga.HeightOfGeoid;
  return {meta.Gga.Latitude, meta.Gga.Longitude, altitude, std::move(meta)};
}

}  // namespace plom

/*
 * Turns the text that a Bluetooth plug-in delivers into fixes, and limits the device search and
 * the connection with timers. Each message is split into sentences, and each valid sentence
 * replaces the stored one of its kind. Only a GGA sentence then builds a fix, from everything
 * stored so far. Callbacks to the plug-in pass through one gate, which StopListenDevice() closes
 * before it disconnects.
 */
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

// The plug-in reports these in place of a real address or name if no device is paired. The search
// then ends with an error.
constexpr std::string_view NO_ADDRESS = "noAddress";
constexpr std::string_view NO_NAME = "noName";

// False for an unknown accuracy, which receivers leave empty or write as 0.
bool IsPositiveNumber(double value) { return std::isfinite(value) && value > 0; }

// Replaces NaN and infinity in place, for any count of numbers. Pass copies if the caller must
// still be able to tell a missing number from a real 0.
template <class... Numbers>
void SetNonFiniteToZero(Numbers&... numbers) {
  ((numbers = std::isfinite(numbers) ? numbers : 0), ...);
}

}  // namespace

// Statistics with a known quality can be used at once. Those for the next fix wait until
// SetFixQuality() tells their quality, and a second sentence before that replaces the waiting one.
void GstBuffer::StoreStatistics(ErrorStatistics statistics, std::optional<GnssFixQuality> quality) {
  if (quality)
    _newestStatisticsByQuality[*quality] = std::move(statistics);
  else
    _statisticsForNextFix = std::move(statistics);
}

void GstBuffer::SetFixQuality(GnssFixQuality quality) {
  _lastFixQuality = quality;
  // The exchange empties the waiting statistics, so that they count for one fix only and are not
  // stored again under the quality of a later fix.
  if (_statisticsForNextFix) _newestStatisticsByQuality[quality] = *std::exchange(_statisticsForNextFix, {});
}

// The age counts from the arrival of the sentence, even if it waited for its fix. Statistics of
// another quality are not used as a substitute, however new they are.
bool GstBuffer::IsValid() const {
  constexpr double TIME_TO_LIVE_SECONDS = 10;
  const auto statistics = _newestStatisticsByQuality.find(_lastFixQuality);
  return statistics != _newestStatisticsByQuality.end() &&
         !statistics->second.ReceivedAt.IsOlderThan(TIME_TO_LIVE_SECONDS);
}

RfcommMobileGnssProvider::RfcommMobileGnssProvider(std::unique_ptr<IBluetoothLeProxy> bluetoothLeProxy,
                                                   double deviceSearchSeconds)
    : _log(LogManager::GetLogger<RfcommMobileGnssProvider>()),
      _bluetoothLeProxy(std::move(bluetoothLeProxy)),
      _deviceSearchSeconds(deviceSearchSeconds) {
  // Checks the member, because the parameter has been moved from. StopListenDevice() relies on
  // this check and uses the proxy without another one.
  ThrowIfEmpty(_bluetoothLeProxy, "bluetoothLeProxy");
}

// Lists the devices that the plug-in reports before the timer ends. The plug-in does not report the end of the list.
void RfcommMobileGnssProvider::GetGnssDevicesAsync(const std::string&, GnssDevicesCallback successCallback,
                                                   GnssErrorCallback errorCallback) {
  ExpectCallbacks(successCallback, errorCallback);
  // Stops the timer first, so that the search cannot report success after this error.
  const auto endSearchWithError = [this, errorCallback](const std::string& message) {
    _deviceSearchTimeout.Stop();
    errorCallback(ErrorReason(message));
  };
  const auto addDevice = [this, endSearchWithError](const std::string& address, const std::string& name) {
    _log->LogInfoFormat("Device found. Id {0}, name {1}", address, name);
    _pairedDevices.push_back({address, name});
    if (address == NO_ADDRESS || name == NO_NAME) endSearchWithError("No paired devices!");
  };
  const auto listPairedDevices = [this, addDevice] {
    _log->LogInfo("Bluetooth framework initialized successfully");
    _bluetoothLeProxy->GetPairedDevices(_callbackGate.Wrap(addDevice));
  };
  const auto onInitializationFailed = [this, endSearchWithError](const std::string& error) {
    _log->LogWarningFormat("Bluetooth framework initialize failed error: {0}", error);
    endSearchWithError(error);
  };

  // Without this, a repeated search would list the devices of the previous one again.
  _pairedDevices.clear();
  _log->LogInfo("Wait for devices timer started");
  // Starts before the plug-in is initialized. If the initialization fails at once, its error
  // handler then finds a running timer to stop. In the opposite order, the timer would later
  // report success, too.
  _deviceSearchTimeout.Start(_deviceSearchSeconds, [this, successCallback] {
    _log->LogInfo("Wait for devices timer stopped");
    successCallback(_pairedDevices);
  });
  _bluetoothLeProxy->Initialize(true, false, _callbackGate.Wrap(listPairedDevices),
                                _callbackGate.Wrap(onInitializationFailed));
}

void RfcommMobileGnssProvider::StartListenDeviceAsync(const std::string& deviceId,
                                                      GnssConnectedCallback successCallback,
                                                      GnssErrorCallback errorCallback,
                                                      GnssDataCallback dataReceivedCallback) {
  constexpr double CONNECTION_TIMEOUT_SECONDS = 15;
  ExpectCallbacks(successCallback, errorCallback, dataReceivedCallback);
  // The timer must stop before the callback, or a timeout would be reported for a working
  // connection.
  const auto onConnected = [this, successCallback](const std::string& name, const std::string& address) {
    _log->LogTrace("CONNECTION SUCCESS!");
    _connectionTimeout.Stop();
    successCallback(name, address);
  };
  // Serves both the timeout and the plug-in. It stays registered after a successful connection, so
  // an error that the plug-in reports later reaches the listener, too.
  const auto reportError = [this, errorCallback](const std::string& error) {
    _log->LogTraceFormat("Connection failed error: {0}", error);
    _connectionTimeout.Stop();
    errorCallback(ErrorReason(error));
  };
  const auto handleMessage = [this, dataReceivedCallback](const std::string& message) {
    HandleMessage(message, dataReceivedCallback);
  };
  _connectionTimeout.Start(CONNECTION_TIMEOUT_SECONDS, [reportError] { reportError("Connection failed by timeout"); });
  _bluetoothLeProxy->ConnectToDevice(deviceId, _callbackGate.Wrap(handleMessage), _callbackGate.Wrap(onConnected),
                                     _callbackGate.Wrap(reportError));
}

void RfcommMobileGnssProvider::StopListenDevice() {
  _deviceSearchTimeout.Stop();
  _connectionTimeout.Stop();
  // Closed before the proxy disconnects, so that callbacks wrapped earlier do not reach a provider
  // that has been stopped.
  _callbackGate.Close();
  try {
    _bluetoothLeProxy->DisconnectDevice();
    // Captures the log instead of the provider, because the provider may be gone when this is
    // called.
    _bluetoothLeProxy->DeInitialize([log = _log] { log->LogInfo("Rfcomm mobile gnss provider deinitialized."); });
  } catch (...) {  // no exception may leave this function: the destructor calls it, too
    _log->LogException(std::current_exception());
  }
}

// Handles each sentence of the message. Usually there is only one sentence. If a line end was lost, there are two, and
// the second may be complete.
void RfcommMobileGnssProvider::HandleMessage(std::string_view message, const GnssDataCallback& dataReceivedCallback) {
  _log->LogTraceFormat("Message received: {0}", message);
  message = Trim(message);
  do {
    // Searches from index 1 to skip the "$" of the current sentence. In "$GPGGA,12$GNGSA,...", it
    // finds index 9, so the cut-off part is handled alone and the rest follows in the next pass.
    // Without another "$", the result is npos, and the sentence takes the whole remaining text. An
    // empty message also makes one pass, and yields an invalid fix.
    const auto nextSentenceIndex = message.find('$', 1);
    _log->LogTrace("Start Parsing!");
    const auto fix = HandleSentence(message.substr(0, nextSentenceIndex));
    _log->LogTrace("Parsed!");
    message.remove_prefix(std::min(nextSentenceIndex, message.size()));
    if (fix) dataReceivedCallback(*fix);
  } while (!message.empty());
}

// Returns a fix for GGA, an invalid fix for a sentence that cannot be parsed, and nothing for
// other sentences, which are only stored.
std::optional<GnssData> RfcommMobileGnssProvider::HandleSentence(std::string_view text) {
  text = Trim(text);
  try {
    const NmeaSentence sentence = ParseNmea(text);
    // A sentence that lost its end also lost its checksum, and its last number may be shortened
    // but still readable. Receivers that never send checksums are accepted, because their types do
    // not enter the set.
    if (sentence.HasChecksum)
      _sentenceTypesWithChecksum.insert(sentence.Type);
    else if (_sentenceTypesWithChecksum.contains(sentence.Type))
      throw std::invalid_argument("The sentence is cut off.");
    if (const auto* gga = std::get_if<GnssGga>(&sentence.Record)) {
      _gga = *gga;
      _ggaMessage = text;
      // Must come before BuildFix(), which reads the statistics for the quality set here.
      _gstBuffer.SetFixQuality(_gga.Quality);
      return BuildFix();
    }
    if (const auto* gsa = std::get_if<GnssGsa>(&sentence.Record)) {
      _gsa = *gsa;
      _gsaMessage = text;
    } else if (const auto* vtg = std::get_if<GnssVtg>(&sentence.Record)) {
      _vtg = *vtg;
      _vtgMessage = text;
    } else if (const auto* gst = std::get_if<GnssGst>(&sentence.Record)) {
      // One of the horizontal errors may be 0, because only their combination must be positive. A
      // NaN in either fails the test.
      const bool hasAccuracy = std::isfinite(gst->SigmaHeightError) &&
                               IsPositiveNumber(std::hypot(gst->SigmaLatitudeError, gst->SigmaLongitudeError));
      // After a GGA of 12:00:00, a GST of 12:00:01 waits for the next fix, and a GST of 12:00:00
      // belongs to the current quality. A GST without a time also counts for the current one.
      const bool isForNextFix = gst->FixTime && gst->FixTime != _gga.FixTime;  // some receivers send GST before GGA
      const auto quality = isForNextFix ? std::nullopt : std::optional(_gga.Quality);
      GstBuffer::ErrorStatistics statistics;
      // Without an accuracy, the statistics stay empty and are stored anyway, so that outdated
      // values are not used further.
      if (hasAccuracy) statistics = {*gst, std::string(text), Moment::Now()};
      _gstBuffer.StoreStatistics(std::move(statistics), quality);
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
  // Changes only the copies in the meta data. The tests below read _gga and _gsa, where a missing
  // number is still NaN.
  SetNonFiniteToZero(meta.Gga.Latitude, meta.Gga.Longitude, meta.Gga.Hdop, meta.Gga.Altitude, meta.Gga.HeightOfGeoid);
  SetNonFiniteToZero(meta.Gsa.Pdop, meta.Gsa.Hdop, meta.Gsa.Vdop);
  SetNonFiniteToZero(meta.Gst.Rms, meta.Gst.SemiMajorError, meta.Gst.SemiMinorError, meta.Gst.ErrorOrientation,
                     meta.Gst.SigmaLatitudeError, meta.Gst.SigmaLongitudeError, meta.Gst.SigmaHeightError);
  SetNonFiniteToZero(meta.Vtg.TrueTrackDegrees, meta.Vtg.MagneticTrackDegrees, meta.Vtg.GroundSpeedKnots,
                     meta.Vtg.GroundSpeedKilometersPerHour);

  const bool hasPosition = std::isfinite(_gga.Latitude) && std::isfinite(_gga.Longitude);
  meta.IsValid = hasPosition && _gga.Quality != GnssFixQuality::Invalid;
  // Errors of 0.3 and 0.4 give a horizontal value of 0.5. With a height error of 1.2, the
  // three-dimensional value is 1.3.
  meta.Hrms = std::hypot(meta.Gst.SigmaLatitudeError, meta.Gst.SigmaLongitudeError);
  meta.Vrms = meta.Gst.SigmaHeightError;
  meta.ThreeDrms = std::hypot(*meta.Hrms, *meta.Vrms);
  meta.IsEstimatedAccuracy = !_gstBuffer.IsValid();
  if (!meta.IsEstimatedAccuracy) {
    meta.HorizontalAccuracy = *meta.Hrms;
    if (IsPositiveNumber(*meta.Vrms)) meta.VerticalAccuracy = meta.Vrms;
  } else {
    // Prefers the dilution of the GSA sentence, and takes the one of the GGA sentence if the first
    // is missing or 0.
    meta.HorizontalAccuracy = AccuracyByDop(IsPositiveNumber(_gsa.Hdop) ? _gsa.Hdop : _gga.Hdop);
    if (IsPositiveNumber(_gsa.Vdop)) meta.VerticalAccuracy = AccuracyByDop(_gsa.Vdop);
  }
  meta.ProviderName = "RfcommMobileGnssProvider";
  meta.RawData = _ggaMessage + " " + _gsaMessage + " " + _gstBuffer.Raw() + " " + _vtgMessage;
  std::optional<double> altitude;  // empty for a 2D fix, or if the geoid's height is unknown
  // Tests the stored values, not the zeroed copies: an altitude of 100 with an unknown geoid
  // height would otherwise pass as a height above the ellipsoid. With a geoid height of 45.5, the
  // result is 145.5.
  if (std::isfinite(_gga.Altitude) && std::isfinite(_gga.HeightOfGeoid))
    altitude = meta.Gga.Altitude + meta.Gga.HeightOfGeoid;
  return {meta.Gga.Latitude, meta.Gga.Longitude, altitude, std::move(meta)};
}

}  // namespace plom

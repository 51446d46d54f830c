#include "GnssDirectProvider.h"

#include "AccuracyByDop.h"
#include "ExpectCallbacks.h"
#include "GpsUtils.h"
#include "LogManager.h"
#include "RoutineResult.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

constexpr double CONNECTION_TIMEOUT_SECONDS = 15;
constexpr DeviceSearch::LogTexts SEARCH_LOG_TEXTS{"Start 'Wait for devices' timer.", "Stop 'Wait for devices' timer.",
                                                  "Device found. Id {0}, name {1}"};

// Converts the time since the start of the week to a UTC time of day. Some receivers report satellite time, which has
// no leap seconds, others report UTC. So both are tried, and the result is the time that is nearer to the current time.
std::optional<Duration> UtcTimeOfDay(const std::optional<WeekTime>& weekTime, UtcTime now) {
  using std::chrono::milliseconds;
  if (!weekTime) return {};
  constexpr milliseconds DAY = std::chrono::days(1);
  const milliseconds timeOfDayNow = std::chrono::floor<milliseconds>(now - std::chrono::floor<std::chrono::days>(now));
  const auto toTimeOfDay = [&](milliseconds moment) { return (moment % DAY + DAY) % DAY; };
  const auto differenceFromNow = [&](milliseconds moment) {
    const milliseconds timeAfterNow = toTimeOfDay(moment - timeOfDayNow);
    return std::min(timeAfterNow, DAY - timeAfterNow);
  };
  const milliseconds reportedTime(weekTime->TimeOfWeekMS),
      utcTime = reportedTime - std::chrono::seconds(weekTime->UTCOffsetSecs);
  return toTimeOfDay(differenceFromNow(utcTime) < differenceFromNow(reportedTime) ? utcTime : reportedTime);
}

// False if the receiver sees too few satellites: it then repeats its last position, or reports only the time.
bool HasNewPosition(const PositionSolution& solution) {
  return solution.SolutionMode != PositionSolutionModeType::Old &&
         solution.SolutionMode != PositionSolutionModeType::ClockOnly;
}

// Metres above the ellipsoid. Empty if the receiver does not know its height, or if the geoid's height is needed but
// unknown.
std::optional<double> AltitudeOf(const PositionSolution& solution, double undulation) {
  const Position3D& position = solution.Position;
  if (solution.SolutionMode == PositionSolutionModeType::LatLon) return {};
  if (position.AltitudeIsHAE) return position.Altitude;
  return undulation == 0 ? std::nullopt : std::optional(position.Altitude + undulation);
}

}  // namespace

GnssDirectProvider::GnssDirectProvider(std::shared_ptr<IGeoidUndulationDetector> undulationDetector, Component* host,
                                       StringEvent* deepLinkTriggeredEvent, std::shared_ptr<INativeProxy> nativeProxy,
                                       INtpProvider* networkTime)
    : _log(LogManager::GetLogger<GnssDirectProvider>()),
      _detector(std::move(undulationDetector)),
      _host(host),
      _deepLinkTriggeredEvent(deepLinkTriggeredEvent),
      _nativeProxy(std::move(nativeProxy)),
      _ntpProvider(networkTime),
      _deviceSearch(_log, SEARCH_LOG_TEXTS) {
  ThrowIfEmpty(_detector, "detector");
  ThrowIfEmpty(host, "host");
  ThrowIfEmpty(deepLinkTriggeredEvent, "deepLinkTriggeredEvent");
  ThrowIfEmpty(_nativeProxy, "nativeProxy");
  ThrowIfEmpty(networkTime, "networkTime");
}

GnssDirectProvider::~GnssDirectProvider() { StopListenDevice(); }

void GnssDirectProvider::GetGnssDevicesAsync(const std::string& deviceNamePattern, GnssDevicesCallback successCallback,
                                             GnssErrorCallback errorCallback) {
  try {
    const PositionSolution exampleSolution = _nativeProxy->TestMapping();
    _log->LogInfoFormat("Position tested successful {0}, {1}", exampleSolution.Position.Latitude,
                        exampleSolution.Position.Longitude);
  } catch (...) {
    _log->LogException(std::current_exception());
  }

  _deviceSearch.Begin(successCallback, errorCallback, [&](const auto& onDevice, const auto& onError) {
    _nativeProxy->GetGnssDevicesAsync(deviceNamePattern, onDevice, onError);
  });
}

void GnssDirectProvider::StartListenDeviceAsync(const std::string& deviceId, GnssConnectedCallback successCallback,
                                                GnssErrorCallback errorCallback,
                                                GnssDataCallback dataReceivedCallback) {
  ExpectCallbacks(successCallback, errorCallback, dataReceivedCallback);
  _deepLinkSubscription =
      _deepLinkTriggeredEvent->Subscribe([log = _log, proxy = _nativeProxy](const std::string& link) {
        log->LogInfo("Deep link triggered");  // without the link's text, which may hold a secret
        proxy->DeepLinkReceived(link);
      });

  const auto onConnected = [this, successCallback](const std::string& name, const std::string& address) {
    _log->LogInfo("Connection success!");
    _connectionTimeout.Stop();
    successCallback(name, address);
  };
  const auto reportError = [this, errorCallback](const std::string& error) {
    _log->LogInfoFormat("Connection failed error: {0}", error);
    _connectionTimeout.Stop();
    errorCallback(ErrorReason(error));
  };
  const auto handleSolution = [this, onFix = GnssDataCallback(_callbackGate.Wrap(dataReceivedCallback))](
                                  const PositionSolution& solution, const std::string& rawSolution) {
    const auto fixTime = UtcTimeOfDay(solution.WeekTime, _ntpProvider->GetNetworkTime());
    if (_host) _host->StartRoutine(DeliverFix(solution, rawSolution, _detector, fixTime, _log, onFix));
  };
  _connectionTimeout.Start(CONNECTION_TIMEOUT_SECONDS, [this, errorCallback] {
    _log->LogInfo("Connection failed by timeout");
    errorCallback(ErrorReason("Connection failed by timeout"));
  });
  try {
    _nativeProxy->StartListenDeviceAsync(deviceId, _callbackGate.WrapForMainThread(onConnected),
                                         _callbackGate.WrapForMainThread(reportError),
                                         _callbackGate.WrapForMainThread(handleSolution));
  } catch (const std::exception& error) {
    reportError(error.what());
  }
}

void GnssDirectProvider::StopListenDevice() {
  _log->LogInfo("Stop listen device called.");
  _deviceSearch.Stop();
  _connectionTimeout.Stop();
  _callbackGate.Close();
  _deepLinkSubscription = nullptr;
  try {
    _nativeProxy->StopListenDevice();
  } catch (...) {  // no exception may leave this function: the destructor calls it, too
    _log->LogException(std::current_exception());
  }
}

Routine GnssDirectProvider::DeliverFix(PositionSolution solution, std::string rawSolution,
                                       std::shared_ptr<IGeoidUndulationDetector> undulationDetector,
                                       std::optional<Duration> fixTime, LogPtr log, GnssDataCallback callback) {
  GnssData fix;
  try {
    RoutineOf<GnssData> fixRoutine =
        ConvertToFix(std::move(solution), std::move(rawSolution), std::move(undulationDetector), fixTime);
    while (ResumeRoutine(fixRoutine)) co_yield fixRoutine.LastValue();
    fix = ResultOf(fixRoutine);
  } catch (const std::exception& error) {
    log->LogTraceFormat("Parsing error: {0}", error.what());
  }
  callback(fix);
}

RoutineOf<GnssData> GnssDirectProvider::ConvertToFix(PositionSolution solution, std::string rawSolution,
                                                     std::shared_ptr<IGeoidUndulationDetector> undulationDetector,
                                                     std::optional<Duration> fixTime) {
  const Position3D& position = solution.Position;
  const double latitude = GpsUtils::ConvertToDegrees(position.Latitude);
  const double longitude = GpsUtils::ConvertToDegrees(position.Longitude);
  RoutineOf<double> undulationRoutine = undulationDetector->DetectUndulation({latitude, longitude});
  while (ResumeRoutine(undulationRoutine)) co_yield undulationRoutine.LastValue();
  const auto undulation = ResultOf(undulationRoutine);

  GnssMetaInfo meta;
  meta.IsValid = HasNewPosition(solution);
  meta.HorizontalAccuracy =
      solution.CEA.Horizontal > 0 ? solution.CEA.Horizontal : AccuracyByDop(solution.DOPInfo.HDOP);
  if (solution.CEA.Vertical > 0) meta.VerticalAccuracy = solution.CEA.Vertical;
  meta.Gga.FixTime = fixTime;
  meta.Gga.Latitude = latitude;
  meta.Gga.Longitude = longitude;
  meta.Gga.NumberOfSatellites = static_cast<int>(solution.Satellites.size());
  meta.Gga.Hdop = solution.DOPInfo.HDOP;
  meta.Gga.Altitude = position.AltitudeIsHAE ? position.Altitude - undulation : position.Altitude;
  meta.Gga.HeightOfGeoid = undulation;
  meta.Gsa.Pdop = solution.DOPInfo.PDOP;
  meta.Gsa.Hdop = solution.DOPInfo.HDOP;
  meta.Gsa.Vdop = solution.DOPInfo.VDOP;
  meta.ProviderName = "GnssDirectProvider";
  meta.RawData = std::move(rawSolution);
  meta.IsEstimatedAccuracy = !(solution.CEA.Horizontal > 0);
  co_yield GnssData(latitude, longitude, AltitudeOf(solution, undulation), std::move(meta));
}

}  // namespace plom

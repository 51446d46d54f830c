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
constexpr DeviceSearch::LogTexts SEARCH_TEXTS{"Start 'Wait for devices' timer.", "Stop 'Wait for devices' timer.",
                                              "Device found. Id {0}, name {1}"};

// Returns the time of day. Weeks start at midnight, so the week's number is not needed. Some receivers use satellite
// time, which has no leap seconds, others use UTC. The result is the one that is nearer to the current time.
std::optional<Duration> TimeOfDay(const std::optional<WeekTime>& time, UtcTime now) {
  using std::chrono::milliseconds;
  if (!time) return {};
  constexpr milliseconds DAY = std::chrono::days(1);
  const milliseconds today = std::chrono::floor<milliseconds>(now - std::chrono::floor<std::chrono::days>(now));
  const auto toTimeOfDay = [&](milliseconds moment) { return (moment % DAY + DAY) % DAY; };
  const auto distance = [&](milliseconds moment) {
    const milliseconds later = toTimeOfDay(moment - today);
    return std::min(later, DAY - later);
  };
  const milliseconds asReported(time->TimeOfWeekMS), inUtc = asReported - std::chrono::seconds(time->UTCOffsetSecs);
  return toTimeOfDay(distance(inUtc) < distance(asReported) ? inUtc : asReported);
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

GnssDirectProvider::GnssDirectProvider(std::shared_ptr<IGeoidUndulationDetector> detector, Component* host,
                                       StringEvent* deepLinkTriggeredEvent, std::shared_ptr<INativeProxy> nativeProxy,
                                       INtpProvider* networkTime)
    : _log(LogManager::GetLogger<GnssDirectProvider>()),
      _detector(std::move(detector)),
      _host(host),
      _deepLinkTriggeredEvent(deepLinkTriggeredEvent),
      _nativeProxy(std::move(nativeProxy)),
      _networkTime(networkTime),
      _deviceSearch(_log, SEARCH_TEXTS) {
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
    const PositionSolution sample = _nativeProxy->TestMapping();
    _log->LogInfoFormat("Position tested successful {0}, {1}", sample.Position.Latitude, sample.Position.Longitude);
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
  _linkSubscription = _deepLinkTriggeredEvent->Subscribe([log = _log, proxy = _nativeProxy](const std::string& link) {
    log->LogInfo("Deep link triggered");  // without the link's text, which may hold a secret
    proxy->DeepLinkReceived(link);
  });

  const auto onConnected = [this, successCallback](const std::string& name, const std::string& address) {
    _log->LogInfo("Connection success!");
    _connectionTimeout.Stop();
    successCallback(name, address);
  };
  const auto fail = [this, errorCallback](const std::string& error) {
    _log->LogInfoFormat("Connection failed error: {0}", error);
    _connectionTimeout.Stop();
    errorCallback(ErrorReason(error));
  };
  const auto read = [this, deliver = GnssDataCallback(_gate.Pass(dataReceivedCallback))](
                        const PositionSolution& solution, const std::string& raw) {
    const auto fixTime = TimeOfDay(solution.WeekTime, _networkTime->GetNetworkTime());
    if (_host) _host->StartRoutine(Deliver(solution, raw, _detector, fixTime, _log, deliver));
  };
  _connectionTimeout.Start(CONNECTION_TIMEOUT_SECONDS, [this, errorCallback] {
    _log->LogInfo("Connection failed by timeout");
    errorCallback(ErrorReason("Connection failed by timeout"));
  });
  try {
    _nativeProxy->StartListenDeviceAsync(deviceId, _gate.PassToMainThread(onConnected), _gate.PassToMainThread(fail),
                                         _gate.PassToMainThread(read));
  } catch (const std::exception& error) {
    fail(error.what());
  }
}

void GnssDirectProvider::StopListenDevice() {
  _log->LogInfo("Stop listen device called.");
  _deviceSearch.Stop();
  _connectionTimeout.Stop();
  _gate.Close();
  _linkSubscription = nullptr;
  try {
    _nativeProxy->StopListenDevice();
  } catch (...) {  // no exception may leave this function: the destructor calls it, too
    _log->LogException(std::current_exception());
  }
}

Routine GnssDirectProvider::Deliver(PositionSolution solution, std::string raw,
                                    std::shared_ptr<IGeoidUndulationDetector> detector, std::optional<Duration> fixTime,
                                    LogPtr log, GnssDataCallback callback) {
  GnssData fix;
  try {
    RoutineOf<GnssData> reading = ReadSolution(std::move(solution), std::move(raw), std::move(detector), fixTime);
    while (IsWaiting(reading)) co_yield reading.Current();
    fix = ResultOf(reading);
  } catch (const std::exception& error) {
    log->LogTraceFormat("Parsing error: {0}", error.what());
  }
  callback(fix);
}

RoutineOf<GnssData> GnssDirectProvider::ReadSolution(PositionSolution solution, std::string raw,
                                                     std::shared_ptr<IGeoidUndulationDetector> detector,
                                                     std::optional<Duration> fixTime) {
  const Position3D& position = solution.Position;
  const double latitude = GpsUtils::ConvertToDegrees(position.Latitude);
  const double longitude = GpsUtils::ConvertToDegrees(position.Longitude);
  RoutineOf<double> detection = detector->DetectUndulation({latitude, longitude});
  while (IsWaiting(detection)) co_yield detection.Current();
  const auto undulation = ResultOf(detection);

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
  meta.RawData = std::move(raw);
  meta.IsEstimatedAccuracy = !(solution.CEA.Horizontal > 0);
  co_yield GnssData(latitude, longitude, AltitudeOf(solution, undulation), std::move(meta));
}

}  // namespace plom

/*
 * Estimates the direction of a walk from two tracks of it: the receiver's fixes and the camera's
 * tracked positions. Start() launches two routines on the host component, one that calls Detect()
 * about every 25 ms and one that logs the state. Each Detect() pass with a valid fix extends both
 * tracks through AddSamples(), estimates one bearing per track and hands both to _state, which
 * decides whether the result is valid. OnDetected fires on every valid pass, not just the first,
 * so its listeners must expect repeated calls.
 */
#include "WalkDirectionDetector.h"

#include "Constants.h"
#include "GnssDataExtensions.h"
#include "GpsUtils.h"
#include "Scene.h"
#include "Telemetry.h"
#include "ThrowIfEmpty.h"
#include "TrackingWatch.h"
#include "VectorExtensions.h"
#include "WalkDirectionReports.h"

namespace plom {
namespace {

constexpr double BEARING_TIMER_INTERVAL = 0.025;                // seconds
constexpr double LOG_DEBUG_INTERVAL = 3;                        // seconds
// In latitude, 1e-8 degrees is about 1 mm. A change of 5e-9 is ignored, one of 2e-8 counts.
constexpr double VALID_POSITION_OFFSET_FOR_TIME_FIXING = 1e-8;  // degrees; nearer positions do not count as new
constexpr std::size_t MIN_POSITION_COUNT = 3;

// The first component points east and the second north, so a place south-west of the origin gives
// two negative values.
Vector2d OffsetFromOrigin(const GeoCoordinate& place, const GeoCoordinate& origin) {
  const Enu offset = GpsUtils::GeodeticToEnu(place.Latitude, place.Longitude, place.Altitude, origin.Latitude,
                                             origin.Longitude, origin.Altitude);
  return {offset.East, offset.North};
}

}  // namespace

// Keeps plain pointers, so the three objects must outlive the detector's use of them.
WalkDirectionDetector::WalkDirectionDetector(IGnssManager* gnssManager, SceneObject* camera, Component* routineHost)
    : _gnssManager(gnssManager),
      _camera(camera),
      _routineHost(routineHost),
      _log(LogManager::GetLogger<WalkDirectionDetector>()) {
  ThrowIfEmpty(_gnssManager, "gnssManager");
  ThrowIfEmpty(_camera, "camera");
  ThrowIfEmpty(_routineHost, "routineHost");
}

// Call Stop() before starting again; otherwise a second pair of routines would feed the same
// state.
void WalkDirectionDetector::Start() {
  _detectionRoutines.push_back(
      _routineHost->StartRoutine(CallRepeatedly(this, &WalkDirectionDetector::Detect, BEARING_TIMER_INTERVAL)));
  _detectionRoutines.push_back(
      _routineHost->StartRoutine(CallRepeatedly(this, &WalkDirectionDetector::LogStateInfo, LOG_DEBUG_INTERVAL)));
}

void WalkDirectionDetector::Stop() {
  for (RoutineHandle& routine : _detectionRoutines) routine.Stop();
  _detectionRoutines.clear();
  // Also drops both origins, so the next walk is measured from its own first sample.
  _state = WalkDirectionState();
}

// Runs the action before the first wait and has no end of its own: it runs until its handle is
// stopped. It holds a plain pointer, so the detector must still exist whenever it resumes.
Routine WalkDirectionDetector::CallRepeatedly(WalkDirectionDetector* detector, void (WalkDirectionDetector::*action)(),
                                              double seconds) {
  while (true) {
    (detector->*action)();
    co_yield Seconds{seconds};
  }
}

void WalkDirectionDetector::Detect() {
  const GnssData fix = _gnssManager->ReadGnss();
  _state.EndDetection = _state.Now();
  if (!fix.IsValid()) return _state.SetInvalid("Gnss data isn't valid");
  if (!AddSamples(fix)) return _state.SetInvalid("Not enough stored positions");
  try {
    // Read before Update(), which can change IsValid. The extra log entry is thus written when a
    // result becomes valid, not on every pass.
    const bool wasResultValid = _state.IsValid;
    const auto gnssBearing =
        DirectionDetectorMath::GetEstimatedDirection(_state.GetRangeElements(_state.LocalPositions));
    const auto cameraBearing =
        DirectionDetectorMath::GetEstimatedDirection({_state.CameraPositions.begin(), _state.CameraPositions.end()});
    _state.Update(gnssBearing, cameraBearing, _camera->Heading(), _bearingErrorLimit);
    if (!_state.IsValid) return;
    if (!wasResultValid) LogStateInfo();
    OnDetected.Invoke(_state.Azimuth, fix);
  } catch (const std::exception& error) {
    _log->LogError(error.what());
  }
}

// Adds the fix and the camera's position to the samples. Returns false until there are enough samples.
bool WalkDirectionDetector::AddSamples(const GnssData& fix) {
  const GnssDeviceInfo receiver = _gnssManager->GetConnectedDevice();
  _state.GnssDeviceId = receiver.Id;
  _state.GnssDeviceName = receiver.Name;
  _state.HorizontalAccuracy = fix.MetaInfo.HorizontalAccuracy;
  _state.FixMode = fix.MetaInfo.Gsa.FixMode;

  // Uses the location of the fix, without the path walked since then: the path's direction is unknown until
  // calibration.
  const GeoCoordinate measuredLocation = ToGeoCoordinate(fix).IgnoreAltitude();
  const Vector2d cameraPosition = ToVector2d(SingletonOf<TrackingWatch>().PositionWithoutJumps());
  if (!_state.OriginGeoPosition) _state.OriginGeoPosition = measuredLocation;
  if (!_state.OriginCameraPosition) _state.OriginCameraPosition = cameraPosition;
  // Must be read before LastGeoPosition is overwritten below. On the first sample it equals the
  // new location, so the distance is 0 and no detection time is added.
  const GeoCoordinate previousLocation =
      _state.GeoPositions.empty() ? *_state.OriginGeoPosition : _state.LastGeoPosition;
  _state.LastGeoPosition = measuredLocation;
  _state.LastCameraPosition = cameraPosition;
  if (std::hypot(previousLocation.Latitude - measuredLocation.Latitude,
                 previousLocation.Longitude - measuredLocation.Longitude) > VALID_POSITION_OFFSET_FOR_TIME_FIXING)
    _state.AddTimeDetectedPosition(_state.Now());
  _state.AddPosition(measuredLocation, OffsetFromOrigin(measuredLocation, *_state.OriginGeoPosition));
  _state.AddCameraPosition(cameraPosition);
  _state.CountQueueElements();
  _state.CalculateHertz();
  // Both tracks must be long enough: 3 fixes with 2 camera positions still return false.
  return _state.LocalPositions.size() >= MIN_POSITION_COUNT && _state.CameraPositions.size() >= MIN_POSITION_COUNT;
}

// Catches everything, so a failed report cannot keep Detect() from invoking OnDetected.
void WalkDirectionDetector::LogStateInfo() {
  try {
    Telemetry::Instance().Send(Constants::TelemetryEvents::WALK_DIRECTION_DETECTOR_STATE, TelemetryOf(_state));
    _log->LogInfo("Walk direction detector state: " + LogTextOf(_state));
  } catch (...) {
    _log->LogException(std::current_exception());
  }
}

std::string WalkDirectionDetector::GetStateForDebug() const { return DebugTextOf(_state); }
JsonMap<std::string> WalkDirectionDetector::GetShortStateInfo() const { return ShortSummaryOf(_state); }

}  // namespace plom

#include "PhoneLocator.h"

#include "Clock.h"
#include "GnssDataExtensions.h"
#include "GpsUtils.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "ThrowIfEmpty.h"
#include "TrackingWatch.h"
#include "VectorExtensions.h"

namespace plom {

void PhoneLocator::Init(const INtpProvider* networkTime, std::shared_ptr<const ITimeMachine> timeMachine,
                        std::shared_ptr<const IAntennaOffsetDetector> antenna) {
  ThrowIfEmpty(networkTime, "networkTime");
  ThrowIfEmpty(timeMachine, "timeMachine");
  ThrowIfEmpty(antenna, "antenna");
  _networkTime = networkTime;
  _timeMachine = std::move(timeMachine);
  _antennaOffsetDetector = std::move(antenna);
}

std::optional<PositionAndRotationValue> PhoneLocator::PhonePoseAt(const GnssData& fix) const {
  const auto& fixTime = fix.MetaInfo.Gga.FixTime;
  if (!_timeMachine || !fixTime) return {};
  return _timeMachine->GetPositionAndRotationAtTime(FormFixTime(_networkTime->GetNetworkTime(), *fixTime));
}

// ---- positions ----

GeoCoordinate PhoneLocator::AddPathSince(const LeftReceiverDetector::Sample& sample, double userBearing) const {
  const GeoCoordinate antennaLocation = ToGeoCoordinate(sample.Fix);
  const SceneObject& camera = MainCamera();
  const double northYaw = camera.Heading() - userBearing;
  const Vector3 path =
      FromEuler({0, -northYaw, 0}) * (SingletonOf<TrackingWatch>().PositionWithoutJumps() - sample.Phone.Position);
  return _antennaOffsetDetector->ApplyOffset(antennaLocation, sample.Phone.Heading - northYaw) +
         GpsUtils::ConvertMetersToGeodetic(path.z, path.x, path.y, antennaLocation.Latitude);
}

GeoCoordinate PhoneLocator::LocatePhoneAtReceiver(const GnssData& fix, double userBearing) const {
  if (!_antennaOffsetDetector) return ToGeoCoordinate(fix);
  const auto pose = PhonePoseAt(fix);
  return pose ? AddPathSince({fix, *pose}, userBearing)
              : _antennaOffsetDetector->ApplyOffset(ToGeoCoordinate(fix), userBearing);
}

GeoCoordinate PhoneLocator::LocatePhone(const GnssData& fix, double userBearing) const {
  const auto* sample = IsReceiverLeftBehind() ? LastSampleWithUser() : nullptr;
  return sample ? AddPathSince(*sample, userBearing) : LocatePhoneAtReceiver(fix, userBearing);
}

GeoCoordinate PhoneLocator::LocateAntenna(const GnssData& fix, double userBearing) const {
  const auto pose = PhonePoseAt(fix);
  if (!pose) return ToGeoCoordinate(fix);
  const GeoCoordinate phone = AddPathSince({fix, *pose}, userBearing);
  const Vector2d offset = _antennaOffsetDetector->ApplyOffsetToTheDevice({}, userBearing);
  return phone + GpsUtils::ConvertMetersToGeodetic(offset.y, offset.x, offset.Altitude, phone.Latitude);
}

// ---- the path ----

double PhoneLocator::PathKnownSince() const {
  constexpr double BUFFERED_SECONDS = 14;  // for which the phone's path is stored
  return std::max(SingletonOf<TrackingWatch>().TrackedSince(), CurrentClock().MonotonicSeconds() - BUFFERED_SECONDS);
}

double PhoneLocator::MaxDistanceInLast(double seconds) const {
  constexpr double STEP_SECONDS = 0.1;
  if (!_timeMachine) return 0;
  const Vector3 phonePosition = SingletonOf<TrackingWatch>().PositionWithoutJumps();
  const UtcTime now = _networkTime->GetNetworkTime();
  double maxDistance = 0;
  for (double secondsAgo = STEP_SECONDS; secondsAgo <= seconds; secondsAgo += STEP_SECONDS)
    if (const auto past = _timeMachine->GetPositionAndRotationAtTime(AddSeconds(now, -secondsAgo)))
      maxDistance = std::max<double>(
          maxDistance, std::hypot(phonePosition.x - past->Position.x, phonePosition.z - past->Position.z));
  return maxDistance;
}

// A fix without a timestamp may have been measured up to 3 s before it arrived. Below a bridge, and until the user has
// walked some metres, the phone repeats its last fix.
double PhoneLocator::MaxDistanceSince(const GnssData& fix) const {
  constexpr double MAX_DELAY = 3;          // seconds
  constexpr double DISTANCE_FACTOR = 1.2;  // the user may have walked faster before the fix arrived
  if (fix.MetaInfo.Gga.FixTime) return 0;
  return DISTANCE_FACTOR * MaxDistanceInLast(MAX_DELAY) +
         glm::distance(SkipY(SingletonOf<TrackingWatch>().PositionWithoutJumps()), SkipY(_phonePositionAtLastFix));
}

void PhoneLocator::StoreFixPosition(const GnssData& fix) {
  const GeoCoordinate position = ToGeoCoordinate(fix);
  if (position.Latitude == _lastFixPosition.Latitude && position.Longitude == _lastFixPosition.Longitude) return;
  _lastFixPosition = position;
  _phonePositionAtLastFix = SingletonOf<TrackingWatch>().PositionWithoutJumps();
}

// ---- the receiver ----

void PhoneLocator::OnFirstFrame() {
  _gnssManager = FindComponent<IGnssManager>();
  if (!_gnssManager) return;
  _gnssManager->OnStatusChanged.AddListener(this, &PhoneLocator::OnGnssStatusChanged);
  _gnssManager->OnNewGnss.AddListener(this, &PhoneLocator::StoreFixPosition);
  _gnssManager->OnNewGnss.AddListener(this, &PhoneLocator::DetectLeftReceiver);
  // If tracking has a new origin, the distance walked since the last fix is unknown. So the next fix counts as new.
  SingletonOf<TrackingWatch>().OriginChanged.AddListener(this, [this] { _lastFixPosition = {}; });
}

bool PhoneLocator::HasReceiver() const { return _gnssManager && _gnssManager->GetGnssMode() != GnssMode::Internal; }

bool PhoneLocator::IsReceiverLeftBehind() const { return _leftReceiverDetector.IsLeftBehind() && HasReceiver(); }

void PhoneLocator::OnLocationConfirmed(const GeoCoordinate& userPosition) {
  _confirmedCheck = {.OverriddenPosition = LatestCheck().OverriddenPosition};
  _previewCheck.reset();
  CompareReceiverWith(userPosition);
}

void PhoneLocator::OnLocationPreviewed(const GeoCoordinate& userPosition) {
  _previewCheck = ReceiverCheck{.OverriddenPosition = LatestCheck().OverriddenPosition};
  CompareReceiverWith(userPosition);
}

void PhoneLocator::OnPreviewCancelled() {
  if (!_previewCheck) return;
  _previewCheck.reset();
  _confirmedCheck.IsCompared = false;
}

void PhoneLocator::CompareReceiverWith(const GeoCoordinate& userPosition) {
  if (LatestCheck().IsCompared || !HasReceiver() || _gnssManager->GetStatus() == GnssStatus::Disconnected) return;
  const GnssData fix = _gnssManager->ReadGnss();
  if (!fix.IsValid()) return;
  const GeoCoordinate receiverPosition = ToGeoCoordinate(fix);
  const bool isFar = GpsUtils::GetDistance(receiverPosition, userPosition) > LeftReceiverDetector::CARRIED_RANGE;
  LatestCheck() = {true, isFar ? std::optional(receiverPosition) : std::nullopt};
}

// In the mode ExternalOnly, the receiver is never overridden, because the scene follows it.
bool PhoneLocator::IsReceiverOverridden() const {
  const auto& overriddenPosition =
      _previewCheck ? _previewCheck->OverriddenPosition : _confirmedCheck.OverriddenPosition;
  return overriddenPosition && _leftReceiverDetector.MayBeLeftBehind() &&
         _gnssManager->GetGnssMode() == GnssMode::ExternalWithPrecissionDetection &&
         GpsUtils::GetDistance(ToGeoCoordinate(_gnssManager->ReadGnss()), *overriddenPosition) <=
             LeftReceiverDetector::CARRIED_RANGE;
}

const LeftReceiverDetector::Sample* PhoneLocator::LastSampleWithUser() const {
  const auto& tracking = SingletonOf<TrackingWatch>();
  return tracking.IsLost() ? nullptr : _leftReceiverDetector.LastSampleWithUser(tracking.TrackedSince());
}

// Another receiver may be in another place, so the detection starts again. The same receiver is expected to be where it
// was, after a lost connection or while the phone's own receiver was used.
void PhoneLocator::OnGnssStatusChanged(GnssStatus status) {
  if (status == GnssStatus::Disconnected || !HasReceiver()) return;
  const std::string id = _gnssManager->GetConnectedDevice().Id;
  if (std::exchange(_receiverId, id) == id) return;
  _leftReceiverDetector = {};
  LatestCheck().IsCompared = false;
}

// The detector's Update() gets only recent fixes: if a source repeats an old one, the receiver seems to stand still.
void PhoneLocator::DetectLeftReceiver(const GnssData& fix) {
  constexpr double MAX_AGE = 2;  // seconds
  if (_gnssManager->GetGnssMode() == GnssMode::Internal) return;
  _leftReceiverDetector.UpdatePosition(fix);
  const auto phone = PhonePoseAt(fix);
  if (phone && fix.MeasuredAt > std::max(PathKnownSince(), CurrentClock().MonotonicSeconds() - MAX_AGE))
    _leftReceiverDetector.Update({fix, *phone}, SingletonOf<TrackingWatch>().TrackedSince());
  if (IsReceiverLeftBehind() || !LastSampleWithUser()) return;
  _previewCheck.reset();
  _confirmedCheck.OverriddenPosition.reset();
}

}  // namespace plom

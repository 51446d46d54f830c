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
  _antenna = std::move(antenna);
}

std::optional<PositionAndRotationValue> PhoneLocator::PoseAt(const GnssData& fix) const {
  const auto& fixTime = fix.MetaInfo.Gga.FixTime;
  if (!_timeMachine || !fixTime) return {};
  return _timeMachine->GetPositionAndRotationAtTime(FormFixTime(_networkTime->GetNetworkTime(), *fixTime));
}

// ---- where they are ----

GeoCoordinate PhoneLocator::PhoneSince(const LeftReceiverDetector::Sample& then, double userBearing) const {
  const GeoCoordinate place = ToGeoCoordinate(then.Fix);
  const SceneObject& camera = MainCamera();
  const double north = camera.Heading() - userBearing;
  const Vector3 way =
      FromEuler({0, -north, 0}) * (SingletonOf<TrackingWatch>().PositionWithoutJumps() - then.Phone.Position);
  return _antenna->ApplyOffset(place, then.Phone.Heading - north) +
         GpsUtils::ConvertMetersToGeodetic(way.z, way.x, way.y, place.Latitude);
}

GeoCoordinate PhoneLocator::LocatePhoneAtReceiver(const GnssData& fix, double userBearing) const {
  if (!_antenna) return ToGeoCoordinate(fix);
  const auto then = PoseAt(fix);
  return then ? PhoneSince({fix, *then}, userBearing) : _antenna->ApplyOffset(ToGeoCoordinate(fix), userBearing);
}

GeoCoordinate PhoneLocator::LocatePhone(const GnssData& fix, double userBearing) const {
  const auto* together = IsReceiverLeftBehind() ? LastSampleWithUser() : nullptr;
  return together ? PhoneSince(*together, userBearing) : LocatePhoneAtReceiver(fix, userBearing);
}

GeoCoordinate PhoneLocator::LocateAntenna(const GnssData& fix, double userBearing) const {
  const auto then = PoseAt(fix);
  if (!then) return ToGeoCoordinate(fix);
  const GeoCoordinate phone = PhoneSince({fix, *then}, userBearing);
  const Vector2d offset = _antenna->ApplyOffsetToTheDevice({}, userBearing);
  return phone + GpsUtils::ConvertMetersToGeodetic(offset.y, offset.x, offset.Altitude, phone.Latitude);
}

// ---- when ----

double PhoneLocator::PathKnownSince() const {
  constexpr double KEPT_SECONDS = 14;  // of the camera's way
  return std::max(SingletonOf<TrackingWatch>().TrackedSince(), CurrentClock().MonotonicSeconds() - KEPT_SECONDS);
}

double PhoneLocator::MaxDistanceInLast(double seconds) const {
  constexpr double STEP_SECONDS = 0.1;
  if (!_timeMachine) return 0;
  const Vector3 here = SingletonOf<TrackingWatch>().PositionWithoutJumps();
  const UtcTime now = _networkTime->GetNetworkTime();
  double farthest = 0;
  for (double ago = STEP_SECONDS; ago <= seconds; ago += STEP_SECONDS)
    if (const auto then = _timeMachine->GetPositionAndRotationAtTime(AddSeconds(now, -ago)))
      farthest = std::max<double>(farthest, std::hypot(here.x - then->Position.x, here.z - then->Position.z));
  return farthest;
}

// The phone's own places come late. Below a bridge, and until he has gone some metres, the last one is repeated.
double PhoneLocator::MaxDistanceSince(const GnssData& fix) const {
  constexpr double LATEST = 3;          // seconds
  constexpr double SHARE_OF_WAY = 1.2;  // he may have been faster just before
  if (fix.MetaInfo.Gga.FixTime) return 0;
  return SHARE_OF_WAY * MaxDistanceInLast(LATEST) +
         glm::distance(SkipY(SingletonOf<TrackingWatch>().PositionWithoutJumps()), SkipY(_walkedToThen));
}

void PhoneLocator::OnPosition(const GnssData& fix) {
  const GeoCoordinate place = ToGeoCoordinate(fix);
  if (place.Latitude == _newest.Latitude && place.Longitude == _newest.Longitude) return;
  _newest = place;
  _walkedToThen = SingletonOf<TrackingWatch>().PositionWithoutJumps();
}

// ---- his receiver ----

void PhoneLocator::OnFirstFrame() {
  _gnssManager = FindComponent<IGnssManager>();
  if (!_gnssManager) return;
  _gnssManager->OnStatusChanged.AddListener(this, &PhoneLocator::OnStatus);
  _gnssManager->OnNewGnss.AddListener(this, &PhoneLocator::OnPosition);
  _gnssManager->OnNewGnss.AddListener(this, &PhoneLocator::OnFix);
  // The camera's way does not lead there.
  SingletonOf<TrackingWatch>().OriginChanged.AddListener(this, [this] { _newest = {}; });
}

bool PhoneLocator::HasReceiver() const { return _gnssManager && _gnssManager->GetGnssMode() != GnssMode::Internal; }

bool PhoneLocator::IsReceiverLeftBehind() const { return _receiver.IsLeftBehind() && HasReceiver(); }

void PhoneLocator::OnLocationConfirmed(const GeoCoordinate& place) {
  _confirmed = {.OverriddenAt = LastPlace().OverriddenAt};
  _previewed.reset();
  CompareReceiverWith(place);
}

void PhoneLocator::OnLocationPreviewed(const GeoCoordinate& place) {
  _previewed = UsersPlace{.OverriddenAt = LastPlace().OverriddenAt};
  CompareReceiverWith(place);
}

void PhoneLocator::OnPreviewCancelled() {
  if (!_previewed) return;
  _previewed.reset();
  _confirmed.IsCompared = false;
}

void PhoneLocator::CompareReceiverWith(const GeoCoordinate& place) {
  if (LastPlace().IsCompared || !HasReceiver() || _gnssManager->GetStatus() == GnssStatus::Disconnected) return;
  const GnssData fix = _gnssManager->ReadGnss();
  if (!fix.IsValid()) return;
  const GeoCoordinate receiver = ToGeoCoordinate(fix);
  const bool isFar = GpsUtils::GetDistance(receiver, place) > LeftReceiverDetector::CARRIED_RANGE;
  LastPlace() = {true, isFar ? std::optional(receiver) : std::nullopt};
}

// A scene that relies on it alone goes where it lies.
bool PhoneLocator::IsReceiverOverridden() const {
  const auto& overriddenAt = _previewed ? _previewed->OverriddenAt : _confirmed.OverriddenAt;
  return overriddenAt && _receiver.MayBeLeftBehind() &&
         _gnssManager->GetGnssMode() == GnssMode::ExternalWithPrecissionDetection &&
         GpsUtils::GetDistance(ToGeoCoordinate(_gnssManager->ReadGnss()), *overriddenAt) <=
             LeftReceiverDetector::CARRIED_RANGE;
}

const LeftReceiverDetector::Sample* PhoneLocator::LastSampleWithUser() const {
  const auto& tracking = SingletonOf<TrackingWatch>();
  return tracking.IsLost() ? nullptr : _receiver.LastSampleWithUser(tracking.TrackedSince());
}

// Another one may lie elsewhere. The same one does not move while its link is lost, or the phone's own one is heard.
void PhoneLocator::OnStatus(GnssStatus status) {
  if (status == GnssStatus::Disconnected || !HasReceiver()) return;
  const std::string id = _gnssManager->GetConnectedDevice().Id;
  if (std::exchange(_receiverId, id) == id) return;
  _receiver = {};
  LastPlace().IsCompared = false;
}

// Sources repeat old fixes as new ones, as if they stood still.
void PhoneLocator::OnFix(const GnssData& fix) {
  constexpr double LONGEST_AGE = 2;  // seconds
  if (_gnssManager->GetGnssMode() == GnssMode::Internal) return;
  _receiver.OnPosition(fix);
  const auto phone = PoseAt(fix);
  if (phone && fix.MeasuredAt > std::max(PathKnownSince(), CurrentClock().MonotonicSeconds() - LONGEST_AGE))
    _receiver.Update({fix, *phone}, SingletonOf<TrackingWatch>().TrackedSince());
  if (IsReceiverLeftBehind() || !LastSampleWithUser()) return;
  _previewed.reset();
  _confirmed.OverriddenAt.reset();
}

}  // namespace plom

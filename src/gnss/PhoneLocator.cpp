#include "PhoneLocator.h"

#include "Clock.h"
#include "ExpectGiven.h"
#include "GnssDataExtensions.h"
#include "GpsUtils.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "TrackingWatch.h"
#include "VectorExtensions.h"

namespace plom {

void PhoneLocator::Init(const INtpProvider* networkTime, std::shared_ptr<const ITimeMachine> timeMachine,
                        std::shared_ptr<const IAntennaOffsetDetector> antenna) {
  ExpectGiven(networkTime, "networkTime");
  ExpectGiven(timeMachine, "timeMachine");
  ExpectGiven(antenna, "antenna");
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

GeoCoordinate PhoneLocator::PhoneSince(const ReceiverWatch::Moment& then, double userBearing) const {
  const GeoCoordinate place = ToGeoCoordinate(then.Fix);
  const SceneObject& camera = MainCamera();
  const double north = camera.Heading() - userBearing;
  const Vector3 way = FromEuler({0, -north, 0}) * (SingletonOf<TrackingWatch>().WalkedTo() - then.Phone.Position);
  return _antenna->ApplyOffset(place, then.Phone.Heading - north) +
         GpsUtils::ConvertMetersToGeodetic(way.z, way.x, way.y, place.Latitude);
}

GeoCoordinate PhoneLocator::PhoneBesideReceiver(const GnssData& fix, double userBearing) const {
  if (!_antenna) return ToGeoCoordinate(fix);
  const auto then = PoseAt(fix);
  return then ? PhoneSince({fix, *then}, userBearing) : _antenna->ApplyOffset(ToGeoCoordinate(fix), userBearing);
}

GeoCoordinate PhoneLocator::PhoneNow(const GnssData& fix, double userBearing) const {
  const auto* together = IsReceiverLeft() ? LastTogether() : nullptr;
  return together ? PhoneSince(*together, userBearing) : PhoneBesideReceiver(fix, userBearing);
}

GeoCoordinate PhoneLocator::AntennaNow(const GnssData& fix, double userBearing) const {
  const auto then = PoseAt(fix);
  if (!then) return ToGeoCoordinate(fix);
  const GeoCoordinate phone = PhoneSince({fix, *then}, userBearing);
  const Vector2d offset = _antenna->ApplyOffsetToTheDevice({}, userBearing);
  return phone + GpsUtils::ConvertMetersToGeodetic(offset.y, offset.x, offset.Altitude, phone.Latitude);
}

// ---- when ----

double PhoneLocator::WayKnownSince() const {
  constexpr double KEPT_SECONDS = 14;  // of the camera's way
  return std::max(SingletonOf<TrackingWatch>().KnownSince(), CurrentClock().MonotonicSeconds() - KEPT_SECONDS);
}

double PhoneLocator::FarthestInLast(double seconds) const {
  constexpr double STEP_SECONDS = 0.1;
  if (!_timeMachine) return 0;
  const Vector3 here = SingletonOf<TrackingWatch>().WalkedTo();
  const UtcTime now = _networkTime->GetNetworkTime();
  double farthest = 0;
  for (double ago = STEP_SECONDS; ago <= seconds; ago += STEP_SECONDS)
    if (const auto then = _timeMachine->GetPositionAndRotationAtTime(AddSeconds(now, -ago)))
      farthest = std::max<double>(farthest, std::hypot(here.x - then->Position.x, here.z - then->Position.z));
  return farthest;
}

// The phone's own places come late. Below a bridge, and until he has gone some metres, the last one is repeated.
double PhoneLocator::FarthestSince(const GnssData& fix) const {
  constexpr double LATEST = 3;          // seconds
  constexpr double SHARE_OF_WAY = 1.2;  // he may have been faster just before
  if (fix.MetaInfo.Gga.FixTime) return 0;
  return SHARE_OF_WAY * FarthestInLast(LATEST) +
         glm::distance(SkipY(SingletonOf<TrackingWatch>().WalkedTo()), SkipY(_walkedToThen));
}

void PhoneLocator::HearPlace(const GnssData& fix) {
  const GeoCoordinate place = ToGeoCoordinate(fix);
  if (place.Latitude == _newest.Latitude && place.Longitude == _newest.Longitude) return;
  _newest = place;
  _walkedToThen = SingletonOf<TrackingWatch>().WalkedTo();
}

// ---- his receiver ----

void PhoneLocator::OnFirstFrame() {
  _gnssManager = FindComponent<IGnssManager>();
  if (!_gnssManager) return;
  _gnssManager->OnStatusChanged.AddListener(this, &PhoneLocator::HearStatus);
  _gnssManager->OnNewGnss.AddListener(this, &PhoneLocator::HearPlace);
  _gnssManager->OnNewGnss.AddListener(this, &PhoneLocator::HearFix);
  // The camera's way does not lead there.
  SingletonOf<TrackingWatch>().BeganAnew.AddListener(this, [this] { _newest = {}; });
}

bool PhoneLocator::HasReceiver() const { return _gnssManager && _gnssManager->GetGnssMode() != GnssMode::Internal; }

bool PhoneLocator::IsReceiverLeft() const { return _receiver.IsLeft() && HasReceiver(); }

void PhoneLocator::HearUsersPlace(const GeoCoordinate& place) {
  _told = {.OutvotedAt = LastPlace().OutvotedAt};
  _tried.reset();
  HearUserIsStillAt(place);
}

void PhoneLocator::HearUserTries(const GeoCoordinate& place) {
  _tried = UsersPlace{.OutvotedAt = LastPlace().OutvotedAt};
  HearUserIsStillAt(place);
}

void PhoneLocator::HearUserGivesUp() {
  if (!_tried) return;
  _tried.reset();
  _told.IsCompared = false;
}

void PhoneLocator::HearUserIsStillAt(const GeoCoordinate& place) {
  if (LastPlace().IsCompared || !HasReceiver() || _gnssManager->GetStatus() == GnssStatus::Disconnected) return;
  const GnssData fix = _gnssManager->ReadGnss();
  if (!fix.IsValid()) return;
  const GeoCoordinate receiver = ToGeoCoordinate(fix);
  const bool isFar = GpsUtils::GetDistance(receiver, place) > ReceiverWatch::BESIDE;
  LastPlace() = {true, isFar ? std::optional(receiver) : std::nullopt};
}

// A scene that relies on it alone goes where it lies.
bool PhoneLocator::IsReceiverOutvoted() const {
  const auto& outvotedAt = _tried ? _tried->OutvotedAt : _told.OutvotedAt;
  return outvotedAt && _receiver.MayBeLeft() &&
         _gnssManager->GetGnssMode() == GnssMode::ExternalWithPrecissionDetection &&
         GpsUtils::GetDistance(ToGeoCoordinate(_gnssManager->ReadGnss()), *outvotedAt) <= ReceiverWatch::BESIDE;
}

const ReceiverWatch::Moment* PhoneLocator::LastTogether() const {
  const auto& tracking = SingletonOf<TrackingWatch>();
  return tracking.IsLost() ? nullptr : _receiver.LastTogether(tracking.KnownSince());
}

// Another one may lie elsewhere. The same one does not move while its link is lost, or the phone's own one is heard.
void PhoneLocator::HearStatus(GnssStatus status) {
  if (status == GnssStatus::Disconnected || !HasReceiver()) return;
  const std::string id = _gnssManager->GetConnectedDevice().Id;
  if (std::exchange(_receiverId, id) == id) return;
  _receiver = {};
  LastPlace().IsCompared = false;
}

// Sources repeat old fixes as new ones, as if they stood still.
void PhoneLocator::HearFix(const GnssData& fix) {
  constexpr double LONGEST_AGE = 2;  // seconds
  if (_gnssManager->GetGnssMode() == GnssMode::Internal) return;
  _receiver.HearPlace(fix);
  const auto phone = PoseAt(fix);
  if (phone && fix.MeasuredAt > std::max(WayKnownSince(), CurrentClock().MonotonicSeconds() - LONGEST_AGE))
    _receiver.Hear({fix, *phone}, SingletonOf<TrackingWatch>().KnownSince());
  if (IsReceiverLeft() || !LastTogether()) return;
  _tried.reset();
  _told.OutvotedAt.reset();
}

}  // namespace plom

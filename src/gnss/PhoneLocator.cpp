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
  _ntpProvider = networkTime;
  _timeMachine = std::move(timeMachine);
  _antennaOffsetDetector = std::move(antenna);
}

std::optional<PositionAndRotationValue> PhoneLocator::PhonePoseAt(const GnssData& fix) const {
  const auto& fixTime = fix.MetaInfo.Gga.FixTime;
  if (!_timeMachine || !fixTime) return {};
  return _timeMachine->GetPositionAndRotationAtTime(FormFixTime(_ntpProvider->GetNetworkTime(), *fixTime));
}

// ---- positions of phone and antenna ----

GeoCoordinate PhoneLocator::LocatePhoneFromSample(const LeftReceiverDetector::Sample& sample,
                                                  double userBearing) const {
  const GeoCoordinate antennaLocation = ToGeoCoordinate(sample.Fix);
  const SceneObject& camera = MainCamera();
  const double northHeadingInWorld = camera.Heading() - userBearing;
  const Vector3 movementSinceFix = FromEuler({0, -northHeadingInWorld, 0}) *
                                   (SingletonOf<TrackingWatch>().PositionWithoutJumps() - sample.PhonePose.Position);
  return _antennaOffsetDetector->ApplyOffset(antennaLocation, sample.PhonePose.Heading - northHeadingInWorld) +
         GpsUtils::ConvertMetersToGeodetic(movementSinceFix.z, movementSinceFix.x, movementSinceFix.y,
                                           antennaLocation.Latitude);
}

GeoCoordinate PhoneLocator::LocatePhoneAtReceiver(const GnssData& fix, double userBearing) const {
  if (!_antennaOffsetDetector) return ToGeoCoordinate(fix);
  const auto phonePose = PhonePoseAt(fix);
  return phonePose ? LocatePhoneFromSample({fix, *phonePose}, userBearing)
                   : _antennaOffsetDetector->ApplyOffset(ToGeoCoordinate(fix), userBearing);
}

GeoCoordinate PhoneLocator::LocatePhone(const GnssData& fix, double userBearing) const {
  const auto* sample = IsReceiverLeftBehind() ? LastSampleWithUser() : nullptr;
  return sample ? LocatePhoneFromSample(*sample, userBearing) : LocatePhoneAtReceiver(fix, userBearing);
}

GeoCoordinate PhoneLocator::LocateAntenna(const GnssData& fix, double userBearing) const {
  const auto phonePose = PhonePoseAt(fix);
  if (!phonePose) return ToGeoCoordinate(fix);
  const GeoCoordinate phoneLocation = LocatePhoneFromSample({fix, *phonePose}, userBearing);
  const Vector2d antennaOffset = _antennaOffsetDetector->ApplyOffsetToTheDevice({}, userBearing);
  return phoneLocation + GpsUtils::ConvertMetersToGeodetic(antennaOffset.y, antennaOffset.x, antennaOffset.Altitude,
                                                           phoneLocation.Latitude);
}

// ---- the phone's path ----

double PhoneLocator::PhonePathKnownSince() const {
  constexpr double BUFFERED_SECONDS = 14;  // for which the phone's path is stored
  return std::max(SingletonOf<TrackingWatch>().TrackedSince(), CurrentClock().MonotonicSeconds() - BUFFERED_SECONDS);
}

double PhoneLocator::MaxPhoneMovementInLast(double seconds) const {
  constexpr double SAMPLE_INTERVAL_SECONDS = 0.1;
  if (!_timeMachine) return 0;
  const Vector3 phonePosition = SingletonOf<TrackingWatch>().PositionWithoutJumps();
  const UtcTime now = _ntpProvider->GetNetworkTime();
  double maxDistance = 0;
  for (double secondsAgo = SAMPLE_INTERVAL_SECONDS; secondsAgo <= seconds; secondsAgo += SAMPLE_INTERVAL_SECONDS)
    if (const auto pastPose = _timeMachine->GetPositionAndRotationAtTime(AddSeconds(now, -secondsAgo)))
      maxDistance = std::max<double>(
          maxDistance, std::hypot(phonePosition.x - pastPose->Position.x, phonePosition.z - pastPose->Position.z));
  return maxDistance;
}

// Adds two distances that the phone has moved:
// - in the last 3 s, because a fix without a timestamp may arrive 3 s late
// - since the fix first arrived, because the phone may repeat its last fix, for example below a bridge
double PhoneLocator::MaxUserMovementSince(const GnssData& fix) const {
  constexpr double MAX_FIX_DELAY = 3;             // seconds
  constexpr double SPEED_TOLERANCE_FACTOR = 1.2;  // the user may have walked faster before the fix arrived
  if (fix.MetaInfo.Gga.FixTime) return 0;
  return SPEED_TOLERANCE_FACTOR * MaxPhoneMovementInLast(MAX_FIX_DELAY) +
         glm::distance(SkipY(SingletonOf<TrackingWatch>().PositionWithoutJumps()), SkipY(_phonePositionAtLastFix));
}

void PhoneLocator::StoreFixPosition(const GnssData& fix) {
  const GeoCoordinate fixPosition = ToGeoCoordinate(fix);
  if (fixPosition.Latitude == _lastFixPosition.Latitude && fixPosition.Longitude == _lastFixPosition.Longitude) return;
  _lastFixPosition = fixPosition;
  _phonePositionAtLastFix = SingletonOf<TrackingWatch>().PositionWithoutJumps();
}

// ---- is the receiver with the user? ----

void PhoneLocator::OnFirstFrame() {
  _gnssManager = FindComponent<IGnssManager>();
  if (!_gnssManager) return;
  _gnssManager->OnStatusChanged.AddListener(this, &PhoneLocator::OnGnssStatusChanged);
  _gnssManager->OnNewGnss.AddListener(this, &PhoneLocator::StoreFixPosition);
  _gnssManager->OnNewGnss.AddListener(this, &PhoneLocator::DetectLeftReceiver);
  // If tracking has a new origin, the distance walked since the last fix is unknown. Then the next fix counts as new,
  // even if it repeats the last position.
  SingletonOf<TrackingWatch>().OriginChanged.AddListener(this, [this] { _lastFixPosition = {}; });
}

bool PhoneLocator::UsesExternalReceiver() const {
  return _gnssManager && _gnssManager->GetGnssMode() != GnssMode::Internal;
}

bool PhoneLocator::IsReceiverLeftBehind() const {
  return _leftReceiverDetector.IsLeftBehind() && UsesExternalReceiver();
}

void PhoneLocator::OnLocationConfirmed(const GeoCoordinate& userPosition) {
  _confirmedComparison = {.FarReceiverPosition = LatestComparison().FarReceiverPosition};
  _previewComparison.reset();
  CompareReceiverPositionWith(userPosition);
}

void PhoneLocator::OnLocationPreviewed(const GeoCoordinate& userPosition) {
  _previewComparison = ReceiverComparison{.FarReceiverPosition = LatestComparison().FarReceiverPosition};
  CompareReceiverPositionWith(userPosition);
}

void PhoneLocator::OnPreviewCancelled() {
  if (!_previewComparison) return;
  _previewComparison.reset();
  _confirmedComparison.IsFinished = false;
}

void PhoneLocator::CompareReceiverPositionWith(const GeoCoordinate& userPosition) {
  if (LatestComparison().IsFinished || !UsesExternalReceiver() || _gnssManager->GetStatus() == GnssStatus::Disconnected)
    return;
  const GnssData fix = _gnssManager->ReadGnss();
  if (!fix.IsValid()) return;
  const GeoCoordinate receiverPosition = ToGeoCoordinate(fix);
  const bool isReceiverFar =
      GpsUtils::GetDistance(receiverPosition, userPosition) > LeftReceiverDetector::MAX_CARRIED_METRES;
  LatestComparison() = {true, isReceiverFar ? std::optional(receiverPosition) : std::nullopt};
}

// In the mode ExternalOnly, the user's position never overrides the receiver's, because the scene follows the receiver.
bool PhoneLocator::MustIgnoreReceiver() const {
  const auto& farReceiverPosition =
      _previewComparison ? _previewComparison->FarReceiverPosition : _confirmedComparison.FarReceiverPosition;
  return farReceiverPosition && _leftReceiverDetector.IsUnknownIfLeftBehind() &&
         _gnssManager->GetGnssMode() == GnssMode::ExternalWithPrecissionDetection &&
         GpsUtils::GetDistance(ToGeoCoordinate(_gnssManager->ReadGnss()), *farReceiverPosition) <=
             LeftReceiverDetector::MAX_CARRIED_METRES;
}

const LeftReceiverDetector::Sample* PhoneLocator::LastSampleWithUser() const {
  const auto& trackingWatch = SingletonOf<TrackingWatch>();
  return trackingWatch.IsTrackingLost() ? nullptr
                                        : _leftReceiverDetector.LastSampleWithUser(trackingWatch.TrackedSince());
}

// Restarts the detection if another receiver has connected, because it may be in another place. If the same receiver
// connects again, the detection continues as if the connection had never been lost.
void PhoneLocator::OnGnssStatusChanged(GnssStatus status) {
  if (status == GnssStatus::Disconnected || !UsesExternalReceiver()) return;
  const std::string receiverId = _gnssManager->GetConnectedDevice().Id;
  if (std::exchange(_receiverId, receiverId) == receiverId) return;
  _leftReceiverDetector = {};
  LatestComparison().IsFinished = false;
}

// Passes only recent fixes to the detector's Update(). Otherwise, the receiver would seem to stand still while its
// source repeats an old fix.
void PhoneLocator::DetectLeftReceiver(const GnssData& fix) {
  constexpr double MAX_FIX_AGE = 2;  // seconds
  if (_gnssManager->GetGnssMode() == GnssMode::Internal) return;
  _leftReceiverDetector.UpdateByConnectionRange(fix);
  const auto phonePose = PhonePoseAt(fix);
  if (phonePose && fix.MeasuredAt > std::max(PhonePathKnownSince(), CurrentClock().MonotonicSeconds() - MAX_FIX_AGE))
    _leftReceiverDetector.Update({fix, *phonePose}, SingletonOf<TrackingWatch>().TrackedSince());
  if (IsReceiverLeftBehind() || !LastSampleWithUser()) return;
  _previewComparison.reset();
  _confirmedComparison.FarReceiverPosition.reset();
}

}  // namespace plom

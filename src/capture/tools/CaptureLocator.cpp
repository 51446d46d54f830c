#include "CaptureLocator.h"

#include "Clock.h"
#include "Engine.h"
#include "GnssDataExtensions.h"
#include "GpsUtils.h"
#include "Phone.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "TrackingWatch.h"

namespace plom {
namespace {

// A photo's position is final after this time, or when the user is farther away. Videos count from their end.
constexpr double MAX_SECONDS = 60, MAX_DISTANCE = 10;  // metres
// After the application has come to the foreground, GNSS needs this time. Until then, fixes may be old or wrong.
constexpr double GNSS_START_SECONDS = 15;
constexpr double MAX_WALKING_SPEED = 2;  // metres per second

bool HasJustResumed() { return Engine::Current().SecondsInForeground() < GNSS_START_SECONDS; }

bool IsTrackingLost() { return SingletonOf<TrackingWatch>().IsLost(); }

// Returns the user's position like LocateUser(). But if the scene is uncertain, also uses a fix that does not clearly
// contradict it, unless tracking is lost or the application has just resumed.
LocationEstimate LocateForCorrection() {
  const LocationEstimate estimate = LocateUser();
  return estimate.Source == LocationSource::None && !HasJustResumed() && !IsTrackingLost() ? LocateByGnss() : estimate;
}

}  // namespace

// The user's current position and heading, in the scene and on Earth.
struct CaptureLocator::UserPose {
  LocationEstimate Estimate;
  HeadingSource SourceOfHeading = FindHeadingSource();
  Vector3 Position = SingletonOf<TrackingWatch>().PositionWithoutJumps();
  double NorthInScene = MainCamera().Heading() - FindUserHeading();  // heading of true north in the scene, in degrees

  LocationEstimate Locate(const Vector3& point) const {
    const Vector3 offset = FromEuler({0, static_cast<float>(-NorthInScene), 0}) * (point - Position);
    LocationEstimate located = Estimate;
    located.Place =
        Estimate.Place + GpsUtils::ConvertMetersToGeodetic(offset.z, offset.x, offset.y, Estimate.Place.Latitude);
    return located;
  }
};

CaptureLocator::PhonePose CaptureLocator::PhonePose::Current() {
  return {CurrentClock().MonotonicSeconds(), SingletonOf<TrackingWatch>().PositionWithoutJumps(),
          MainCamera().Heading()};
}

// True if this pose gives a better position. GNSS is compared only once after its start: the user may drive away later.
bool CaptureLocator::Pending::IsBetterPosition(const UserPose& userPose) {
  if (userPose.Estimate.Source == LocationSource::Scene) return true;
  if (userPose.Estimate.Source == LocationSource::None || HasCheckedGnss) return false;
  HasCheckedGnss = !HasJustResumed();
  const double difference = GpsUtils::GetDistance(userPose.Locate(Point).Place, Estimate.Place);
  const double fixError = ErrorBound(userPose.Estimate.Fix);
  // While tracking is lost, the fix only counts if it is too far away to be reached on foot since the capture.
  if (IsTrackingLost()) {
    const double secondsSince = CurrentClock().MonotonicSeconds() - CapturePose->Seconds;
    return fixError + MAX_WALKING_SPEED * secondsSince < difference;
  }
  // The offset from the user to the point may have a wrong direction: the compass may be wrong, and without any heading
  // the offset may even point the opposite way.
  const double offsetError =
      (userPose.SourceOfHeading == HeadingSource::None ? 2 : 1) * glm::distance(Point, userPose.Position);
  return fixError + offsetError < std::max(ErrorBound(Estimate.Fix), difference);
}

// Updates position and heading if the user's current pose gives better values. Returns false if it does not.
bool CaptureLocator::Pending::ImproveEstimate(const UserPose& userPose) {
  constexpr double FULL_TURN = 360;
  const bool isBetterPosition = IsBetterPosition(userPose),
             isBetterHeading = userPose.SourceOfHeading > SourceOfHeading;
  if (isBetterPosition) Estimate = userPose.Locate(Point);
  if (isBetterHeading) {
    EstimatedHeading = std::fmod(Heading - userPose.NorthInScene + 2 * FULL_TURN, FULL_TURN);
    SourceOfHeading = userPose.SourceOfHeading;
  }
  return isBetterPosition || isBetterHeading;
}

// True if there are no more corrections, for example after MAX_SECONDS.
// - MAX_DISTANCE counts only after a comparison with GNSS: before, the estimate may still be at the last site.
// - If tracking was lost at the capture, the estimate is final after a fix, or when tracking works again: the user may
//   have walked far until then. This does not hold while the application has just resumed.
bool CaptureLocator::Pending::IsFinal() const {
  const bool mayGetFix = HasJustResumed() || (!HasCheckedGnss && IsTrackingLost());
  return (IsWaitingForTracking && !mayGetFix) ||
         CurrentClock().MonotonicSeconds() - CapturePose->Seconds > MAX_SECONDS ||
         (HasCheckedGnss &&
          glm::distance(CapturePose->Position, SingletonOf<TrackingWatch>().PositionWithoutJumps()) > MAX_DISTANCE);
}

// Called when tracking works again and has corrected the phone's pose. Corrects the captured point in the same way.
void CaptureLocator::Pending::CorrectPose(const PhonePose& wrong, const PhonePose& right) {
  const double turn = right.Heading - wrong.Heading;
  Point = right.Position + FromEuler({0, static_cast<float>(turn), 0}) * (Point - wrong.Position);
  Heading += turn;
  SourceOfHeading = HeadingSource::None;
  IsWaitingForTracking = false;
}

// After a new origin or a failed relocalisation, ends the corrections of captures made while tracking worked.
void CaptureLocator::OnCreated() {
  const auto removeTracked = [this] {
    std::erase_if(_correctablePositions, [](const Pending& pending) { return !pending.IsWaitingForTracking; });
  };
  CurrentPhone().Ar->OriginChanged.AddListener(this, removeTracked);
  SingletonOf<TrackingWatch>().RelocalisationFailed.AddListener(this, removeTracked);
}

// When the application resumes, ends corrections that wait for tracking: the user may have gone elsewhere.
void CaptureLocator::OnPause(bool isPaused) {
  if (!isPaused)
    std::erase_if(_correctablePositions, [](const Pending& pending) { return pending.IsWaitingForTracking; });
}

void CaptureLocator::UpdateCapturePose() { *_capturePose = PhonePose::Current(); }

void CaptureLocator::Locate(Listener listener) { LocatePoint(MainCamera().Position(), std::move(listener)); }

void CaptureLocator::LocatePoint(const Vector3& pointInScene, Listener listener) {
  UpdateCapturePose();
  const UserPose userPose{LocateUser()};
  const Vector3 point = userPose.Position + pointInScene - MainCamera().Position();
  const Pending pending{.OnLocated = std::move(listener),
                        .CapturePose = _capturePose,
                        .Point = point,
                        .Heading = _capturePose->Heading,
                        .IsWaitingForTracking = IsTrackingLost(),
                        .Estimate = userPose.Locate(point),
                        .EstimatedHeading = FindUserHeading(),
                        .SourceOfHeading = userPose.SourceOfHeading,
                        .HasCheckedGnss = !HasJustResumed() && LocateForCorrection().Source == LocationSource::Gnss};
  pending.OnLocated(pending.Estimate, pending.EstimatedHeading);
  if (pending.IsWaitingForTracking || userPose.Estimate.Source != LocationSource::Scene)
    _correctablePositions.push_back(pending);
}

void CaptureLocator::OnEndOfFrame() {
  const PhonePose previousPose = std::exchange(_lastFramePose, PhonePose::Current());
  std::erase_if(_correctablePositions, [](const Pending& pending) { return pending.IsFinal(); });
  if (_correctablePositions.empty()) return;
  const bool isTrackingLost = IsTrackingLost();
  const UserPose userPose{LocateForCorrection()};
  if (isTrackingLost && userPose.Estimate.Source != LocationSource::Gnss) return;
  for (Pending& pending : _correctablePositions) {
    if (isTrackingLost && !pending.IsWaitingForTracking) continue;  // the user's path since the capture is unknown
    if (pending.IsWaitingForTracking && !isTrackingLost) pending.CorrectPose(previousPose, _lastFramePose);
    if (pending.ImproveEstimate(userPose)) pending.OnLocated(pending.Estimate, pending.EstimatedHeading);
  }
  if (userPose.Estimate.Source == LocationSource::Scene) _correctablePositions.clear();
}

}  // namespace plom

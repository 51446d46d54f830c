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

// So long, and so near to what was recorded, better news of its place and direction counts.
constexpr double LONGEST_SECONDS = 60, FARTHEST_METRES = 10;
// Until it has been awake for so long, the phone may repeat old places, or err.
constexpr double WAKING_SECONDS = 15;
constexpr double FASTEST_WALK = 2;  // metres a second

bool IsWaking() { return Engine::Current().SecondsInForeground() < WAKING_SECONDS; }

bool IsTrackingLost() { return SingletonOf<TrackingWatch>().IsLost(); }

// Surer than the first answer. While it is waking, and in the dark, the phone counts only where it surely has him
// elsewhere.
LocationEstimate FindSurePlace() {
  const LocationEstimate estimate = LocateUser();
  return estimate.Source == LocationSource::None && !IsWaking() && !IsTrackingLost() ? LocateByGnss() : estimate;
}

}  // namespace

struct CaptureLocator::View {
  LocationEstimate Own;
  HeadingSource Source = FindHeadingSource();
  Vector3 Eye = SingletonOf<TrackingWatch>().PositionWithoutJumps();
  double North = MainCamera().Heading() - FindUserHeading();  // as a heading in the scene

  LocationEstimate PlaceOf(const Vector3& point) const {
    const Vector3 way = FromEuler({0, static_cast<float>(-North), 0}) * (point - Eye);
    LocationEstimate there = Own;
    there.Place = Own.Place + GpsUtils::ConvertMetersToGeodetic(way.z, way.x, way.y, Own.Place.Latitude);
    return there;
  }
};

CaptureLocator::Picture CaptureLocator::Picture::OfNow() {
  return {CurrentClock().MonotonicSeconds(), SingletonOf<TrackingWatch>().PositionWithoutJumps(),
          MainCamera().Heading()};
}

// The phone is heard once after it has woken: later it may have been carried on, as in a car.
bool CaptureLocator::Pending::IsPlaceSurer(const View& now) {
  if (now.Own.Source == LocationSource::Scene) return true;
  if (now.Own.Source == LocationSource::None || HasGnssFix) return false;
  HasGnssFix = !IsWaking();
  const double apart = GpsUtils::GetDistance(now.PlaceOf(Point).Place, Own.Place);
  const double byChance = ErrorBound(now.Own.Fix);
  // In the dark he may have walked there since.
  if (IsTrackingLost()) return byChance + FASTEST_WALK * (CurrentClock().MonotonicSeconds() - Newest->Seconds) < apart;
  // The way to there may lead astray: by a compass that errs, or by any angle where nobody knows the heading.
  const double astray = (now.Source == HeadingSource::None ? 2 : 1) * glm::distance(Point, now.Eye);
  return byChance + astray < std::max(ErrorBound(Own.Fix), apart);
}

// False: it says nothing better.
bool CaptureLocator::Pending::Learn(const View& now) {
  constexpr double FULL_TURN = 360;
  const bool isPlaceSurer = IsPlaceSurer(now), isHeadingSurer = now.Source > Source;
  if (isPlaceSurer) Own = now.PlaceOf(Point);
  if (isHeadingSurer) {
    OwnHeading = std::fmod(Heading - now.North + 2 * FULL_TURN, FULL_TURN);
    Source = now.Source;
  }
  return isPlaceSurer || isHeadingSurer;
}

// Who goes on before the phone can have spoken is not left at the last site. Who has come into the dark may go far
// until tracking is back.
bool CaptureLocator::Pending::IsFinal() const {
  const bool mayPhoneSpeak = IsWaking() || (!HasGnssFix && IsTrackingLost());
  return (IsSought && !mayPhoneSpeak) || CurrentClock().MonotonicSeconds() - Newest->Seconds > LONGEST_SECONDS ||
         (HasGnssFix &&
          glm::distance(Newest->Eye, SingletonOf<TrackingWatch>().PositionWithoutJumps()) > FARTHEST_METRES);
}

// Tracking has found out that the phone is not there but here, and what it has recorded meanwhile goes along.
void CaptureLocator::Pending::GoAlong(const Picture& from, const Picture& to) {
  const double turn = to.Heading - from.Heading;
  Point = to.Eye + FromEuler({0, static_cast<float>(turn), 0}) * (Point - from.Eye);
  Heading += turn;
  Source = HeadingSource::None;
  IsSought = false;
}

// Once nobody knows the way since, what was recorded before is final.
void CaptureLocator::OnCreated() {
  const auto loseWay = [this] { std::erase_if(_pending, [](const Pending& then) { return !then.IsSought; }); };
  CurrentPhone().Ar->OriginChanged.AddListener(this, loseWay);
  SingletonOf<TrackingWatch>().RelocalisationFailed.AddListener(this, loseWay);
}

// Who has locked it again may have gone on.
void CaptureLocator::OnPause(bool isPaused) {
  if (!isPaused) std::erase_if(_pending, [](const Pending& then) { return then.IsSought; });
}

void CaptureLocator::UpdateCapturePose() { *_newest = Picture::OfNow(); }

void CaptureLocator::Locate(Listener listener) { LocatePoint(MainCamera().Position(), std::move(listener)); }

void CaptureLocator::LocatePoint(const Vector3& pointInScene, Listener listener) {
  UpdateCapturePose();
  const View now{LocateUser()};
  const Vector3 point = now.Eye + pointInScene - MainCamera().Position();
  const Pending first{.OnKnown = std::move(listener),
                      .Newest = _newest,
                      .Point = point,
                      .Heading = _newest->Heading,
                      .IsSought = IsTrackingLost(),
                      .Own = now.PlaceOf(point),
                      .OwnHeading = FindUserHeading(),
                      .Source = now.Source,
                      .HasGnssFix = !IsWaking() && FindSurePlace().Source == LocationSource::Gnss};
  first.OnKnown(first.Own, first.OwnHeading);
  if (first.IsSought || now.Own.Source != LocationSource::Scene) _pending.push_back(first);
}

void CaptureLocator::OnEndOfFrame() {
  const Picture before = std::exchange(_last, Picture::OfNow());
  std::erase_if(_pending, [](const Pending& then) { return then.IsFinal(); });
  if (_pending.empty()) return;
  const bool isLost = IsTrackingLost();
  const View now{FindSurePlace()};
  if (isLost && now.Own.Source != LocationSource::Gnss) return;
  for (Pending& then : _pending) {
    if (isLost && !then.IsSought) continue;  // the way since is not known
    if (then.IsSought && !isLost) then.GoAlong(before, _last);
    if (then.Learn(now)) then.OnKnown(then.Own, then.OwnHeading);
  }
  if (now.Own.Source == LocationSource::Scene) Forget();
}

}  // namespace plom

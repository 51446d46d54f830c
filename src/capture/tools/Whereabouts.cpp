#include "Whereabouts.h"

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

bool IsWaking() { return Engine::Current().SecondsAwake() < WAKING_SECONDS; }

bool IsTrackingLost() { return SingletonOf<TrackingWatch>().IsLost(); }

// Surer than the first answer. While it is waking, and in the dark, the phone counts only where it surely has him
// elsewhere.
OwnPlace FindSurePlace() {
  const OwnPlace own = FindOwnPlace();
  return own.Teller == PlaceTeller::Nobody && !IsWaking() && !IsTrackingLost() ? AskPhone() : own;
}

}  // namespace

struct Whereabouts::View {
  OwnPlace Own;
  HeadingTeller Teller = WhoTellsHeading();
  Vector3 Eye = SingletonOf<TrackingWatch>().WalkedTo();
  double North = MainCamera().Heading() - FindOwnHeading();  // as a heading in the scene

  OwnPlace PlaceOf(const Vector3& point) const {
    const Vector3 way = FromEuler({0, static_cast<float>(-North), 0}) * (point - Eye);
    OwnPlace there = Own;
    there.Place = Own.Place + GpsUtils::ConvertMetersToGeodetic(way.z, way.x, way.y, Own.Place.Latitude);
    return there;
  }
};

Whereabouts::Picture Whereabouts::Picture::OfNow() {
  return {CurrentClock().MonotonicSeconds(), SingletonOf<TrackingWatch>().WalkedTo(), MainCamera().Heading()};
}

// The phone is heard once after it has woken: later it may have been carried on, as in a car.
bool Whereabouts::Untold::IsPlaceSurer(const View& now) {
  if (now.Own.Teller == PlaceTeller::Scene) return true;
  if (now.Own.Teller == PlaceTeller::Nobody || HasPhoneSpoken) return false;
  HasPhoneSpoken = !IsWaking();
  const double apart = GpsUtils::GetDistance(now.PlaceOf(Point).Place, Own.Place);
  const double byChance = FarthestByChance(now.Own.Fix);
  // In the dark he may have walked there since.
  if (IsTrackingLost()) return byChance + FASTEST_WALK * (CurrentClock().MonotonicSeconds() - Newest->Seconds) < apart;
  // The way to there may lead astray: by a compass that errs, or by any angle where nobody knows the heading.
  const double astray = (now.Teller == HeadingTeller::Nobody ? 2 : 1) * glm::distance(Point, now.Eye);
  return byChance + astray < std::max(FarthestByChance(Own.Fix), apart);
}

// False: it says nothing better.
bool Whereabouts::Untold::Learn(const View& now) {
  constexpr double FULL_TURN = 360;
  const bool isPlaceSurer = IsPlaceSurer(now), isHeadingSurer = now.Teller > Teller;
  if (isPlaceSurer) Own = now.PlaceOf(Point);
  if (isHeadingSurer) {
    OwnHeading = std::fmod(Heading - now.North + 2 * FULL_TURN, FULL_TURN);
    Teller = now.Teller;
  }
  return isPlaceSurer || isHeadingSurer;
}

// Who goes on before the phone can have spoken is not left at the last site. Who has come into the dark may go far
// until tracking is back.
bool Whereabouts::Untold::IsFinal() const {
  const bool mayPhoneSpeak = IsWaking() || (!HasPhoneSpoken && IsTrackingLost());
  return (IsSought && !mayPhoneSpeak) || CurrentClock().MonotonicSeconds() - Newest->Seconds > LONGEST_SECONDS ||
         (HasPhoneSpoken && glm::distance(Newest->Eye, SingletonOf<TrackingWatch>().WalkedTo()) > FARTHEST_METRES);
}

// Tracking has found out that the phone is not there but here, and what it has recorded meanwhile goes along.
void Whereabouts::Untold::GoAlong(const Picture& from, const Picture& to) {
  const double turn = to.Heading - from.Heading;
  Point = to.Eye + FromEuler({0, static_cast<float>(turn), 0}) * (Point - from.Eye);
  Heading += turn;
  Teller = HeadingTeller::Nobody;
  IsSought = false;
}

// Once nobody knows the way since, what was recorded before is final.
void Whereabouts::OnCreated() {
  const auto loseWay = [this] { std::erase_if(_untold, [](const Untold& then) { return !then.IsSought; }); };
  CurrentPhone().Ar->FrameBeganAnew.AddListener(this, loseWay);
  SingletonOf<TrackingWatch>().GoesOnFromGuess.AddListener(this, loseWay);
}

// Who has locked it again may have gone on.
void Whereabouts::OnPause(bool isPaused) {
  if (!isPaused) std::erase_if(_untold, [](const Untold& then) { return then.IsSought; });
}

void Whereabouts::GoOn() { *_newest = Picture::OfNow(); }

void Whereabouts::Tell(Listener listener) { TellOf(MainCamera().Position(), std::move(listener)); }

void Whereabouts::TellOf(const Vector3& pointInScene, Listener listener) {
  GoOn();
  const View now{FindOwnPlace()};
  const Vector3 point = now.Eye + pointInScene - MainCamera().Position();
  const Untold first{.OnKnown = std::move(listener),
                     .Newest = _newest,
                     .Point = point,
                     .Heading = _newest->Heading,
                     .IsSought = IsTrackingLost(),
                     .Own = now.PlaceOf(point),
                     .OwnHeading = FindOwnHeading(),
                     .Teller = now.Teller,
                     .HasPhoneSpoken = !IsWaking() && FindSurePlace().Teller == PlaceTeller::Phone};
  first.OnKnown(first.Own, first.OwnHeading);
  if (first.IsSought || now.Own.Teller != PlaceTeller::Scene) _untold.push_back(first);
}

void Whereabouts::OnEndOfFrame() {
  const Picture before = std::exchange(_last, Picture::OfNow());
  std::erase_if(_untold, [](const Untold& then) { return then.IsFinal(); });
  if (_untold.empty()) return;
  const bool isLost = IsTrackingLost();
  const View now{FindSurePlace()};
  if (isLost && now.Own.Teller != PlaceTeller::Phone) return;
  for (Untold& then : _untold) {
    if (isLost && !then.IsSought) continue;  // the way since is not known
    if (then.IsSought && !isLost) then.GoAlong(before, _last);
    if (then.Learn(now)) then.OnKnown(then.Own, then.OwnHeading);
  }
  if (now.Own.Teller == PlaceTeller::Scene) Forget();
}

}  // namespace plom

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

constexpr const char* LEARNING = "Learn";

// In its first seconds awake the phone may repeat old places, or err.
bool IsWaking() {
  constexpr double WAKING_SECONDS = 15;
  return Engine::Current().SecondsAwake() < WAKING_SECONDS;
}

// Surer than the first answer.
OwnPlace FindSurePlace() {
  const OwnPlace own = FindOwnPlace();
  if (own.Teller == PlaceTeller::Scene) return own;
  return IsWaking() ? OwnPlace() : AskPhone();
}

double SecondsLost() {
  const auto* tracking = FindComponent<TrackingWatch>();
  return tracking ? tracking->SecondsLost() : 0;
}

}  // namespace

struct Whereabouts::View {
  OwnPlace Own;
  HeadingTeller Teller = WhoTellsHeading();
  Vector3 Eye = MainCamera().Position();
  double North = MainCamera().Heading() - FindOwnHeading();  // as a heading in the scene

  OwnPlace PlaceOf(const Vector3& point) const {
    const Vector3 way = FromEuler({0, static_cast<float>(-North), 0}) * (point - Eye);
    OwnPlace there = Own;
    there.Place = Own.Place + GpsUtils::ConvertMetersToGeodetic(way.z, way.x, way.y, Own.Place.Latitude);
    return there;
  }
};

// The phone is heard once: later it may have been carried on, as in a car. The scene may be turned by any angle: the way
// to there leads up to twice as far off.
bool Whereabouts::Untold::IsPlaceSurer(const View& now) {
  if (now.Own.Teller != PlaceTeller::Phone) return now.Own.Teller == PlaceTeller::Scene;
  if (std::exchange(HasPhoneSpoken, true)) return false;
  const double farthest = FarthestByChance(now.Own.Fix) + 2 * glm::distance(Point, now.Eye);
  return farthest < std::max(FarthestByChance(Own.Fix), GpsUtils::GetDistance(now.PlaceOf(Point).Place, Own.Place));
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

// Who goes on before the phone can have spoken is not left at the last site.
bool Whereabouts::Untold::IsFinal() const {
  constexpr double LONGEST = 60;   // seconds
  constexpr double FARTHEST = 10;  // metres
  return CurrentClock().MonotonicSeconds() - Newest->Seconds > LONGEST ||
         (HasPhoneSpoken && glm::distance(Newest->Eye, MainCamera().Position()) > FARTHEST);
}

void Whereabouts::OnCreated() { CurrentPhone().Ar->FrameBeganAnew.AddListener(this, &Whereabouts::BeginAnew); }

void Whereabouts::Forget() {
  _untold.clear();
  CancelTimer(LEARNING);
}

// What he has recorded since he unlocked the phone lies where tracking goes on from.
void Whereabouts::BeginAnew() {
  const double since = CurrentClock().MonotonicSeconds() - (IsWaking() ? Engine::Current().SecondsAwake() : 0);
  std::erase_if(_untold, [since](const Untold& then) { return then.Seconds < since; });
}

void Whereabouts::GoOn() { *_newest = {CurrentClock().MonotonicSeconds(), MainCamera().Position()}; }

void Whereabouts::Tell(Listener listener) { TellOf(MainCamera().Position(), std::move(listener)); }

void Whereabouts::TellOf(const Vector3& point, Listener listener) {
  GoOn();
  const View now{FindOwnPlace()};
  const Untold first{.OnKnown = std::move(listener),
                     .Newest = _newest,
                     .Seconds = _newest->Seconds,
                     .Point = point,
                     .Heading = MainCamera().Heading(),
                     .Own = now.PlaceOf(point),
                     .OwnHeading = FindOwnHeading(),
                     .Teller = now.Teller,
                     .HasPhoneSpoken = FindSurePlace().Teller == PlaceTeller::Phone};
  first.OnKnown(first.Own, first.OwnHeading);
  const bool isWayLost = first.HasPhoneSpoken && SecondsLost() > 0;  // nobody will know where in the scene that was
  if (now.Own.Teller == PlaceTeller::Scene || isWayLost) return;
  _untold.push_back(first);
  constexpr double PERIOD_SECONDS = 0.2;
  if (!IsTimerRunning(LEARNING)) StartTimer(LEARNING, PERIOD_SECONDS, PERIOD_SECONDS, [this] { Learn(); });
}

// While tracking is lost, as in his pocket, the scene does not know how far the user has gone since.
void Whereabouts::Learn() {
  if (SecondsLost() > 0) return;
  std::erase_if(_untold, [](const Untold& then) { return then.IsFinal(); });
  const View now{FindSurePlace()};
  for (Untold& then : _untold)
    if (then.Learn(now)) then.OnKnown(then.Own, then.OwnHeading);
  if (_untold.empty() || now.Own.Teller == PlaceTeller::Scene) Forget();
}

}  // namespace plom

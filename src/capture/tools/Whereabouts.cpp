#include "Whereabouts.h"

#include "GpsUtils.h"
#include "Phone.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "TrackingWatch.h"

namespace plom {
namespace {
constexpr const char* LEARNING = "Learn";
}

struct Whereabouts::View {
  OwnPlace Own = FindOwnPlace();
  HeadingTeller Teller = WhoTellsHeading();
  Vector3 Eye = MainCamera().Position();
  double North = MainCamera().Heading() - FindOwnHeading();  // as a heading in the scene

  OwnPlace PlaceOf(const Vector3& point) const {
    const Vector3 way = FromEuler({0, static_cast<float>(-North), 0}) * (point - Eye);
    OwnPlace there = Own;
    there.Place = Own.Place + GpsUtils::ConvertMetersToGeodetic(way.z, way.x, way.y, Own.Place.Latitude);
    return there;
  }

  // Of what it says of the place of that point, in metres.
  double AccuracyAt(const Vector3& point) const {
    constexpr double DRIFT = 0.02;  // of the way, while tracking works
    const double way = glm::distance(point, Eye);
    if (Own.Teller == PlaceTeller::Nobody) return std::numeric_limits<double>::infinity();
    // Else the scene may be turned by any angle, and the way to there with it.
    return Own.Teller == PlaceTeller::Scene ? DRIFT * way : Own.Fix.MetaInfo.HorizontalAccuracy + way;
  }
};

// False: it says nothing better.
bool Whereabouts::Untold::Learn(const View& now) {
  constexpr double FULL_TURN = 360;
  const double accuracy = now.AccuracyAt(Point);
  const bool isPlaceBetter = accuracy < Accuracy;
  const bool isHeadingBetter = now.Teller > Teller;
  if (isPlaceBetter) {
    Own = now.PlaceOf(Point);
    Accuracy = accuracy;
  }
  if (isHeadingBetter) {
    OwnHeading = std::fmod(Heading - now.North + 2 * FULL_TURN, FULL_TURN);
    Teller = now.Teller;
  }
  return isPlaceBetter || isHeadingBetter;
}

void Whereabouts::OnCreated() { CurrentPhone().Ar->FrameBeganAnew.AddListener(this, &Whereabouts::Forget); }

void Whereabouts::Forget() {
  _untold.clear();
  CancelTimer(LEARNING);
}

void Whereabouts::Tell(Listener listener) { TellOf(MainCamera().Position(), std::move(listener)); }

void Whereabouts::TellOf(const Vector3& point, Listener listener) {
  const View now;
  const Untold first{.OnKnown = std::move(listener),
                     .Point = point,
                     .Heading = MainCamera().Heading(),
                     .Own = now.PlaceOf(point),
                     .Accuracy = now.AccuracyAt(point),
                     .OwnHeading = FindOwnHeading(),
                     .Teller = now.Teller};
  first.OnKnown(first.Own, first.OwnHeading);
  if (now.Own.Teller == PlaceTeller::Scene) return;
  _untold.push_back(first);
  constexpr double PERIOD_SECONDS = 0.2;  // recordings may wait all day
  if (!IsTimerRunning(LEARNING)) StartTimer(LEARNING, PERIOD_SECONDS, PERIOD_SECONDS, [this] { Learn(); });
}

// While tracking is lost, as in his pocket, the scene does not know how far the user has gone since.
void Whereabouts::Learn() {
  if (const auto* tracking = FindComponent<TrackingWatch>(); tracking && tracking->IsLost()) return;
  const View now;
  for (Untold& then : _untold)
    if (then.Learn(now)) then.OnKnown(then.Own, then.OwnHeading);
  if (now.Own.Teller == PlaceTeller::Scene) Forget();
}

}  // namespace plom

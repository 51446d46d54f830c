#include "Whereabouts.h"

#include "Phone.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "TrackingWatch.h"
#include "UserLocationManager.h"

namespace plom {

void Whereabouts::OnCreated() { CurrentPhone().Ar->FrameBeganAnew.AddListener(this, &Whereabouts::Forget); }

void Whereabouts::Tell(Listener listener) {
  constexpr double UNKNOWN = std::numeric_limits<double>::infinity();
  const OwnPlace own = FindOwnPlace();
  listener(own);
  if (own.Teller == PlaceTeller::Nobody) _untold.push_back({std::move(listener), MainCamera().Position(), UNKNOWN});
}

// While tracking is lost, as in his pocket, the scene does not know how far the user has gone since.
void Whereabouts::OnEveryFrame() {
  if (_untold.empty()) return;
  const auto* tracking = FindComponent<TrackingWatch>();
  const OwnPlace own = FindOwnPlace();
  if (own.Teller == PlaceTeller::Nobody || (tracking && tracking->IsLost())) return;
  const auto& user = SingletonOf<UserLocationManager>();
  const GeoCoordinate off = own.Place - user.GetUserLocation();
  const double accuracy = own.Fix.IsValid() ? own.Fix.MetaInfo.HorizontalAccuracy : 0;
  for (Untold& then : _untold) {
    // The scene may be turned by any angle, and the way back to there with it.
    const double way = own.Fix.IsValid() ? double(glm::distance(then.Position, MainCamera().Position())) : 0;
    if (accuracy + way >= then.Accuracy) continue;
    then.Accuracy = accuracy + way;
    const GeoCoordinate place = user.GetLocation(then.Position) + off;
    const float higher = then.Position.y - MainCamera().Position().y;
    OwnPlace known = own;
    known.Place = {place.Latitude, place.Longitude};
    if (own.Fix.Altitude) known.Place = {place.Latitude, place.Longitude, own.Place.Altitude + double(higher)};
    then.OnKnown(known);
  }
  if (own.Teller == PlaceTeller::Scene) Forget();
}

}  // namespace plom

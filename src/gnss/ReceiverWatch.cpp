#include "ReceiverWatch.h"

#include "GnssDataExtensions.h"
#include "GpsUtils.h"

namespace plom {

// No link reaches so far: it has taken its user along, as in a car.
void ReceiverWatch::HearPlace(const GnssData& fix) {
  constexpr double LINK = 100;  // metres
  const GeoCoordinate place = ToGeoCoordinate(fix);
  if (!_isLeft)
    _layAt = place;
  else if (GpsUtils::GetDistance(_layAt, place) > LINK + 2 * FarthestByChance(fix))
    *this = {};
}

// Lengths are compared, no directions: how the scene is turned may not be known.
void ReceiverWatch::Hear(const Moment& now, double trackedSince) {
  constexpr double STEP = 1, NEAR = 2, FAR = 5;  // metres
  const double chance = 2 * FarthestByChance(now.Fix);
  const Vector3 way = now.Phone.Position - _start.Phone.Position;
  const double phones = std::hypot(way.x, way.z);
  const double receivers = GpsUtils::GetDistance(ToGeoCoordinate(_start.Fix), ToGeoCoordinate(now.Fix));
  const bool isWayKnown = std::exchange(_trackedSince, trackedSince) == trackedSince;
  const bool goTogether = isWayKnown && receivers > STEP + chance && receivers < 2 * phones && phones < 2 * receivers;
  if (goTogether) _isLeft = false;
  if (goTogether || !isWayKnown || receivers > (_isTogether ? FAR : STEP) + chance) {
    _start = now;
    _isTogether = !_isLeft;
  } else if (_isTogether) {
    _isLeft = _isLeft ? std::max(phones, receivers) > NEAR + chance : phones > FAR + chance && receivers < phones / 3;
  }
}

}  // namespace plom
